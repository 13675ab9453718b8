/*
 * Implements the commands that export, import and automatically back up the vault. The handlers
 * check the input and the account first, then hand password work to run_password_work() and file
 * access to on_drive(). What they need from the open vault is copied out in a short block that
 * holds the result of confirm_account_secret() or scope.hold(), so that slow work goes on without
 * it. Enabling, disabling and querying automatic backups all answer through status_of(). Automatic
 * runs also take turns through Backups::running.
 */
#include "vault/backup/commands.h"

#include "account/password_work.h"
#include "account/server/secret_proof.h"
#include "base/clock.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/drives.h"
#include "platform/folders.h"
#include "rt/file_threads.h"
#include "vault/backup/automatic.h"
#include "vault/backup/import.h"
#include "wire/web/https_client.h"

namespace vostel::vault::backup {
namespace {

constexpr Log log{"vostel_lib::vault::backup"}, auto_log{"vostel_lib::vault::backup_auto"};

using account::AccountSecretProof;
using platform::DriveUse;

// Deriving from BackupContents lets the handler move just that part into the export and still use
// the members below afterwards.
struct BackupExportInput : BackupContents {
  std::string expectedUserId;
  AccountSecretProof account;
  SecureString password;
  record::OrDefault<bool> complete;  ///< whether it's the whole vault, and not a part that the user chose
  std::optional<std::string> path;   ///< where to write the file; if empty, the page writes it
};
BOOST_DESCRIBE_STRUCT(BackupExportInput, (BackupContents),
                      (expectedUserId, account, password, complete, path))

struct BackupExportResult {
  std::string contents;  ///< empty when the file has been written
  // Counts the exported entries, without the records that the export adds for workspaces.
  size_t count;
};
BOOST_DESCRIBE_STRUCT(BackupExportResult, (), (contents, count))

struct BackupFileInput {
  std::string expectedUserId, path;
  SecureString password;
  std::optional<std::string> personalWorkspaceId;
};
BOOST_DESCRIBE_STRUCT(BackupFileInput, (), (expectedUserId, path, password, personalWorkspaceId))

struct AutoBackupEnableInput {
  static constexpr std::string_view list_reaches = "folder";
  std::string expectedUserId;
  AccountSecretProof account;
  SecureString password;
  std::optional<std::string> folder;
};
BOOST_DESCRIBE_STRUCT(AutoBackupEnableInput, (), (expectedUserId, account, password, folder))

struct AutoBackupRunInput : BackupContents {
  std::string expectedUserId;
};
BOOST_DESCRIBE_STRUCT(AutoBackupRunInput, (BackupContents), (expectedUserId))

struct AutoBackupStatus {
  record::Nullable<int64_t> lastBackupAt;
  record::Nullable<std::string> autoFolder;  ///< of automatic backups; null while they are turned off
  record::Nullable<std::string> defaultFolder;
};
BOOST_DESCRIBE_STRUCT(AutoBackupStatus, (), (lastBackupAt, autoFolder, defaultFolder))

fs::path default_folder() { return platform::documents_folder() / "vostel backups"; }

// Takes a Result so that callers can pass on the outcome of a read or a change directly; an error
// comes back unchanged.
Result<AutoBackupStatus> status_of(Result<BackupConfig> config) {
  auto known = TRY(std::move(config));
  AutoBackupStatus status{.lastBackupAt = known.lastBackupAt,
                          .defaultFolder = valid_text(default_folder().native())};
  // The last backup's time is kept outside auto_, so it's reported even while automatic backups
  // are off.
  if (known.auto_) status.autoFolder = known.auto_->folder;
  return status;
}

/// `complete` marks a backup of the whole vault, which counts as the latest backup once its file is written.
/// Without a path, returns the file's text and writes nothing.
Task<Result<BackupExportResult>> vault_backup_export(account::Scope& scope, account::KeyManagerState& keys,
                                                     const people::TeamKeyManagerState& teams,
                                                     cache::Cache& cache, account::Keychain& keychain,
                                                     wire::web::HttpsClient& https, Backups& backups,
                                                     BackupExportInput input) {
  log.info("[VaultBackup] export: {} entries", input.entries.size());
  // A password that is refused ends the command before the account secret is checked.
  CO_TRY(check_new_backup_password(input.password));
  // Optional because it's created inside the block below but used after it.
  std::optional<VaultExport> vault;
  {
    auto lock = CO_TRY(co_await account::confirm_account_secret(
        {keys, cache, keychain, https}, input.expectedUserId, std::move(input.account)));
    // Checked after the wait above, since the vault may have been closed in the meantime.
    CO_TRY(scope.require_open());
    vault.emplace(EntryCipher(keys, teams), teams);
  }
  // Taken once, so that the document and the account's record carry the same time.
  auto now = now_ms();
  // The cast moves only the contents out of the input. The user, the path and `complete` are left
  // in place for the last step.
  auto work = [vault = std::move(*vault), contents = std::move(static_cast<BackupContents&>(input)),
               password = std::move(input.password), now]() -> Result<BackupExportResult> {
    auto [document, count] = TRY(vault.run(contents, now));
    return BackupExportResult{TRY(seal_backup_file(as_bytes(document), password)), count};
  };
  auto result = CO_TRY(co_await account::run_password_work(std::move(work)));
  // The account file is captured as a Result and not checked here: if it can't be had, the export
  // itself still goes on.
  auto finish = [file = backups.file_of(input.expectedUserId), path = input.path,
                 complete = bool(input.complete), result = std::move(result),
                 now]() mutable -> Result<BackupExportResult> {
    if (path) {
      if (auto written = write_file(*path, as_bytes(result.contents)); !written)
        return fail("The backup could not be written: " + written.error().reason);
      // Once the file is written, the page gets only the count and not a second copy of the text.
      result.contents.clear();
    }
    if (complete) {
      // A failure to record is only logged, because the backup itself has succeeded by now.
      auto recorded = file ? file->record_backup(now) : Result<void>(std::unexpected(file.error()));
      if (!recorded) auto_log.warn("[VaultBackup] the backup was not recorded: {}", recorded.error().text);
    }
    return std::move(result);
  };
  co_return co_await platform::on_drive(input.path.value_or(""), DriveUse::changing,
                                        rt::use_files(std::move(finish)));
}

// Only an excessive size gets its own message; other read errors share one.
Result<Bytes> read_backup_file(const std::string& path) {
  auto file = read_file(path, max_file_size);
  if (file) return std::move(*file);
  if (file.error().kind == FileError::Kind::too_large)
    return fail("This file is too large to be an vostel backup");
  return fail("The backup file could not be read");
}

// Goes from the file to the document and then to the entries, and stops at the first step that
// fails. The handler stores nothing itself: what was read goes back in the result.
Task<Result<BackupImportResult>> vault_backup_import(account::Scope& scope,
                                                     const people::TeamKeyManagerState& teams,
                                                     BackupFileInput input) {
  // Reads the file outside the password work: a folder that doesn't respond would block all other password
  // checks.
  auto file = CO_TRY(co_await platform::on_drive(
      input.path, DriveUse::reading, rt::use_files([path = input.path] { return read_backup_file(path); })));
  auto document = CO_TRY(
      co_await account::run_password_work([file = std::move(file), password = std::move(input.password)] {
        return open_backup_file(file, password);
      }));
  // Asked for only after the password has opened the file, so a wrong password ends the command
  // before this.
  auto cipher = CO_TRY(co_await EntryCipher::for_user(input.expectedUserId, scope, teams));
  // Works on a blocking thread, and takes the cipher and the document along because the lambda
  // must own what it uses there.
  auto result = CO_TRY(co_await rt::run_blocking([cipher = std::move(cipher), document = std::move(document),
                                                  workspace = input.personalWorkspaceId.value_or("")] {
    return read_backup_contents(cipher, document, workspace);
  }));
  log.info("[VaultBackup] import: {} entries, {} folders, {} fingerprints", result.entries.size(),
           result.folders.size(), result.fingerprints.size());
  co_return result;
}

/// Without a folder, backups go to the default one.
Task<Result<AutoBackupStatus>> vault_backup_auto_enable(account::KeyManagerState& keys, cache::Cache& cache,
                                                        account::Keychain& keychain,
                                                        wire::web::HttpsClient& https, Backups& backups,
                                                        AutoBackupEnableInput input) {
  CO_TRY(check_new_backup_password(input.password));
  auto file = CO_TRY(backups.file_of(input.expectedUserId));
  // A folder made up only of spaces counts as not chosen, so "  " gives the default folder. A
  // chosen one is used as it was entered, without trimming.
  bool chosen = input.folder && !trimmed(*input.folder).empty();
  fs::path folder = chosen ? fs::path(*input.folder) : default_folder();

  // The recipient and enable() must get the same key: a clone goes into the password work and the
  // original is kept for enable().
  auto key = crypto::Key32::random();
  // Done before the account secret is confirmed, so the slow password work doesn't run while the
  // lock below is held.
  auto recipient =
      CO_TRY(co_await account::run_password_work([password = std::move(input.password), key = key.clone()] {
        return create_backup_recipient(password, key);
      }));
  std::optional<crypto::Key32> data_key;
  {
    auto lock = CO_TRY(co_await account::confirm_account_secret(
        {keys, cache, keychain, https}, input.expectedUserId, std::move(input.account)));
    // Cloned because enable() runs after the lock is gone and can't rely on the session still
    // being there.
    data_key = keys.session()->data_key.clone();
  }
  // Copies the folder instead of moving it, as on_drive() below needs it too.
  auto turn_on = [file = std::move(file), folder, recipient = std::move(recipient), key = std::move(key),
                  data_key = std::move(*data_key)] {
    return enable(file, folder, recipient, key, data_key, now_ms());
  };
  // The error isn't returned here, because status_of() passes it on.
  auto config = co_await platform::on_drive(folder, DriveUse::changing, rt::use_files(std::move(turn_on)));
  if (config) auto_log.info("[VaultBackup] automatic backup turned on");
  co_return status_of(std::move(config));
}

/// Requires only the account, not an open vault.
Task<Result<AccountFile>> file_for(account::Scope& scope, const Backups& backups, std::string user_id) {
  CO_TRY(co_await scope.require_user(user_id));
  // The id is moved only now, after require_user() has finished with it.
  co_return backups.file_of(std::move(user_id));
}

Task<Result<AutoBackupStatus>> vault_backup_auto_disable(account::Scope& scope, Backups& backups,
                                                         std::string expectedUserId) {
  auto file = CO_TRY(co_await file_for(scope, backups, std::move(expectedUserId)));
  // Removes only the settings: backups already written stay in their folder, and so does the time
  // of the last one. It doesn't wait for Backups::running. A run in progress finds the settings
  // gone when it finishes, and then records only its time.
  co_return status_of(co_await rt::run_blocking(
      [file = std::move(file)] { return file.change([](BackupConfig& config) { config.auto_.reset(); }); }));
}

Task<Result<AutoBackupStatus>> vault_backup_status(account::Scope& scope, Backups& backups,
                                                   std::string expectedUserId) {
  auto file = CO_TRY(co_await file_for(scope, backups, std::move(expectedUserId)));
  // Reads the config on a blocking thread and changes nothing.
  co_return status_of(co_await rt::run_blocking([file = std::move(file)] { return file.read(); }));
}

/// Writes nothing when nothing has changed since the last time.
Task<Result<AutoBackupRunResult>> vault_backup_auto_run(account::Scope& scope,
                                                        const people::TeamKeyManagerState& teams,
                                                        Backups& backups, AutoBackupRunInput input) {
  auto file = CO_TRY(co_await file_for(scope, backups, input.expectedUserId));
  // Read here only to learn the folder. run() reads the config again once its turn comes, since it
  // may have changed while this one waited.
  auto config = CO_TRY(co_await rt::run_blocking([file] { return file.read(); }));
  // While automatic backups are off there is no folder, and run() reports that later.
  fs::path folder = config.auto_ ? config.auto_->folder : "";
  // Nobody waits for this backup, and a drive that is mounted on first use takes a while.
  co_await platform::drive_responds(folder, std::chrono::seconds(30));

  // Taken after waiting for the drive, so that a slow one doesn't hold up another run. It's held
  // until the file is written: two runs at once would both start from the same recorded state and
  // write the same day's file.
  auto turn = co_await backups.running.lock();
  std::optional<VaultExport> vault;
  std::optional<crypto::Key32> data_key;
  {
    auto held = CO_TRY(co_await scope.hold());
    // Cloned so that it outlives the hold, which ends with this block, before the export starts.
    data_key = CO_TRY(held->require_user(input.expectedUserId))->data_key.clone();
    vault.emplace(EntryCipher(*held, teams), teams);
  }
  // Moves only the contents out of the input; its user id has already been used above.
  auto back_up = [file = std::move(file), vault = std::move(*vault), data_key = std::move(*data_key),
                  contents = std::move(static_cast<BackupContents&>(input))] {
    // The time and date are taken when the work starts, not when the command arrives. A command
    // that comes at 23:59 but gets its turn at 00:01 writes the new day's file.
    return run(file, vault, data_key, contents, {now_ms(), local_date()});
  };
  co_return co_await platform::on_drive(folder, DriveUse::changing, rt::use_files(std::move(back_up)));
}

}  // namespace

// The name in braces is that of the handler's last parameter, so the two must be changed together.
void add_commands(bridge::Commands& commands) {
  commands.add("vault_backup_export", bridge::main_window, vault_backup_export, {"input"});
  commands.add("vault_backup_import", bridge::main_window, vault_backup_import, {"input"});
  commands.add("vault_backup_auto_enable", bridge::main_window, vault_backup_auto_enable, {"input"});
  commands.add("vault_backup_auto_disable", bridge::main_window, vault_backup_auto_disable,
               {"expectedUserId"});
  commands.add("vault_backup_status", bridge::main_window, vault_backup_status, {"expectedUserId"});
  commands.add("vault_backup_auto_run", bridge::main_window, vault_backup_auto_run, {"input"});

  // This list is separate from the calls above: a new command has to be added here too for its
  // errors to be logged.
  commands.add_error_log(log, "[VaultBackup] {command}: {error}",
                         {"vault_backup_export", "vault_backup_import", "vault_backup_auto_enable",
                          "vault_backup_auto_disable", "vault_backup_status", "vault_backup_auto_run"});
}

}  // namespace vostel::vault::backup
