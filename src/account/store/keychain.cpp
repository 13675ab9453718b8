/*
 * Keeps all secrets of the device in one JSON record of the credential store and shares a parsed,
 * read-only copy of it between threads. Readers take that copy from known_ and go to the store
 * only when there is none. Changes go through edit(), which holds the mutex while it loads the
 * record afresh, applies a callback, drops empty entries, writes the result and then replaces the
 * shared copy. Each call to the store runs inside ask(), so that is_awaited() can tell from
 * another thread that one is taking long.
 */
#include "account/store/keychain.h"

#include "base/encoding.h"
#include "base/log.h"
#include "record/record.h"

namespace vostel::account {

// The member names become the JSON keys of a user's entry, so renaming one changes the stored
// format.
BOOST_DESCRIBE_STRUCT(UserVault, (), (token, sek, cache, permit_key))

namespace {

constexpr Log log{"vostel_lib::keychain::unified"};

/// The record as it is read. Empty members are left out when it is written.
struct StoredVault {
  std::optional<SecureString> device_seed;
  std::optional<std::map<std::string, UnifiedVault::Users>> servers;
  std::optional<UnifiedVault::Users> local;
  uint32_t version;
  std::optional<int64_t> device_state_revision;
};
// write_text() spells these names again as its keys. A member added here must also be handled
// there and in parse(), or it is lost at the next write.
BOOST_DESCRIBE_STRUCT(StoredVault, (), (device_seed, servers, local, version, device_state_revision))

Result<UnifiedVault> parse(const json::value& value) {
  auto stored = TRY(record::from_json<StoredVault>(value));
  UnifiedVault vault{.device_seed = std::move(stored.device_seed),
                     .version = stored.version,
                     .device_state_revision = stored.device_state_revision};
  if (stored.servers) vault.servers = std::move(*stored.servers);
  if (stored.local) vault.local = std::move(*stored.local);
  return vault;
}

// All objects share the caller's storage, because Boost.JSON can move a value only within the same
// storage and copies it otherwise.
json::object users_to_json(const UnifiedVault::Users& users, json::storage_ptr storage) {
  json::object object(storage);
  for (auto& [user_id, user] : users) {
    json::object entry(storage);
    boost::mp11::mp_for_each<boost::describe::describe_members<UserVault, boost::describe::mod_public>>(
        [&](auto member) {
          if (auto& secret = user.*member.pointer) entry.emplace(member.name, secret->view());
        });
    object.emplace(user_id, std::move(entry));
  }
  return object;
}

SecureString write_text(const UnifiedVault& vault) {
  auto storage = record::wiped_storage();
  json::object object(storage);
  if (vault.device_seed) object.emplace("device_seed", vault.device_seed->view());
  if (!vault.servers.empty()) {
    json::object servers(storage);
    for (auto& [origin, users] : vault.servers) servers.emplace(origin, users_to_json(users, storage));
    object.emplace("servers", std::move(servers));
  }
  if (!vault.local.empty()) object.emplace("local", users_to_json(vault.local, storage));
  object.emplace("version", vault.version);
  if (vault.device_state_revision) object.emplace("device_state_revision", *vault.device_state_revision);

  return record::to_secret_text(std::move(object));
}

// Users go first, because a server's group may become empty only through that. For example, when
// delete_sek() has cleared the only secret of a server's only user, both the user and the server
// disappear.
void compact(UnifiedVault& vault) {
  auto without_secrets = [](const auto& user) {
    auto& entry = user.second;
    // Name every member of UserVault here: an entry whose only secret is missing from this list
    // would be erased.
    return !entry.token && !entry.sek && !entry.cache && !entry.permit_key;
  };
  std::erase_if(vault.local, without_secrets);
  for (auto& [origin, users] : vault.servers) std::erase_if(users, without_secrets);
  std::erase_if(vault.servers, [](auto& server) { return server.second.empty(); });
}

// Fails unless the text decodes to exactly 32 bytes; a seed of 16 bytes, for instance, is reported
// with both lengths.
Result<crypto::Key32> decode_seed(std::string_view text) {
  auto decoded = from_base64(text);
  if (!decoded) return fail("Invalid device_seed base64: not canonical base64");
  SecretBytes seed(std::move(*decoded));
  if (seed.size() != crypto::Key32::length)
    return fail("Invalid device seed length: expected 32, got " + std::to_string(seed.size()));
  return TRY(crypto::Key32::from(seed));
}

/// For a record that was read but can't be used.
platform::SecretStoreError refused(const Error& error) {
  return {platform::SecretStoreError::Kind::refused, error.text};
}

/// The group of entries that an account's secrets are in, for reading and for writing.
template <class Vault>
auto users_of(Vault& vault, const std::string& user_id, const AccountSlotOwner& owner)
    -> decltype(&vault.local) {
  // The pointer is const if the vault is, so lookups can't change the record while edits can.
  if (owner.kind == AccountSlotOwner::Kind::Local) return &vault.local;
  decltype(&vault.local) only = nullptr;
  for (auto& [origin, users] : vault.servers) {
    if (owner.kind == AccountSlotOwner::Kind::Server) {
      if (origin == owner.origin) return &users;
    } else if (users.contains(user_id)) {
      // A second server with this user makes an Unknown owner ambiguous. A user on A alone gives
      // A's group; one on both A and B gives null, as does one on neither. Local accounts aren't
      // searched for an Unknown owner.
      if (only) return nullptr;
      only = &users;
    }
  }
  // For a Server owner this is null: its origin has no group.
  return only;
}

}  // namespace

// The result points into the vault, so the caller must keep the vault alive while using it. It is
// null both when no group fits and when the group lacks the user.
const UserVault* lookup_account_entry(const UnifiedVault& vault, const std::string& user_id,
                                      const AccountSlotOwner& owner) {
  auto* users = users_of(vault, user_id, owner);
  if (!users) return nullptr;
  auto found = users->find(user_id);
  return found == users->end() ? nullptr : &found->second;
}

template <class Call>
std::invoke_result_t<Call> Keychain::ask(Call call) {
  // One time is enough for all threads, since the mutex is held around each call to the store.
  asked_at_ = std::chrono::steady_clock::now();
  struct Answered {
    std::atomic<TimePoint>& asked_at;
    // Runs when the call returns or throws. The maximum stands for no pending call.
    ~Answered() { asked_at = TimePoint::max(); }
  } answered{asked_at_};
  return call();
}

bool Keychain::is_awaited() const {
  constexpr std::chrono::seconds usual{2};
  // The 2 seconds are taken from the present time, because adding them to the maximum would
  // overflow. For a call begun at second 10, this is false at 11 and true at 13.
  return std::chrono::steady_clock::now() - usual > asked_at_.load();
}

// The caller must hold the mutex.
Keychain::StoreResult<UnifiedVault> Keychain::load() {
  auto text = TRY(ask([&] { return store_.read(name_); }));
  // If the store has lost the record while the program runs, the next change writes it again.
  if (auto known = known_.load(); known && !text) text = write_text(*known);
  if (!text) return UnifiedVault{};
  auto value = record::parse_strict(*text, record::wiped_storage());
  if (!value)
    return std::unexpected(
        platform::SecretStoreError{platform::SecretStoreError::Kind::damaged, value.error().text});
  // Only text that parse_strict() rejects counts as damaged. JSON that doesn't fit the record's
  // structure is refused instead, so set_damaged_record_aside() leaves it in place.
  return with_error(parse(*value), refused);
}

/// Moves a record that can't be read to another name, so that a new one can be written.
Keychain::StoreResult<void> Keychain::set_damaged_record_aside() {
  std::lock_guard lock(mutex_);
  auto vault = load();
  if (vault || vault.error().kind != platform::SecretStoreError::Kind::damaged) return {};
  auto text = TRY(ask([&] { return store_.read(name_); }));
  log.warn("[Keychain] The record is damaged; it is kept as {}.damaged", name_);
  // The copy is written before the original is removed, so a failed write leaves the original
  // where it was.
  TRY(ask([&] { return store_.write(name_ + ".damaged", *text); }));
  return ask([&] { return store_.remove(name_); });
}

Keychain::StoreResult<void> Keychain::write(UnifiedVault vault) {
  compact(vault);
  // The version alone doesn't justify a record: without a seed, revision or accounts, the record
  // is removed.
  bool empty =
      !vault.device_seed && !vault.device_state_revision && vault.servers.empty() && vault.local.empty();
  TRY(ask([&] { return empty ? store_.remove(name_) : store_.write(name_, write_text(vault)); }));
  // Comes after the store has accepted the change; if it fails, readers keep the former record.
  remember(std::make_shared<UnifiedVault>(std::move(vault)));
  return {};
}

/// Reads a record without a usable seed again the next time: a store that is still starting may not show its
/// record yet, and the user may repair a damaged one.
void Keychain::remember(std::shared_ptr<const UnifiedVault> vault) {
  bool usable = vault->device_seed && decode_seed(vault->device_seed->view());
  known_ = usable ? std::move(vault) : nullptr;
}

Keychain::StoreResult<std::shared_ptr<const UnifiedVault>> Keychain::read() {
  // Checked without the mutex, so that readers of a known record don't wait while another thread
  // is held up by the store. The second check finds a record that another thread loaded while this
  // one waited for the mutex.
  if (auto known = known_.load()) return known;
  std::lock_guard lock(mutex_);
  if (auto known = known_.load()) return known;
  auto vault = std::make_shared<const UnifiedVault>(TRY(load()));
  remember(vault);
  return vault;
}

Result<std::shared_ptr<const UnifiedVault>> Keychain::read_unified_vault() { return read(); }

// The callback runs with the mutex held, and the mutex isn't recursive: it must work on the vault
// it is given and not call this object's methods that read or change the record.
Keychain::StoreResult<void> Keychain::edit(const std::function<Result<void>(UnifiedVault&)>& change) {
  std::lock_guard lock(mutex_);
  // Other callers may still use the current record, and secrets can't be copied, so this parses the store's
  // text again.
  auto vault = TRY(load());
  // If the callback fails, nothing is written and its partial changes are dropped with the local
  // vault.
  TRY(with_error(change(vault), refused));
  return write(std::move(vault));
}

Result<void> Keychain::change(const std::function<Result<void>(UnifiedVault&)>& change) {
  return edit(change);
}

Keychain::StoreResult<std::optional<crypto::Key32>> Keychain::load_device_seed() {
  auto vault = TRY(read());
  if (!vault->device_seed) return std::nullopt;
  // An unusable seed is an error and not an empty result, so it can't be taken for a new device.
  return with_error(decode_seed(vault->device_seed->view()), refused);
}

Keychain::StoreResult<void> Keychain::make_device_seed() {
  return edit([](UnifiedVault& vault) -> Result<void> {
    if (vault.device_seed) return {};  // another caller has created it
    vault.device_seed = SecureString(to_base64(crypto::Key32::random()));
    log.info("[Keychain] Generated new device seed");
    return {};
  });
}

Result<std::optional<int64_t>> Keychain::read_revision_floor() {
  return TRY(read_unified_vault())->device_state_revision;
}

Result<void> Keychain::raise_revision_floor(int64_t revision) {
  return change([&](UnifiedVault& vault) -> Result<void> {
    // The floor never goes down, so calls may arrive in any order: with 8 present, 6 leaves 8.
    // Without a floor, the given revision becomes it.
    vault.device_state_revision = std::max(vault.device_state_revision.value_or(revision), revision);
    return {};
  });
}

Result<void> Keychain::store_sek(const std::string& user_id, const AccountSlotOwner& owner,
                                 const crypto::Key32& sek) {
  log.debug("[Keychain] Storing SEK for user: {}", user_id);
  TRY(change([&](UnifiedVault& vault) -> Result<void> {
    // Creates the server's group if it is new, so that users_of() finds it. An Unknown owner gets
    // no new group and fails unless exactly one server has the user.
    if (owner.kind == AccountSlotOwner::Kind::Server) vault.servers[owner.origin];
    auto* users = users_of(vault, user_id, owner);
    if (!users) return fail("No keychain slot of user " + user_id + "'s account to keep its SEK in");
    (*users)[user_id].sek = SecureString(to_base64(sek));
    return {};
  }));
  log.info("[Keychain] SEK stored successfully for user: {}", user_id);
  return {};
}

Result<void> Keychain::delete_sek(const std::string& user_id, const AccountSlotOwner& owner) {
  log.debug("[Keychain] Deleting SEK for user: {}", user_id);
  return change([&](UnifiedVault& vault) -> Result<void> {
    auto* users = users_of(vault, user_id, owner);
    // The check keeps the index operator from adding an entry for an absent user.
    if (users && users->contains(user_id)) (*users)[user_id].sek.reset();
    return {};
  });
}

Result<void> Keychain::move_sek_to_server(const std::string& user_id, const std::string& origin) {
  auto known = TRY(read_unified_vault());
  auto* entry = lookup_account_entry(*known, user_id, {AccountSlotOwner::Kind::Local, {}});
  // Spares a write when there is nothing to move. The callback checks again, because the record
  // may have changed since this look.
  if (!entry || !entry->sek) return {};
  return change([&](UnifiedVault& vault) -> Result<void> {
    auto local = vault.local.find(user_id);
    if (local == vault.local.end() || !local->second.sek) return {};
    // Both sides change in one write, so the stored record doesn't lose the key in between. A key
    // already in the server's entry is replaced; the account's other local secrets stay where they
    // are.
    vault.servers[origin][user_id].sek = std::exchange(local->second.sek, std::nullopt);
    log.info("[Keychain] SEK of user {} moved to its server {}", user_id, origin);
    return {};
  });
}

Result<std::vector<std::string>> Keychain::list_session_servers(const std::string& user_id) {
  auto vault = TRY(read_unified_vault());
  std::vector<std::string> origins;
  for (auto& [origin, users] : vault->servers)
    if (users.contains(user_id)) origins.push_back(origin);
  return origins;
}

Result<void> Keychain::remove_account_slots(const std::string& user_id) {
  size_t removed = 0;
  TRY(change([&](UnifiedVault& vault) -> Result<void> {
    // Counts entries, not accounts: one local entry and entries on two servers make 3.
    removed = vault.local.erase(user_id);
    for (auto& [origin, users] : vault.servers) removed += users.erase(user_id);
    return {};
  }));
  log.info("[Keychain] Removed {} slot(s) for user {}", removed, user_id);
  return {};
}

}  // namespace vostel::account
