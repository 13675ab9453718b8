/*
 * Sets up and carries out backups that need no password at the time they run. enable() seals the
 * authentication key under a key derived from the vault's data key and stores it in the account's
 * config with the recipient. run() reads that config, opens the key again and compares a digest of
 * the contents, and the last file itself, with what the previous run recorded. If either differs,
 * it exports and seals the vault, writes the day's file, deletes old ones and records the new
 * state.
 */
#include "vault/backup/automatic.h"

#include <fmt/ranges.h>

#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "crypto/seal.h"
#include "platform/drives.h"

namespace vostel::vault::backup {
namespace {

constexpr Log log{"vostel_lib::vault::backup_auto"};

using crypto::Key32;

/// What the authentication key is bound to, and what its wrapping key is derived with.
std::string purpose(std::string_view user_id, std::string_view public_key) {
  // enable() seals with this text and run() opens with it, so another format here would make the
  // stored authentication keys unopenable.
  return fmt::format("{}|user_id:{}|pk={}", crypto::label::backup_auth, user_id, public_key);
}

// The wrapping key is not stored but derived again, so opening needs the same user, recipient and
// data key as in enable(). Undecodable text and a failed opening end in the same error.
Result<Key32> open_authentication_key(const AutoConfig& config, const std::string& user_id,
                                      const Key32& data_key) {
  auto bound_to = purpose(user_id, config.recipient.publicKey);
  auto sealed = crypto::from_text({config.authKey.data, config.authKey.nonce});
  if (sealed)
    if (auto key = crypto::open_key(*sealed, crypto::derive_key(data_key, bound_to), bound_to))
      return std::move(*key);
  return fail("The automatic backup was turned on under another vault key: turn it off and on again");
}

/// A digest that changes with the contents, but not with their order.
std::string digest_of(const BackupContents& contents) {
  std::vector<std::string> lines{fmt::format("hosts-only|{}", bool(contents.fingerprintsOfHostsOnly))};
  auto text = [](const std::optional<std::string>& value) { return value.value_or(""); };
  // Uses the encrypted fields as they are, so nothing has to be decrypted to find out whether a
  // backup is due. A sort order of 0 gives "0" and a missing one gives nothing, so the two differ.
  for (auto& entry : contents.entries)
    lines.push_back(fmt::format("{}|{}|{}|{}|{}|{}|{}|{}|{}|{}|{}|{}", entry.kind, entry.id,
                                text(entry.teamId), text(entry.personalWorkspaceId), bool(entry.favorite),
                                text(entry.folder), text(entry.folderId), text(entry.parentId),
                                entry.sortOrder ? std::to_string(*entry.sortOrder) : "", entry.encryptedCek,
                                entry.encryptedPayload, entry.payloadAad));
  for (auto& [id, name] : contents.workspaces) lines.push_back(fmt::format("workspace|{}|{}", id, name));
  for (auto& [id, name, least] : contents.teams)
    lines.push_back(fmt::format("team|{}|{}|{}", id, name, least));
  for (auto& [host, identity] : contents.hostOverrides)
    lines.push_back(fmt::format("connect-as|{}|{}", host, identity));
  // Without sorting, the same entries listed in another order would look like a change and cause
  // another backup.
  std::ranges::sort(lines);
  return crypto::sha256_hex(as_bytes(fmt::format("{}", fmt::join(lines, "\n"))));
}

/// Whether a file is still as this computer has written it.
bool is_unchanged(const fs::path& file, const AutoConfig& config) {
  // A file that is missing or can't be read counts as changed, so run() writes a new one.
  auto content = read_file(file, max_file_size);
  return content && config.fileDigest == crypto::sha256_hex(*content);
}

/// Another computer with a copy of this vault may use the same folder. Keeps its backup of the same day.
Result<void> keep_other_backup(const fs::path& file, const AutoConfig& config) {
  auto content = read_file(file, max_file_size);
  // This computer's own last file may be replaced, so it gets no second name.
  if (!content || !is_backup_file(*content) || config.fileDigest == crypto::sha256_hex(*content)) return {};
  std::error_code error;
  // Must come before run() writes, as both computers use the same name for the same day.
  fs::rename(file, name_for_other(file), error);
  if (error) return fail("The backup could not be written: " + error.message());
  return {};
}

}  // namespace

Result<BackupConfig> enable(const AccountFile& account, const fs::path& folder, Recipient recipient,
                            const Key32& authentication_key, const Key32& data_key, int64_t now) {
  if (!folder.is_absolute()) return fail("Choose a folder for the backups");
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) return fail("The backup folder could not be created: " + error.message());

