/*
 * Opens a sealed folder entry and turns its JSON payload into a Folder. Cipher faults are passed
 * on as they are, while text that doesn't parse and fields that don't fit both become an
 * InvalidPayload error.
 */
#include "vault/folder.h"

#include "vault/payload_text.h"
#include "vault/vault_error.h"

namespace vostel::vault {
namespace {

struct FolderPayload {
  std::string name;
  int64_t createdAt;
  record::OrDefault<int32_t, 1> schemaVersion;
  // Kept as raw JSON so that an icon of another type doesn't make the whole folder unreadable.
  std::optional<json::value> icon;
};
BOOST_DESCRIBE_STRUCT(FolderPayload, (), (name, createdAt, schemaVersion, icon))

}  // namespace

Result<Folder> decrypt_folder_entry(const EncryptedEntry& entry, const EntryCipher& cipher) {
  auto opened = TRY(cipher.open(entry, EntryKind::folder));
  auto invalid = [](const Error& reason) {
    return std::unexpected(
        VaultError{VaultError::Kind::InvalidPayload, "Invalid JSON payload: " + reason.text});
  };
  auto document = record::parse_strict(as_text(opened.payload), record::wiped_storage());
  if (!document) return invalid(document.error());
  auto payload = record::from_json<FolderPayload>(*document);
  if (!payload) return invalid(payload.error());
  Folder folder{std::move(payload->name), {}, payload->createdAt, payload->schemaVersion};
  auto* icon = payload->icon ? payload->icon->if_string() : nullptr;
  // A value that isn't a string or isn't a known icon id is ignored, and the folder opens without
  // an icon.
  if (icon && is_icon_id(*icon)) folder.icon = std::string(*icon);
  return folder;
}

}  // namespace vostel::vault
