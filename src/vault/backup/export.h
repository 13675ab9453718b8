#pragma once

#include "vault/backup/document.h"
#include "vault/entry_cipher.h"

namespace vostel::vault::backup {

/// An entry as the pages keep it: its place, and its payload sealed.
struct BackupEntryInput : EncryptedEntry {
  static constexpr std::string_view field_order[] = {
      "id",    "kind", "favorite", "folder", "folderId", "sortOrder", "parentId", "personalWorkspaceId",
      "teamId"};
  record::TextOf<EntryKind> kind;
  record::OrDefault<bool> favorite;
  record::Nullable<std::string> folder, folderId;
  record::Nullable<int64_t> sortOrder;
  record::Nullable<std::string> parentId;
};
BOOST_DESCRIBE_STRUCT(BackupEntryInput, (EncryptedEntry),
                      (kind, favorite, folder, folderId, sortOrder, parentId))

struct BackupWorkspaceInput {
  std::string id, name;
};
BOOST_DESCRIBE_STRUCT(BackupWorkspaceInput, (), (id, name))

struct BackupTeamInput {
  std::string id, name;
  /// The least role that may export the team's entries. An unknown role allows no one.
  record::TextOf<people::Role> personalMinRole;
};
BOOST_DESCRIBE_STRUCT(BackupTeamInput, (), (id, name, personalMinRole))

/// The identity that the user connects a team's host with.
struct BackupHostOverrideInput {
  std::string hostId, identityId;
};
BOOST_DESCRIBE_STRUCT(BackupHostOverrideInput, (), (hostId, identityId))

/// The vault as a page passes it for a backup.
struct BackupContents {
  std::vector<BackupEntryInput> entries;
  record::OrDefault<std::vector<BackupWorkspaceInput>> workspaces;
  record::OrDefault<std::vector<BackupTeamInput>> teams;
  record::OrDefault<std::vector<BackupHostOverrideInput>> hostOverrides;
  record::OrDefault<bool> fingerprintsOfHostsOnly;
};
BOOST_DESCRIBE_STRUCT(BackupContents, (),
                      (entries, workspaces, teams, hostOverrides, fingerprintsOfHostsOnly))

/// Opens a vault for its backup, on any thread, with the keys and roles that the account had when this was
/// created.
class VaultExport {
 public:
  VaultExport(EntryCipher cipher, const people::TeamKeyManagerState& teams);

  struct Exported {
    SecureString document;
    size_t entries;  ///< without the workspaces
  };
  /// Fails if any entry can't be read. Entries that the team's rules don't let the user export are left out.
  Result<Exported> run(const BackupContents& contents, int64_t exported_at) const;

 private:
  struct Selection;
  Result<SecureString> open(const BackupEntryInput& entry, EntryKind kind) const;

  EntryCipher cipher_;
  std::map<std::string, people::Role, std::less<>> roles_;
};

}  // namespace vostel::vault::backup