  // Takes the public key before the recipient is moved into the config below.
  auto bound_to = purpose(account.user_id(), recipient.publicKey);
  auto sealed =
      crypto::to_text(crypto::seal(authentication_key, crypto::derive_key(data_key, bound_to), bound_to));
  return account.change([&](BackupConfig& config) {
    // Replaces the whole config, so the last file's name is forgotten and the next run writes a
    // backup even if the contents are the same.
    config.auto_ = AutoConfig{.folder = valid_text(folder.native()),
                              .enabledAt = now,
                              .recipient = std::move(recipient),
                              .authKey = {std::move(sealed.nonce), std::move(sealed.ciphertext)},
                              .disk = platform::mount_point_of(folder)};
  });
}

Result<AutoBackupRunResult> run(const AccountFile& account, const VaultExport& vault, const Key32& data_key,
                                const BackupContents& contents, Moment moment) {
  auto config = TRY(account.read()).auto_;
  if (!config) return fail("Automatic backup is off");
  auto& user_id = account.user_id();
  auto authentication_key = TRY(open_authentication_key(*config, user_id, data_key));
  auto digest = digest_of(contents);
  fs::path folder = config->folder;
  bool has_last = config->lastFile && is_dated_file(folder, *config->lastFile, user_id);
  // All three must hold: with the same contents, a file that was deleted or replaced since the
  // last run is still written again.
  if (config->lastDigest == digest && has_last && is_unchanged(folder / *config->lastFile, *config)) {
    // The time moves on without a new file, because the existing one still matches the vault.
    TRY(account.change([&](auto& changed) { changed.lastBackupAt = moment.now; }));
    return AutoBackupRunResult{.written = false, .lastBackupAt = moment.now};
  }

  // With the disk disconnected, the folder would be created on the system's disk and be lost with this
  // computer.
  if (config->disk && !has_last && platform::mount_point_of(folder) != config->disk)
    return fail(fmt::format(
        "The drive with the backup folder is not connected: {}. Connect it or choose another folder.",
        *config->disk));

  auto [document, count] = TRY(vault.run(contents, moment.now));
  auto text = TRY(seal_backup_for_recipient(as_bytes(document), config->recipient, authentication_key));
  auto name = dated_file_name(user_id, moment.today);
  TRY(keep_other_backup(folder / name, *config));
  TRY(write_whole(folder / name, text));
  // Runs only after the new file is written, so a failed export or write deletes no older backup.
  auto removed = remove_old_files(folder, user_id, moment.today);
  log.info("[VaultBackup] automatic backup: {} entries, {} old files deleted", count, removed);

  // Recorded last: if a step above fails, the old digest stays and the next run tries again.
  TRY(account.change([&](auto& changed) {
    changed.lastBackupAt = moment.now;
    // Automatic backups may have been turned off, or on with another recipient, meanwhile.
    if (!changed.auto_ || changed.auto_->recipient != config->recipient) return;
    changed.auto_->lastDigest = digest;
    changed.auto_->lastFile = name;
    changed.auto_->disk = platform::mount_point_of(folder);
    // This digest is of the sealed file, for is_unchanged() and keep_other_backup(), while
    // lastDigest is of the contents before the export.
    changed.auto_->fileDigest = crypto::sha256_hex(as_bytes(text));
  }));
  return AutoBackupRunResult{true, std::move(name), moment.now};
}

}  // namespace vostel::vault::backup
