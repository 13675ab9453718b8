/*
 * Decides whether the key that a server presents is the one known for it, and keeps those keys and
 * the user's approvals in a sealed file for each account. KnownHosts is a plain value that does no
 * file access, and its judgements rest on the lookup in pin(). KnownHostsStore hands out copies of
 * that value and writes changed ones back. Its file work runs on blocking threads under
 * File::mutex, and the coroutines check again after waiting that the account is still open.
 */
#include "connect/known_hosts.h"

#include "base/log.h"
#include "crypto/labels.h"
#include "rt/threads.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::known_hosts"};

struct StoredPin {
  std::string fingerprint;
  std::optional<bool> confirmed;  ///< omitted unless true
  std::optional<std::string> type;
};
BOOST_DESCRIBE_STRUCT(StoredPin, (), (fingerprint, confirmed, type))

std::string approval_key(const std::string& host_id, const std::string& identity_id) {
  // The line break keeps the two ids apart. Without it, "a" with "bc" and "ab" with "c" would
  // share one approval.
  return host_id + "\n" + identity_id;
}

/// When a file was written, in milliseconds since 1970.
int64_t written_at(const fs::path& path) {
  using namespace std::chrono;
  std::error_code ignored;
  // The epoch of file_clock isn't fixed by the standard, so the time must go through to_sys()
  // before its count means milliseconds since 1970.
  return duration_cast<milliseconds>(
             file_clock::to_sys(fs::last_write_time(path, ignored)).time_since_epoch())
      .count();
}

/// Sets a value in a map, and returns whether that changed the map.
template <class T>
bool put(std::map<std::string, T>& map, std::string key, T value) {
  // A new entry starts with a default value. `is_new` is checked because a wanted value that
  // equals the default would otherwise be reported as no change, although the map has grown.
  auto [place, is_new] = map.try_emplace(std::move(key));
  if (!is_new && place->second == value) return false;
  place->second = std::move(value);
  return true;
}

}  // namespace

Result<Pin> Pin::from_json(const json::value& value) {
  auto stored = TRY(record::from_json<StoredPin>(value));
  return Pin{std::move(stored.fingerprint), stored.confirmed.value_or(false), stored.type.value_or("")};
}

json::value Pin::to_json() const {
  return record::to_json(StoredPin{fingerprint, confirmed ? std::optional(true) : std::nullopt,
                                   type.empty() ? std::nullopt : std::optional(type)});
}

const Pin* KnownHosts::pin(const Server& server, const std::optional<std::string>& stored) const {
  // A pin under the full place wins outright. The one under the bare address is only a fallback,
  // and must first prove to be this server's.
  if (auto found = pins.find(server.place()); found != pins.end()) return &found->second;
  auto found = pins.find(server.address);
  if (found == pins.end()) return nullptr;
  // An absent `stored` equals no fingerprint, so then only the second condition can hold. For
  // example, a former pin A without a type counts if the host's entry also says A. If the entry
  // says B, it counts only if it's confirmed and the server presents A.
  auto& former = found->second;
  // Earlier versions saved no type.
  bool is_its_own = (former.fingerprint == stored && former.type.empty()) ||
                    (former.confirmed && former.fingerprint == server.key);
  return is_its_own ? &former : nullptr;
}

std::optional<Pin> KnownHosts::expected_key(const Server& server, const vault::SshHost& host) const {
  auto& stored = host.serverFingerprint;
  auto& stored_way = host.fingerprintWay;
  if (auto* known = pin(server, stored)) return *known;
  if (!stored) return {};
  // Cuts the way off a place, so "h:22 via j" gives "h:22". Without " via ", find() returns npos
  // and substr() keeps the whole place, so direct pins match too.
  auto is_elsewhere = [&](auto& known) {
    auto& [place, pin] = known;
    return pin.fingerprint == *stored && place.substr(0, place.find(" via ")) == server.address;
  };
  bool has_other_way = (stored_way && *stored_way != server.way) || std::ranges::any_of(pins, is_elsewhere);
  // An empty key means that there is nothing to compare yet, so the entry's key is still returned.
  // Say the entry has A and the server presents B: if A is known from another way, the result is
  // empty and judge() says unseen. Otherwise it's A, and judge() says changed.
  if (!server.key.empty() && server.key != *stored && has_other_way) return {};
  return Pin{*stored};
}

