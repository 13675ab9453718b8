#pragma once

#include "crypto/labels.h"
#include "crypto/seal.h"
#include "record/json.h"

namespace vostel::crypto {

/// A kind of small JSON document that this device keeps in a file for one account. A file opens on no other
/// device, for no other account and as no other kind.
struct DocumentKind {
  std::string_view label;   ///< of the key
  std::string_view member;  ///< of the JSON object that holds the contents
  uint64_t version;
};
inline constexpr DocumentKind known_hosts_document{label::known_hosts_seal, "known_hosts", 1};
inline constexpr DocumentKind agent_access_document{label::agent_access_seal, "contents", 1};
inline constexpr DocumentKind session_log_folder_document{label::session_log_folder_seal, "folder", 2};

class SealedDocument {
 public:
  /// `device_key` is the one of DeviceKeys for this kind. `bound_to` names the account, and for agents the
  /// file: a `..._file` text of crypto/labels.h, filled in.
  SealedDocument(const DocumentKind& kind, const Key32& device_key, std::string bound_to);

  Bytes seal(const json::value& contents) const;  ///< the whole file
  Result<json::value> open(ByteView file) const;

 private:
  DocumentKind kind_;
  Key32 key_;
  std::string bound_to_;
};

}  // namespace vostel::crypto
