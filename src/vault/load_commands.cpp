#include <algorithm>

#include "base/log.h"
#include "rt/threads.h"
#include "vault/command_groups.h"
#include "vault/key_parsing.h"
#include "vault/summary.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::commands"};

/// The result for one of several entries.
struct EntryLoadResult {
  std::string entryId;
  bool success;
  record::Nullable<std::string> error;
  std::optional<EntrySummary> metadata;
};
BOOST_DESCRIBE_STRUCT(EntryLoadResult, (), (entryId, success, error, metadata))

/// Stores an opened entry in the vault, or returns the error from opening it.
Result<EntrySummary> keep(VaultManagerState& vault, const std::string& entry_id, Result<HeldEntry> opened) {
  auto entry = TRY(std::move(opened));
  auto summary = build_entry_summary(entry_id, *entry.payload);
  TRY(vault.load_entry(entry_id, std::move(entry)));
  return summary;
}

/// The states that every load works with.
struct Load {
  VaultManagerState& vault;
  account::Scope& scope;
  people::TeamKeyManagerState& teams;
  EntryKind kind;
  std::string_view command = {}, noun = {};  ///< for the log of a bulk load
};

Task<Result<EntrySummary>> load_one(Load load, EncryptedEntry record) {
  auto cipher = CO_TRY(co_await EntryCipher::of(load.scope, load.teams));
  co_return keep(load.vault, record.id, open_held_entry(record, load.kind, cipher));
}

/// Returns a result for every entry, in the order of the records. Entries that are already open and haven't
/// been sealed again since aren't decrypted again.
Task<std::vector<EntryLoadResult>> load_all(Load load, std::vector<EncryptedEntry> records) {
  auto cipher = co_await EntryCipher::of(load.scope, load.teams);

  struct Item {
    EncryptedEntry record;
    std::optional<Result<EntrySummary>> known;  // empty if the entry must be opened
    Result<HeldEntry> opened;
  };
  std::vector<Item> items;
  for (auto& record : records) {
    auto& item = items.emplace_back(std::move(record));
    auto* held = load.vault.entry(item.record.id);
    if (held && held->seal == seal_of(item.record)) {
      log.debug("[VaultManager] {}: {} already loaded, skipping", load.command, item.record.id);
      item.known = build_entry_summary(item.record.id, *held->payload);
    } else if (!cipher) {
      item.known = std::unexpected(cipher.error());
    } else if (item.record.is_personal() && !cipher->user_id()) {
      item.known = fail("Not logged in");
    }
  }
  items = co_await rt::run_blocking(
      [kind = load.kind, cipher = std::move(cipher), items = std::move(items)]() mutable {
        for (auto& [record, known, opened] : items)
          if (!known) opened = open_held_entry(record, kind, *cipher);
        return std::move(items);
      });

  std::vector<EntryLoadResult> results;
  for (auto& [record, known, opened] : items) {
    auto summary = known ? std::move(*known) : keep(load.vault, record.id, std::move(opened));
    if (summary) {
      results.push_back({record.id, true, {}, std::move(*summary)});
    } else {
      if (auto& detail = summary.error().detail; !detail.empty())
        log.warn("[VaultManager] {}: Failed to decrypt {} {}: {}", load.command, load.noun, record.id,
                 detail);
      results.push_back({record.id, false, std::move(summary.error().text), {}});
    }
  }
  log.info("[VaultManager] {}: Bulk load complete ({}/{} successful)", load.command,
           std::ranges::count_if(results, &EntryLoadResult::success), results.size());
  co_return results;
}

/// The order of the results of a bulk load of keys: first those that need no work, then the keys in the order
/// in which they will be ready.
enum class Turn { at_once, no_private_key, parsed_ahead, parsed_on_use };

class ParsingPlan {
 public:
  ParsingPlan(VaultManagerState& vault, bool ahead)
      : vault_(vault), ahead_(ahead), budget_(vault.kdf_budget().begin_load()) {}

  /// Decides when the key of an entry is to be read.
  Turn add(const std::string& entry_id) {
    auto* held = vault_.entry(entry_id);
    if (!held) return Turn::at_once;  // was open, and has been closed since
    auto* key = std::get_if<SshKeyPayload>(held->payload.get());
    if (!key || vault_.parsed_key(entry_id) || vault_.is_parsing(entry_id)) return Turn::at_once;
    if (!key->private_key) {
      log.debug(
          "[VaultManager] vm_load_key_entries: FIDO2 key {} (type: {}) - no private key to parse, storing "
          "directly",
          entry_id, key->key_type);
      return Turn::no_private_key;
    }
    if (!ahead_) return Turn::parsed_on_use;
    if (held->team_id && !budget_.admit(*key->private_key, key->passphrase)) {
      ++deferred_;
      return Turn::parsed_on_use;
    }
    keys_.push_back(
        {entry_id, held->payload, held->team_id.has_value(), std::move(*vault_.begin_parsing(entry_id))});
    return Turn::parsed_ahead;
  }