KeyVerdict KnownHosts::judge(const Server& server, const vault::SshHost& host) const {
  auto expected = expected_key(server, host);
  if (!expected) return {};
  bool same = expected->fingerprint == server.key;
  return {.kind = same ? KeyVerdict::Kind::known : KeyVerdict::Kind::changed,
          .expected = std::move(expected->fingerprint),
          .only_in_vault = !pin(server, host.serverFingerprint),
          .confirmed = is_confirmed(server, host.serverFingerprint)};
}

bool KnownHosts::is_confirmed(const Server& server, const std::optional<std::string>& stored) const {
  auto* known = pin(server, stored);
  // A confirmation holds for one key only: once the server presents another, the confirmed pin no
  // longer counts.
  return known && known->confirmed && known->fingerprint == server.key;
}

bool KnownHosts::pin_confirmed(const Server& server) {
  return put(pins, server.place(), Pin{server.key, true, server.key_type});
}

bool KnownHosts::pin_seen(const Server& server) {
  // is_confirmed() reads the old pin before put() replaces it. So a confirmed A stays confirmed
  // when A is seen again, while B is saved as unconfirmed. The old key is lost here, so it must be
  // judged before this call.
  return put(pins, server.place(), Pin{server.key, is_confirmed(server), server.key_type});
}

HostKeyCheck KnownHosts::check_approval(const std::string& host_id, const std::string& identity_id,
                                        const Server& server) const {
  auto found = approvals.find(approval_key(host_id, identity_id));
  if (found == approvals.end()) return HostKeyCheck::notYetApproved;
  // The address is compared first, so a host that has both a new address and a new key is reported
  // as addressChanged.
  if (found->second.endpoint != server.address) return HostKeyCheck::addressChanged;
  return found->second.fingerprint == server.key ? HostKeyCheck::approved : HostKeyCheck::hostKeyChanged;
}

bool KnownHosts::record_approval(const std::string& host_id, const std::string& identity_id,
                                 const Server& server) {
  return put(approvals, approval_key(host_id, identity_id), Approval{server.address, server.key});
}

bool KnownHosts::forget(const Server& server, const std::optional<std::string>& stored) {
  auto own = pins.extract(server.place());
  size_t removed = !own.empty();
  auto known = server;
  // pin() accepts a confirmed pin of the bare address only if it matches the server's key. Using
  // the key just removed lets it find such an older copy, even if `server` has another key or
  // none.
  if (own) known.key = own.mapped().fingerprint;
  if (pin(known, stored)) removed += pins.erase(server.address);
  return removed +
         std::erase_if(approvals, [&](auto& approval) { return approval.second.endpoint == server.address; });
}

void KnownHosts::learn(KnownHosts others) {
  // merge() moves only entries whose key is missing here, so what is already known wins over
  // `others`.
  pins.merge(others.pins);
  approvals.merge(others.approvals);
}

KnownHosts KnownHostsStore::File::load() {
  auto read = sealed.load<KnownHosts>();
  if (read) {
    // complete_since isn't among the described members, so it isn't taken from the file and must
    // be set again below. Until a first read succeeds, last_read keeps the maximum, which marks
    // every host as possibly pinned before.
    last_read = read->value_or(KnownHosts());
  } else {
    log.warn("[KnownHosts] Ignoring unreadable store: {}", read.error().text);
    has_looked_aside = false;
    // Sets a damaged file aside, whose time says which hosts it may have contained.
    if (!sealed.is_broken() || !sealed.save(last_read)) return last_read;
  }
  // The flag is set before the search, so the files set aside are examined once, and again only
  // after another failed read.
  if (!std::exchange(has_looked_aside, true)) learn_from_set_aside();
  last_read.complete_since = complete_since;
  return last_read;
}

