#pragma once

#include <optional>
#include <string>

#include "record/record.h"

namespace vostel::vault {

/// An entry of the vault as pages, rows and commands carry it, whatever it holds: host, folder, SSH key or
/// identity. The four sealed values are standard base64; `payloadAad` is the text that the payload is bound
/// to, used byte for byte.
struct EncryptedEntry {
  std::string id, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad;
  record::Nullable<std::string> teamId, personalWorkspaceId;

  /// Whether the account itself owns it. An empty team id is none.
  bool is_personal() const { return !teamId || teamId->empty(); }
};
BOOST_DESCRIBE_STRUCT(EncryptedEntry, (),
                      (id, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, teamId,
                       personalWorkspaceId))

/// How log lines name the team of an entry that may have none: `Some("t1")` or `None`.
std::string in_log(const std::optional<std::string>& team_id);

}  // namespace vostel::vault
