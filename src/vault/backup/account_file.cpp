/*
 * Keeps one JSON file of backup settings for each account. Both reading and changing go through
 * load(), which separates a missing file, a damaged one and one that can't be read. Changes hold a
 * lock from the load to the write, so none is lost between them.
 */
#include "vault/backup/account_file.h"

#include <mutex>

#include "base/log.h"
#include "base/text.h"

namespace vostel::vault::backup {
namespace {

constexpr Log log{"vostel_lib::vault::backup_auto"};
constexpr size_t largest_file = 1 << 20;

}  // namespace

Result<AccountFile> AccountFile::of(const fs::path& data_folder, std::string user_id) {
  // The id becomes the file's name, so this check must come before the path is built.
  if (user_id.empty() || user_id.size() > 128 || !is_url_safe(user_id))
    return fail("This account cannot be backed up automatically");
  return AccountFile(data_folder / "backups" / (user_id + ".json"), user_id);
}

Result<AccountFile::Found> AccountFile::load() const {
  auto text = read_file(path_, largest_file);
  // Only a file that doesn't exist counts as empty; other read errors are returned.
  if (!text && text.error().kind == FileError::Kind::absent) return Found();
  if (!text) return fail("The backup settings for this account could not be read: " + text.error().reason);
  auto value = record::parse_strict(as_text(*text));
  auto config = value ? record::from_json<BackupConfig>(*value) : std::unexpected(value.error());
  if (config) return Found{std::move(*config)};
  log.warn("[VaultBackup] unreadable account file, starting over: {}", config.error().text);
  return Found{.damaged = true};
}

Result<BackupConfig> AccountFile::read() const { return TRY(load()).config; }

Result<BackupConfig> AccountFile::change(const std::function<void(BackupConfig&)>& change) const {
  // Shared by all objects of this class, so two of them for one account also take turns. The
  // callback must not call change() or record_backup(), which would lock the mutex again.
  static std::mutex one_at_a_time;
  std::lock_guard lock(one_at_a_time);
  auto [config, damaged] = TRY(load());
  // Must happen before the write. If it fails, the function returns and the damaged file isn't
  // overwritten.
  if (damaged) TRY(set_aside(path_));
  config.version = 1;
  change(config);
  TRY(write_whole(path_, record::indented(record::to_json(config))));
  return config;
}

Result<void> AccountFile::record_backup(int64_t time) const {
  // With 200 stored, a time of 100 leaves 200. No stored time counts as 0.
  TRY(change([&](auto& config) { config.lastBackupAt = std::max(time, config.lastBackupAt.value_or(0)); }));
  return {};
}

Result<void> write_whole(const fs::path& path, std::string_view text) {
  std::error_code error;
  // Folders that already exist are no error.
  fs::create_directories(path.parent_path(), error);
  if (error) return fail("The backup folder could not be created: " + error.message());
  if (auto written = write_file(path, as_bytes(text)); !written)
    return fail("The backup could not be written: " + written.error().reason);
  return {};
}

}  // namespace vostel::vault::backup
