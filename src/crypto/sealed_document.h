#pragma once

#include "crypto/labels.h"
#include "crypto/seal.h"
#include "record/json.h"

namespace vostel::crypto {

/// A kind of small JSON document that this device stores encrypted in a file for one account. The file can't
/// be decrypted on another device, for another account or as another kind.
struct DocumentKind {
  std::string_view label;   ///< the key's
  std::string_view member;  ///< the name of the JSON member with the contents
  uint64_t version;
};
inline constexpr DocumentKind known_hosts_document{label::known_hosts_seal, "known_hosts", 1};
inline constexpr DocumentKind agent_access_document{label::agent_access_seal, "contents", 1};
inline constexpr DocumentKind session_log_folder_document{label::session_log_folder_seal, "folder", 2};

class SealedDocument {
 public:
  /// `device_key` is the key in DeviceKeys for this kind. `bound_to` names the account, and for agents also
  /// the file: the formatted `..._file` label of crypto/labels.h.
  SealedDocument(const DocumentKind& kind, const Key32& device_key, std::string bound_to);

  Bytes seal(const json::value& contents) const;  ///< returns the whole file
  Result<json::value> open(ByteView file) const;

 private:
  DocumentKind kind_;
  Key32 key_;
  std::string bound_to_;
};

}  // namespace vostel::crypto
