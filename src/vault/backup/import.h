#pragma once

#include "vault/backup/document.h"
#include "vault/entry_cipher.h"

namespace vostel::vault::backup {

/// A host, an SSH key or an identity, sealed anew for the account that imports it.
struct ImportedEntry : crypto::SealedFields {
  std::string id;
  record::TextOf<PortableKind> kind;
  bool favorite;
  record::Nullable<std::string> folder, folderId;
  record::Nullable<int64_t> sortOrder;
  std::string label;
  bool fromTeam;
  static constexpr std::string_view field_order[] = {"id",       "kind",      "favorite", "folder",
                                                     "folderId", "sortOrder", "label",    "fromTeam"};
};
BOOST_DESCRIBE_STRUCT(ImportedEntry, (crypto::SealedFields),
                      (id, kind, favorite, folder, folderId, sortOrder, label, fromTeam))

struct ImportedFolder {
  std::string id, name;
  record::Nullable<std::string> parentId;
  bool favorite;
  record::Nullable<int64_t> sortOrder;
};
BOOST_DESCRIBE_STRUCT(ImportedFolder, (), (id, name, parentId, favorite, sortOrder))

struct ImportedFingerprint {
  std::string hostname;
  uint16_t port;
  std::string fingerprint, algorithm;
  record::Nullable<std::string> hostName, username, hostKeyType, hostEntryId;
};
BOOST_DESCRIBE_STRUCT(ImportedFingerprint, (),
                      (hostname, port, fingerprint, algorithm, hostName, username, hostKeyType, hostEntryId))

struct BackupImportResult {
  int64_t exportedAt;
  std::vector<ImportedEntry> entries;
  std::vector<ImportedFolder> folders;  ///< parents first
  std::vector<ImportedFingerprint> fingerprints;
};
BOOST_DESCRIBE_STRUCT(BackupImportResult, (), (exportedAt, entries, folders, fingerprints))

/// Creates new records from a backup, for the page that asked. Each gets a new id, so existing entries of the
/// vault don't change. References between the records are kept, and all others are dropped. Entries of a team
/// become the account's own.
Result<BackupImportResult> read_backup_contents(const EntryCipher& cipher, ByteView document,
                                                const std::string& workspace_id);

}  // namespace vostel::vault::backup
