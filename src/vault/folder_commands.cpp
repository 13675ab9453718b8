#include "base/log.h"
#include "rt/threads.h"
#include "vault/command_groups.h"
#include "vault/folder.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::folders::commands"};

Result<FolderSummary> open(const EncryptedEntry& entry, const EntryCipher& cipher) {
  auto folder = decrypt_folder_entry(entry, cipher);
  if (folder) return FolderSummary(entry.id, std::move(*folder));
  auto& error = folder.error();
  error.detail = fmt::format("folder {}: {}", entry.id, error.detail.empty() ? error.text : error.detail);
  return std::unexpected(std::move(error));
}

Task<Result<FolderSummary>> folder_decrypt(account::Scope& scope, const people::TeamKeyManagerState& teams,
                                           EncryptedEntry encryptedEntry) {
  co_return open(encryptedEntry, CO_TRY(co_await EntryCipher::of(scope, teams)));
}

/// Fails if any of the folders can't be opened.
Task<Result<std::vector<FolderSummary>>> folder_decrypt_batch(account::Scope& scope,
                                                              const people::TeamKeyManagerState& teams,
                                                              std::vector<EncryptedEntry> encryptedEntries) {
  auto open_all = [cipher = CO_TRY(co_await EntryCipher::of(scope, teams)),
                   entries = std::move(encryptedEntries)]() -> Result<std::vector<FolderSummary>> {
    std::vector<FolderSummary> folders;
    for (auto& entry : entries) folders.push_back(TRY(open(entry, cipher)));
    return folders;
  };
  co_return co_await rt::run_blocking(std::move(open_all));
}

}  // namespace

void add_folder_commands(bridge::Commands& commands) {
  commands.add("folder_decrypt", bridge::all_windows, folder_decrypt, {"encryptedEntry"});
  commands.add("folder_decrypt_batch", bridge::all_windows, folder_decrypt_batch, {"encryptedEntries"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log, {{"folder_decrypt", begins, info,
             "[FolderManager] folder_decrypt: Decrypting folder {encryptedEntry.id} (team: "
             "{encryptedEntry.teamId})"},
            {"folder_decrypt", succeeds, info,
             "[FolderManager] folder_decrypt: Folder {encryptedEntry.id} decrypted successfully (name: "
             "'{result.name}')"},
            {"folder_decrypt", fails, error, "[FolderManager] folder_decrypt: {error}"},
            {"folder_decrypt_batch", begins, info,
             "[FolderManager] folder_decrypt_batch: Decrypting {encryptedEntries} folders"},
            {"folder_decrypt_batch", succeeds, info,
             "[FolderManager] folder_decrypt_batch: Successfully decrypted {result} folders"},
            {"folder_decrypt_batch", fails, error, "[FolderManager] folder_decrypt_batch: {error}"}});
}

}  // namespace vostel::vault