/// Restores the hosts from files that were set aside as unreadable, if they can be read now. Otherwise the
/// user would have to confirm these hosts again, and a changed key could look like a new one.
void KnownHostsStore::File::learn_from_set_aside() {
  auto found = sealed.load_set_aside<KnownHosts>();
  std::erase_if(found, [&](auto& file) {
    auto& [path, known] = file;
    // The latest time counts: with unreadable files from 1000 and 5000, hosts created before 5000
    // may lack their pin.
    if (!known) complete_since = std::max(complete_since, written_at(path));
    return !known;
  });
  if (found.empty()) return;
  for (auto& [path, known] : found) last_read.learn(std::move(*known));
  if (!sealed.save(last_read)) return;  // the next start tries again
  std::error_code ignored;
  for (auto& [path, known] : found) fs::remove(path, ignored);
  log.info("[KnownHosts] {} stores that could not be read are known again", found.size());
}

Result<void> KnownHostsStore::require_open() const {
  if (scope_.is_open()) return {};
  return fail("The signed-in account changed; connection abandoned");
}

Task<Result<std::shared_ptr<KnownHostsStore::File>>> KnownHostsStore::file() {
  CO_TRY(require_open());
  if (file_ || !scope_.user_id()) co_return file_;
  auto device_keys = co_await device_keys_.get();
  // The account may have closed during the wait. Without this second check, a File would be
  // created for it after close().
  CO_TRY(require_open());
  // Another task may have opened the file in the meantime, and there must be only one File object for it.
  if (!device_keys)
    log.warn("[KnownHosts] No device key; using the synced pins only");
  else if (auto& user = *scope_.user_id(); !file_)
    file_ = std::make_shared<File>(
        account::SealedFile(account::account_file(folder_, user, ".bin"), crypto::known_hosts_document,
                            (*device_keys)->known_hosts, fmt::format(crypto::label::known_hosts_file, user)));
  co_return file_;
}

Task<Result<KnownHosts>> KnownHostsStore::load() {
  auto file = CO_TRY(co_await this->file());
  if (!file) co_return KnownHosts();
  // The lambda holds its own shared_ptr, so the File survives a close() while the thread is still
  // reading.
  auto known = co_await rt::run_blocking([file] {
    std::lock_guard lock(file->mutex);
    return file->load();
  });
  CO_TRY(require_open());
  co_return known;
}

Task<Result<void, KnownHostsStore::ChangeError>> KnownHostsStore::change(
    std::move_only_function<bool(KnownHosts&)> change) {
  using Kind = ChangeError::Kind;
  auto account_changed = [](const Error& error) {
    return std::unexpected(ChangeError{Kind::account_changed, error.text});
  };
  auto file = co_await this->file();
  if (!file) co_return account_changed(file.error());
  if (!*file) co_return Result<void, ChangeError>();
  auto saved =
      co_await rt::run_blocking([file = *file, change = std::move(change)]() mutable -> Result<void> {
        // The lock spans reading, changing and saving, so two changes can't overwrite each other's
        // result.
        std::lock_guard lock(file->mutex);
        auto known = file->load();
        if (!change(known)) return {};
        TRY(file->sealed.save(known));
        // Only after a successful save, so that last_read never holds a change that the file
        // lacks.
        file->last_read = std::move(known);
        return {};
      });
  // Checked before the result of saving, so account_changed doesn't mean that nothing was written.
  if (auto open = require_open(); !open) co_return account_changed(open.error());
  if (saved) co_return Result<void, ChangeError>();
  log.error("[KnownHosts] Failed to save: {}", saved.error().text);
  co_return std::unexpected(ChangeError{Kind::not_saved, std::move(saved.error().text)});
}

}  // namespace vostel::connect
