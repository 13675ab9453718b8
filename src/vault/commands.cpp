#include "vault/commands.h"

#include "base/log.h"
#include "vault/command_groups.h"
#include "vault/key_bundle.h"
#include "vault/summary.h"
#include "vault/vault_manager.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::commands"};

Result<SharedPayload, VaultError> loaded(const VaultManagerState& vault, const std::string& entry_id) {
  if (auto* held = vault.entry(entry_id)) return held->payload;
  return std::unexpected(VaultError{VaultError::Kind::EntryNotLoaded, entry_id});
}

void vm_clear_all(VaultManagerState& vault) { vault.clear_all(); }

Result<void, VaultError> vm_unload_entry(VaultManagerState& vault, std::string entryId) {
  if (!vault.unload_entry(entryId))
    return std::unexpected(VaultError{VaultError::Kind::EntryNotLoaded, std::move(entryId)});
  return {};
}

Result<EntryData> vm_get_entry_data(VaultManagerState& vault, std::string entryId, bool includeSensitive) {
  auto payload = TRY(loaded(vault, entryId));
  return build_entry_data(std::move(entryId), *payload, includeSensitive);
}

/// Returns a ZIP archive in base64.
Result<KeyBundleExport> vm_export_key_bundle(VaultManagerState& vault, std::string entryId) {
  auto payload = TRY(loaded(vault, entryId));
  auto* key = std::get_if<SshKeyPayload>(payload.get());
  if (!key) return fail("Entry is not an SSH key");
  return build_key_bundle(*key);
}

}  // namespace

void add_commands(bridge::Commands& commands) {
  commands.add("vm_clear_all", bridge::main_window, vm_clear_all);
  commands.add("vm_unload_entry", bridge::all_windows, vm_unload_entry, {"entryId"});
  commands.add("vm_get_entry_data", bridge::all_windows, vm_get_entry_data, {"entryId", "includeSensitive"});
  commands.add("vm_export_key_bundle", bridge::main_window, vm_export_key_bundle, {"entryId"});
  for (auto add : {add_load_commands, add_rewrite_commands, add_parked_copy_commands, add_entry_commands,
                   add_writing_commands, add_key_commands, add_certificate_commands, add_host_commands,
                   add_sealing_commands, add_folder_commands, add_fingerprint_commands})
    add(commands);

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log,
      {{"vm_clear_all", begins, info, "[VaultManager] vm_clear_all: Clearing all cached entries"},
       {"vm_clear_all", succeeds, info, "[VaultManager] vm_clear_all: All entries cleared and zeroized"},
       {"vm_unload_entry", begins, info, "[VaultManager] vm_unload_entry: {entryId}"},
       {"vm_unload_entry", succeeds, info,
        "[VaultManager] vm_unload_entry: Entry {entryId} unloaded and zeroized"},
       {"vm_unload_entry", fails, warn, "[VaultManager] vm_unload_entry: Entry {entryId} was not loaded"},
       {"vm_get_entry_data", begins, info,
        "[VaultManager] vm_get_entry_data: entry_id={entryId}, include_sensitive={includeSensitive}"},
       {"vm_get_entry_data", succeeds, debug,
        "[VaultManager] vm_get_entry_data: Returned data for entry {entryId}"},
       {"vm_get_entry_data", fails, error, "[VaultManager] vm_get_entry_data: {error}"},
       {"vm_export_key_bundle", begins, info,
        "[VaultManager] vm_export_key_bundle: Exporting key bundle for entry {entryId}"},
       {"vm_export_key_bundle", succeeds, info,
        "[VaultManager] vm_export_key_bundle: Successfully exported key bundle for entry {entryId}"},
       {"vm_export_key_bundle", fails, error,
        "[VaultManager] vm_export_key_bundle: Entry {entryId}: {error}"}});
}

}  // namespace vostel::vault
