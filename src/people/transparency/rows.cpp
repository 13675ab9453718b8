/*
 * Stores and reads an account's log pin, promises and safety marks as text rows in one key-value
 * table. Each kind of row has a key prefix with the account in it, and rows about people add the
 * person, so that a prefix search finds a whole family. The writing functions protect what is
 * already there: a first promise and a pin stay as they are, and a safety mark gives way only to a
 * later one. Those for pins and marks read before they write.
 */
#include "people/transparency/rows.h"

#include "base/encoding.h"
#include "base/log.h"
#include "people/transparency/stored_text.h"

namespace vostel::people {
namespace {

constexpr Log pin_log{"vostel_lib::kt::pin"};

constexpr std::string_view failure = "key transparency state";

struct Row {
  std::string key, value;
};
BOOST_DESCRIBE_STRUCT(Row, (), (key, value))

CacheResult<std::vector<Row>> read_family(Database& db, const std::string& prefix) {
  // Comparing the start of the key literally, instead of with LIKE, keeps `%` and `_` in an
  // identifier from acting as wildcards. The order of the keys also provides the order by person.
  return db.rows<Row>(failure,
                      "SELECT key, value FROM cache_metadata "
                      "WHERE substr(key, 1, length(?1)) = ?1 ORDER BY key",
                      prefix);
}

// The colon at the end keeps account "ab" from also matching the rows of "abc".
std::string promise_family(std::string_view account) { return fmt::format("kt_promise:{}:", account); }
std::string promise_row(std::string_view account, const LogPromise& promise) {
  return fmt::format("{}{}:{}", promise_family(account), promise.person, to_hex(promise.list_digest));
}
std::string pin_row(std::string_view account) { return fmt::format("kt_pin:{}", account); }
std::string mark_family(std::string_view account) { return fmt::format("kt_verified:{}:", account); }

/// The key ends with the person and the digest of the list. The value consists of three numbers.
CacheResult<LogPromise> parse_promise(std::string_view account, std::string_view key,
                                      std::string_view value) {
  // Searches for the last colon, as a hexadecimal digest contains none, while the person might.
  // For account "a1" and the key "kt_promise:a1:bob:" plus digest, the person starts at 14 and the
  // digest at 18, which leaves 18 - 1 - 14 = 3 characters for "bob".
  size_t person = promise_family(account).size(), digest = key.rfind(':') + 1;
  auto list_digest = from_hex(key.substr(digest)).and_then(exactly<32>);
  auto numbers = parts_of<3>(value).value_or(std::array<std::string_view, 3>{});
  auto revision = cache::parse_number<uint32_t>(numbers[0]);
  auto epoch = cache::parse_number<uint64_t>(numbers[1]), time = cache::parse_number<uint64_t>(numbers[2]);
  // The person needs at least one character and a colon after it. This also keeps the length below
  // from wrapping when the key is too short.
  if (digest < person + 2 || !list_digest || !revision || !epoch || !time)
    return cache::does_not_read_back(key);
  return LogPromise{std::string(key.substr(person, digest - 1 - person)), *list_digest, *revision, *epoch,
                    *time};
}

CacheResult<std::vector<LogPromise>> read_promises_under(Database& db, std::string_view account,
                                                         const std::string& prefix) {
  std::vector<LogPromise> promises;
  // A single unreadable promise makes the whole read fail, so that it isn't silently forgotten.
  for (auto& [key, value] : TRY(read_family(db, prefix)))
    promises.push_back(TRY(parse_promise(account, key, value)));
  return promises;
}

CacheResult<std::optional<SafetyMark>> read_known_mark(Database& db, std::string_view account,
                                                       std::string_view person) {
  auto stored = TRY(read_safety_mark(db, account, person));
  // A mark that doesn't parse counts as missing, so the next sound mark replaces it.
  return stored ? parse_safety_mark(person, *stored) : std::nullopt;
}

}  // namespace

std::string epoch_row(std::string_view account) { return fmt::format("kt_epoch:{}", account); }
std::string audited_row(std::string_view account) { return fmt::format("kt_audited:{}", account); }
std::string audited_keys_row(std::string_view account) { return fmt::format("kt_audited_keys:{}", account); }
std::string self_due_row(std::string_view account) { return fmt::format("kt_self_due:{}", account); }
std::string seen_row(std::string_view account, std::string_view person) {
  return fmt::format("kt_seen:{}:{}", account, person);
}

CacheResult<AccountOrigin> read_account_origin(Database& db, const crypto::DeviceKeys& keys,
                                               std::string_view account) {
  using enum account::AccountServer::Kind;
  AccountOrigin origin{.kind = TRY(account::lookup_account_server(db, keys, account)).kind};
  if (origin.kind == Cloud) {
    // A cloud account without a registry entry keeps an empty `auth_origin`; it is left to the
    // caller to treat that as undetermined.
    if (auto recorded = TRY(account::read_registry_entry(db, keys, account)))
      origin.auth_origin = std::move(recorded->authOrigin);
  } else if (origin.kind != LocalVaultOnly) {
    // A pin that can't be read makes this function fail, instead of making the account look as if
    // it had no log.
    origin.pin = TRY(load_kt_pin(db, account));
  }
  return origin;
}

CacheResult<std::vector<LogPromise>> read_promises(Database& db, std::string_view account) {
  return read_promises_under(db, account, promise_family(account));
}

CacheResult<std::optional<uint64_t>> read_promise_time(Database& db, std::string_view account,
                                                       const LogPromise& promise) {
  std::optional<uint64_t> first;
  auto prefix = fmt::format("{}{}:", promise_family(account), promise.person);
  for (auto& given : TRY(read_promises_under(db, account, prefix))) {
    // Suppose that list A was promised from revision 5 at time 100. A promise of list B from
    // revision 5 then also counts from 100. From revision 6 it doesn't, as the log has shown
    // something new in between, unless the list is the same.
    bool is_same = given.list_digest == promise.list_digest,
         is_unkept = given.from_revision >= promise.from_revision;
    // The prefix for "bob" would also match a person called "bob:x", so the parsed name is
    // compared as well.
    if (given.person == promise.person && (is_same || is_unkept))
      first = std::min(first.value_or(given.promised_at), given.promised_at);
  }
  return first;
}

CacheResult<void> record_promise(Database& db, std::string_view account, const LogPromise& promise) {
  // On a conflict the old row stays, and with it the original time: a repeated promise can't
  // restart the time limit. The order of the three numbers must match parse_promise().
  TRY(db.run(failure, "INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) ON CONFLICT(key) DO NOTHING",
             promise_row(account, promise),
             fmt::format("{}:{}:{}", promise.from_revision, promise.epoch_id, promise.promised_at)));
  return {};
}

CacheResult<void> delete_promise(Database& db, std::string_view account, const LogPromise& promise) {
  // The row is found by person and digest alone, so the promise's other fields don't matter here.
  return cache::delete_cache_metadata(db, promise_row(account, promise));
}

CacheResult<std::optional<KtLog>> load_kt_pin(Database& db, std::string_view account) {
  auto text = TRY(cache::read_cache_metadata(db, pin_row(account)));
  if (!text) return std::nullopt;
  auto parts = parts_of<2>(*text);
  auto key = parts ? from_hex((*parts)[0]).and_then(exactly<32>) : std::nullopt;
  // A damaged pin is an error and not a missing one. Otherwise kt_log_pin() would pin whatever log
  // the server names next.
  if (!key || !is_log_domain((*parts)[1])) return cache::does_not_read_back(pin_row(account));
  return KtLog{*key, std::string((*parts)[1])};
}

CacheResult<PinOutcome> kt_log_pin(Database& db, std::string_view account,
                                   const std::optional<KtLog>& announced) {
  auto pin = TRY(load_kt_pin(db, account));
  if (!pin) {
    if (!announced) return PinOutcome::off;
    // The announced log must have a domain, as value() throws without one. Key and domain are
    // joined in the order in which load_kt_pin() splits them.
    TRY(cache::put_cache_metadata(
        db, pin_row(account),
        fmt::format("{}:{}", to_hex(announced->vrf_public_key), announced->domain.value())));
    pin_log.info("[KT] pinned the self-hosted log under {}", *announced->domain);
    return PinOutcome::pinned;
  }
  // An empty `announced` differs from the pin too, so a server that stops naming its log ends up
  // at `kept`.
  if (pin == announced) return PinOutcome::same;
  pin_log.warn("[KT] the self-hosted server no longer names the log pinned under {}; it stays pinned",
               *pin->domain);
  return PinOutcome::kept;
}

CacheResult<std::vector<SafetyMark>> read_safety_marks(Database& db, std::string_view account) {
  std::vector<SafetyMark> marks;
  auto family = mark_family(account);
  // Unlike with promises, a row that doesn't parse is skipped, so one bad mark doesn't hide the
  // others.
  for (auto& [key, value] : TRY(read_family(db, family)))
    if (auto mark = parse_safety_mark(std::string_view(key).substr(family.size()), value))
      marks.push_back(std::move(*mark));
  return marks;
}

CacheResult<std::optional<std::string>> read_safety_mark(Database& db, std::string_view account,
                                                         std::string_view person) {
  return cache::read_cache_metadata(db, mark_family(account).append(person));
}

CacheResult<bool> adopt_safety_mark(Database& db, std::string_view account, const SafetyMark& mark) {
  if (!mark.is_sound()) return false;
  auto known = TRY(read_known_mark(db, account, mark.person));
  // A mark with the same time doesn't replace the stored one, so receiving a mark twice writes it
  // only once.
  if (known && known->updatedAt >= mark.updatedAt) return false;
  TRY(cache::put_cache_metadata(db, mark_family(account).append(mark.person), write_safety_mark(mark)));
  return true;
}

CacheResult<void> put_safety_mark(Database& db, std::string_view account, SafetyMark mark) {
  auto known = TRY(read_known_mark(db, account, mark.person));
  // With a stored time of 500 and a new one of 480, the mark gets 501. Without this,
  // adopt_safety_mark() would drop the user's decision as outdated.
  if (known) mark.updatedAt = std::max(mark.updatedAt, known->updatedAt + 1);
  TRY(adopt_safety_mark(db, account, mark));
  return {};
}

}  // namespace vostel::people
