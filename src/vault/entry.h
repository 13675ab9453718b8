#pragma once

#include <optional>
#include <string>

#include "crypto/entry_seal.h"
#include "record/record.h"

namespace vostel::vault {

/// An entry of the vault as pages, rows and commands carry it, whatever it holds: host, folder, SSH key or
/// identity.
struct EncryptedEntry : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {"id"};
  std::string id;
  record::Nullable<std::string> teamId, personalWorkspaceId;

  /// Whether the account itself owns the entry. An empty team id counts as no team.
  bool is_personal() const { return !teamId || teamId->empty(); }
};
BOOST_DESCRIBE_STRUCT(EncryptedEntry, (crypto::SealedFields), (id, teamId, personalWorkspaceId))

/// The entries that can be sealed anew for another account: when they are shared, or restored from a backup.
enum class PortableKind { host, ssh_key, identity };
constexpr std::array<std::string_view, 3> texts_of(PortableKind) { return {"host", "ssh-key", "identity"}; }
bool is_portable(std::string_view kind);

/// How log lines name the team of an entry that may have none: `Some("t1")` or `None`.
std::string in_log(const std::optional<std::string>& team_id);

}  // namespace vostel::vault
