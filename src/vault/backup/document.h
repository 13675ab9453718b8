#pragma once

#include <vector>

#include "vault/entry.h"

/// The contents of a backup: the whole vault, decrypted.
namespace vostel::vault::backup {

inline constexpr size_t max_entries = 10'000;

/// An entry's place in the vault.
struct EntryPlace {
  std::string id;
  std::string kind;  ///< "host", "folder", "ssh-key", "identity", "fingerprint" or "personal_workspace"
  bool favorite;
  record::Nullable<std::string> folder, folderId;
  record::Nullable<int64_t> sortOrder;
  record::Nullable<std::string> parentId;  ///< of folders
  record::Nullable<std::string> personalWorkspaceId, teamId;
};
BOOST_DESCRIBE_STRUCT(EntryPlace, (),
                      (id, kind, favorite, folder, folderId, sortOrder, parentId, personalWorkspaceId,
                       teamId))

struct BackupEntry : EntryPlace {
  SecureString payload;
};
BOOST_DESCRIBE_STRUCT(BackupEntry, (EntryPlace), (payload))

struct BackupTeam {
  std::string id, name;
};
BOOST_DESCRIBE_STRUCT(BackupTeam, (), (id, name))

struct BackupDocument {
  int64_t exportedAt;
  std::vector<BackupEntry> entries;
  record::OrDefault<std::vector<BackupTeam>> teams;
};
BOOST_DESCRIBE_STRUCT(BackupDocument, (), (exportedAt, entries, teams))

SecureString write_document(const BackupDocument& document);
Result<BackupDocument> read_document(ByteView text);

}  // namespace vostel::vault::backup
