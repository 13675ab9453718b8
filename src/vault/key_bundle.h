#pragma once

#include "vault/payload.h"

namespace vostel::vault {

/// An SSH key as files to take along.
struct KeyBundleExport {
  SecureString data;     ///< a ZIP archive in base64
  std::string filename;  ///< a name for it
};
BOOST_DESCRIBE_STRUCT(KeyBundleExport, (), (data, filename))

/// Packs the public key, the private one and, when it was imported from another format, the text that came.
Result<KeyBundleExport> build_key_bundle(const SshKeyPayload& key);

/// The name of a key's files: its label, with "_" for whatever is no letter, digit or "-". A label without
/// characters gives "key".
std::string key_file_base_name(std::string_view label);

}  // namespace vostel::vault