  void start(account::Scope& scope) {
    if (deferred_)
      log.info(
          "[VaultManager] vm_load_key_entries: {} team keys over the key-derivation budget, parsed on first "
          "use",
          deferred_);
    log.info("[VaultManager] vm_load_key_entries: Phase 1 complete - {} keys to parse in parallel",
             keys_.size());
    parse_in_background(scope, vault_, std::move(keys_));
  }

 private:
  VaultManagerState& vault_;
  bool ahead_;
  KdfBudget::Load budget_;
  std::vector<KeyToParse> keys_;
  size_t deferred_ = 0;
};

Task<Result<EntrySummary>> vm_load_key_entry(VaultManagerState& vault, account::Scope& scope,
                                             people::TeamKeyManagerState& teams,
                                             EncryptedEntry encryptedEntry) {
  return load_one({vault, scope, teams, EntryKind::ssh_key}, std::move(encryptedEntry));
}

Task<std::vector<EntryLoadResult>> vm_load_key_entries(VaultManagerState& vault, account::Scope& scope,
                                                       people::TeamKeyManagerState& teams,
                                                       std::vector<EncryptedEntry> encryptedEntries,
                                                       std::optional<bool> skipParsing) {
  bool parse_ahead = !skipParsing.value_or(false);
  log.info("[VaultManager] vm_load_key_entries: Bulk loading {} SSH keys (parsing: {})",
           encryptedEntries.size(), parse_ahead ? "enabled" : "skipped");
  auto results = co_await load_all({vault, scope, teams, EntryKind::ssh_key, "vm_load_key_entries", "key"},
                                   std::move(encryptedEntries));

  ParsingPlan plan(vault, parse_ahead);
  std::map<Turn, std::vector<EntryLoadResult>> by_turn;
  for (auto& result : results) {
    auto turn = result.success ? plan.add(result.entryId) : Turn::at_once;
    by_turn[turn].push_back(std::move(result));
  }
  plan.start(scope);
  results.clear();
  for (auto& [turn, those] : by_turn) std::ranges::move(those, std::back_inserter(results));
  co_return results;
}

Task<Result<EntrySummary>> vm_load_identity_entry(VaultManagerState& vault, account::Scope& scope,
                                                  people::TeamKeyManagerState& teams,
                                                  EncryptedEntry encryptedEntry) {
  return load_one({vault, scope, teams, EntryKind::identity}, std::move(encryptedEntry));
}

Task<std::vector<EntryLoadResult>> vm_load_identity_entries(VaultManagerState& vault, account::Scope& scope,
                                                            people::TeamKeyManagerState& teams,
                                                            std::vector<EncryptedEntry> encryptedEntries) {
  return load_all({vault, scope, teams, EntryKind::identity, "vm_load_identity_entries", "identity"},
                  std::move(encryptedEntries));
}

}  // namespace

void add_load_commands(bridge::Commands& commands) {
  commands.add("vm_load_key_entry", bridge::all_windows, vm_load_key_entry, {"encryptedEntry"});
  commands.add("vm_load_key_entries", bridge::all_windows, vm_load_key_entries,
               {"encryptedEntries", "skipParsing"});
  commands.add("vm_load_identity_entry", bridge::all_windows, vm_load_identity_entry, {"encryptedEntry"});
  commands.add("vm_load_identity_entries", bridge::all_windows, vm_load_identity_entries,
               {"encryptedEntries"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log, {{"vm_load_key_entry", begins, info,
             "[VaultManager] vm_load_key_entry: Loading SSH key {encryptedEntry.id} (team: "
             "{encryptedEntry.teamId})"},
            {"vm_load_key_entry", succeeds, info,
             "[VaultManager] vm_load_key_entry: SSH key {encryptedEntry.id} loaded successfully (team: "
             "{encryptedEntry.teamId})"},
            {"vm_load_key_entry", fails, error, "[VaultManager] vm_load_key_entry: {error}"},
            {"vm_load_identity_entry", begins, info,
             "[VaultManager] vm_load_identity_entry: Loading identity {encryptedEntry.id} (team: "
             "{encryptedEntry.teamId})"},
            {"vm_load_identity_entry", succeeds, info,
             "[VaultManager] vm_load_identity_entry: Identity {encryptedEntry.id} loaded successfully (team: "
             "{encryptedEntry.teamId})"},
            {"vm_load_identity_entry", fails, error, "[VaultManager] vm_load_identity_entry: {error}"},
            {"vm_load_identity_entries", begins, info,
             "[VaultManager] vm_load_identity_entries: Bulk loading {encryptedEntries} identities"}});
}

}  // namespace vostel::vault
