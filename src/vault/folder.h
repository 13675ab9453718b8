#pragma once

#include <optional>
#include <string>

#include "vault/entry_cipher.h"

namespace vostel::vault {

/// A folder of the vault, decrypted.
struct Folder {
  std::string name;
  std::optional<std::string> icon;
  int64_t created_at;
  int32_t schema_version;
};

/// Opens a folder of an account or a team. An invalid icon id is left out.
Result<Folder> decrypt_folder_entry(const EncryptedEntry& entry, const EntryCipher& cipher);

/// A folder as pages show it.
struct FolderSummary {
  std::string id, name;
  int64_t createdAt;
  std::optional<std::string> icon;

  FolderSummary(std::string id, Folder folder)
      : id(std::move(id)),
        name(std::move(folder.name)),
        createdAt(folder.created_at),
        icon(std::move(folder.icon)) {}
};
BOOST_DESCRIBE_STRUCT(FolderSummary, (), (id, name, createdAt, icon))

}  // namespace vostel::vault
