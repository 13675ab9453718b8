/*
 * Holds the decrypted entries of the open account and the private keys parsed from them, both by
 * entry id. open_held_entry decrypts a record and load_entry stores the result; a parsed key is
 * dropped when its entry is removed or gets another key. A third table records which entries are
 * being parsed, so that others can wait for the end instead of parsing again. It is shared by
 * pointer with the registrations and waiters, and clear_all empties all three.
 */
#include "vault/vault_manager.h"

#include "base/log.h"
#include "rt/threads.h"
#include "vault/payload_text.h"
#include "wire/keys/key_file.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::manager"}, ssh_log{"vostel_lib::ssh::commands"};

std::string scope_of(const HeldEntry& entry) {
  return entry.team_id ? fmt::format("Team(\"{}\")", *entry.team_id) : "Personal";
}

// The entry must be an SSH key: std::get throws for an identity.
Result<wire::PrivateKey, wire::KeyError> parse_private_key(const DecryptedPayload& entry) {
  auto& key = std::get<SshKeyPayload>(entry);
  return TRY(wire::parse_private_key(*key.private_key, key.passphrase));
}

/// Whether both hold the same private key and the same passphrase for it.
bool same_key(const DecryptedPayload& a, const DecryptedPayload& b) {
  auto* left = std::get_if<SshKeyPayload>(&a);
  auto* right = std::get_if<SshKeyPayload>(&b);
  return left && right && left->private_key == right->private_key && left->passphrase == right->passphrase;
}

// Every kind but identity is read as an SSH key.
Result<DecryptedPayload, VaultError> parse(const json::value& payload, EntryKind kind) {
  if (kind == EntryKind::identity) return TRY(parse_identity_payload(payload));
  return TRY(parse_ssh_key_payload(payload));
}

}  // namespace

// Covers the encrypted payload alone. A move to another team needn't change it, so load_entry
// compares the team as well.
crypto::Digest seal_of(const EncryptedEntry& record) {
  return crypto::sha256(as_bytes(record.encryptedPayload));
}

Result<HeldEntry> open_held_entry(const EncryptedEntry& record, EntryKind kind, const EntryCipher& cipher) {
  auto opened = TRY(cipher.open(record, kind));
  auto payload = TRY(read_payload(opened.payload));
  HeldEntry entry{.payload = std::make_shared<DecryptedPayload>(TRY(parse(payload, kind))),
                  .seal = seal_of(record)};
  // A personal entry keeps team_id empty, which host_credential and scope_of rely on.
  if (!record.is_personal()) entry.team_id = *record.teamId;
  return entry;
}

VaultManagerState::VaultManagerState(account::Scope& scope, KdfBudget& kdf_budget)
    : scope_(scope), kdf_budget_(kdf_budget), parsing_(std::make_shared<ParsingTable>(scope.back_end())) {}

Result<void> VaultManagerState::load_entry(const std::string& entry_id, HeldEntry entry) {
  // The account may have been closed while the entry was being decrypted. Storing it then would
  // leave one account's secret in the next one's vault.
  if (auto open = scope_.require_open(); !open) {
    log.warn("[VaultManager] load_entry: dropping {} decrypted for a previous account", entry_id);
    return open;
  }
  log.info("[VaultManager] load_entry: Loading entry into cache: {} ({})", entry_id, scope_of(entry));
  auto [held, is_new] = entries_.try_emplace(entry_id);
  // An unchanged entry keeps its payload object. store_parsed_key compares that pointer, so
  // replacing it here would discard the result of a parse in progress.
  if (!is_new && held->second.seal == entry.seal && held->second.team_id == entry.team_id) return {};
  // A new id has no payload yet, so is_new must be tested before the dereference. A change that
  // leaves key and passphrase alone, such as a new label, keeps the parsed key. The old payload is
  // needed for this, so it is replaced only afterwards.
  if (!is_new && !same_key(*held->second.payload, *entry.payload)) parsed_keys_.erase(entry_id);
  held->second = std::move(entry);
  return {};
}

// The pointer is meant for immediate use: removing the entry ends its life.
const HeldEntry* VaultManagerState::entry(const std::string& entry_id) const {
  auto found = entries_.find(entry_id);
  return found == entries_.end() ? nullptr : &found->second;
}

Result<SharedPayload, HostCredentialError> VaultManagerState::host_credential(
    const std::string& entry_id, const std::optional<std::string>& host_team) const {
  auto* held = entry(entry_id);
  if (!held) return std::unexpected(HostCredentialError::NotLoaded);
  // For a host in team t1, an entry of t2 is refused and so is a personal one, whose team_id is
  // empty. A host without a team accepts any loaded entry.
  if (host_team && held->team_id != host_team) {
    log.warn("[VaultManager] host_credential: refusing {} ({}) for a host of another vault", entry_id,
             scope_of(*held));
    return std::unexpected(HostCredentialError::OtherVault);
  }
  // Shares ownership, so the payload outlives an unload for as long as the caller uses it.
  return held->payload;
}

std::optional<wire::PrivateKey> VaultManagerState::parsed_key(const std::string& entry_id) const {
  auto found = parsed_keys_.find(entry_id);
  if (found == parsed_keys_.end()) return {};
  return found->second;
}

