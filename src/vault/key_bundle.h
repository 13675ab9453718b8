#pragma once

#include "vault/payload.h"

namespace vostel::vault {

/// An SSH key as files to export.
struct KeyBundleExport {
  SecureString data;     ///< a ZIP archive in base64
  std::string filename;  ///< a name for it
};
BOOST_DESCRIBE_STRUCT(KeyBundleExport, (), (data, filename))

/// Packs the public key, the private key and, if the key was imported from another format, the original text.
Result<KeyBundleExport> build_key_bundle(const SshKeyPayload& key);

/// The name of a key's files: its label, with "_" for every character that isn't a letter, a digit or "-". An
/// empty label gives "key".
std::string key_file_base_name(std::string_view label);

}  // namespace vostel::vault
