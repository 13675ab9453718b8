/*
 * Converts a backup between its structure and JSON text. Both directions use wiped storage,
 * because the payloads are decrypted.
 */
#include "vault/backup/document.h"

namespace vostel::vault::backup {

SecureString write_document(const BackupDocument& document) {
  auto storage = record::wiped_storage();
  json::array entries(storage);
  entries.reserve(document.entries.size());
  for (auto& entry : document.entries) {
    // Only the place goes through to_json(); the payload is then copied from its secure string
    // straight into the array's storage.
    auto& members = entries.emplace_back(record::to_json<EntryPlace>(entry)).get_object();
    members["payload"].emplace_string() = entry.payload.view();
  }
  json::object value(storage);
  value["exportedAt"] = document.exportedAt;
  value["entries"] = std::move(entries);
  value["teams"] = record::to_json(document.teams);
  return record::to_secret_text(std::move(value));
}

Result<BackupDocument> read_document(ByteView text) {
  auto value = record::parse_strict(as_text(text), record::wiped_storage());
  // Invalid JSON and a wrong structure give the same message, with the cause as detail.
  auto document = value ? record::from_json<BackupDocument>(*value) : std::unexpected(value.error());
  if (!document) return fail("This backup is damaged", document.error().text);
  return document;
}

}  // namespace vostel::vault::backup