void VaultManagerState::store_parsed_key(const std::string& entry_id, const SharedPayload& read_from,
                                         wire::PrivateKey key) {
  auto* held = entry(entry_id);
  // Compares pointers, not contents: if the entry was unloaded or replaced during the parse, the
  // key may be outdated and is dropped.
  if (!held || held->payload != read_from) return;
  log.info("[VaultManager] store_parsed_key: Caching pre-parsed key for {}", entry_id);
  parsed_keys_.insert_or_assign(entry_id, std::move(key));
}

// Empty when someone is already parsing this entry. Otherwise the registration lasts as long as
// the returned object.
std::optional<VaultManagerState::Parsing> VaultManagerState::begin_parsing(const std::string& entry_id) {
  auto number = parsing_->last_number + 1;
  if (!parsing_->running.try_emplace(entry_id, number).second) {
    log.debug("[VaultManager] register_parsing: Skipping {} (already registered)", entry_id);
    return {};
  }
  parsing_->last_number = number;
  return Parsing(parsing_, entry_id, number);
}

// The number tells registrations of one entry apart. If reader 1 is still at work when the vault
// is cleared and reader 2 registers, the first finds number 2 and leaves it alone. For this,
// clear_all must not reset last_number.
VaultManagerState::Parsing::~Parsing() {
  if (!table_) return;
  // After the vault was cleared, another reader may have started on the same entry.
  auto found = table_->running.find(entry_id_);
  if (found == table_->running.end() || found->second.number != number_) return;
  table_->running.erase(found);
  table_->changed.notify_all();
}

// Takes the table and the id by value, so they stay alive while the task is suspended.
Task<> VaultManagerState::wait_until_ended(std::shared_ptr<ParsingTable> parsing, std::string entry_id) {
  for (;;) {
    // The signal is shared by all entries, so a wake-up may concern another one. The search is
    // repeated because the table may have changed meanwhile.
    auto found = parsing->running.find(entry_id);
    if (found == parsing->running.end()) co_return;
    found->second.is_awaited = true;
    co_await parsing->changed.wait();
  }
}

bool VaultManagerState::is_awaited(const std::string& entry_id) const {
  auto found = parsing_->running.find(entry_id);
  return found != parsing_->running.end() && found->second.is_awaited;
}

bool VaultManagerState::unload_entry(const std::string& entry_id) {
  // Erased first, so that no parsed key remains even when the entry itself isn't held.
  bool had_key = parsed_keys_.erase(entry_id);
  if (!entries_.erase(entry_id)) {
    log.warn("[VaultManager] unload_entry: Entry not found in cache: {}", entry_id);
    return false;
  }
  log.info("[VaultManager] unload_entry: Entry {} unloaded from cache (auto-zeroized, parsed_key={})",
           entry_id, had_key);
  return true;
}

// Unlike unload_entry, it treats an entry that isn't held as normal and logs only what it removed.
void VaultManagerState::invalidate_entry(const std::string& entry_id) {
  bool had_key = parsed_keys_.erase(entry_id);
  if (bool had_entry = entries_.erase(entry_id); had_entry || had_key)
    log.info("[VaultManager] invalidate_entry: Invalidated {} (entry={}, parsed_key={})", entry_id, had_entry,
             had_key);
}

void VaultManagerState::clear_all() {
  log.info("[VaultManager] clear_all: Cleared {} entries and {} parsed keys from cache (auto-zeroized)",
           entries_.size(), parsed_keys_.size());
  entries_.clear();
  parsed_keys_.clear();
  // Waiters wake, find no registration and return, although the parses themselves may still be
  // running.
  parsing_->running.clear();
  parsing_->changed.notify_all();
}

// Parses in a task of the scope, not in the caller's own, so the key can still be cached if the
// caller stops waiting. Both share a Reading, which holds the result.
Task<Result<wire::PrivateKey, wire::KeyError>> VaultManagerState::read_private_key(std::string entry_id,
                                                                                   SharedPayload entry) {
  struct Reading {
    rt::Signal done;
    std::optional<Result<wire::PrivateKey, wire::KeyError>> key = {};
  };
  auto reading = std::make_shared<Reading>(Reading{rt::Signal(scope_.back_end())});
  // The lambda captures nothing, because the closure is gone once this statement ends while its
  // coroutine goes on. Parameters live in the coroutine's own frame.
  scope_.spawn([](VaultManagerState& vault, std::shared_ptr<Reading> reading, std::string entry_id,
                  SharedPayload entry) -> Task<> {
    // The copied pointer keeps the payload alive on the computing thread, even if the entry is
    // unloaded meanwhile.
    auto key = co_await rt::compute([entry] { return parse_private_key(*entry); });
    if (key) {
      ssh_log.info("[SSH] Caching parsed key for entry {}", entry_id);
      vault.store_parsed_key(entry_id, entry, *key);
    }
    // Set before the signal, as the waiting loop looks at the key when it wakes. A failure is
    // passed on the same way but isn't cached.
    reading->key = std::move(key);
    reading->done.notify_all();
  }(*this, reading, std::move(entry_id), std::move(entry)));
  while (!reading->key) co_await reading->done.wait();
  co_return std::move(*reading->key);
}

}  // namespace vostel::vault
