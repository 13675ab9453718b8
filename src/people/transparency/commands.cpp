/*
 * Carries out the page's commands for checking an account's keys against a key log, for following
 * up promises and for safety numbers. A caller first asks km_kt_self_audit_from or km_kt_promises
 * where to start, then passes the log's response to km_kt_self_audit or km_kt_promise_audit as
 * JSON. The self audit keeps its state in metadata rows of the account: the audited revision, the
 * keys at that time, the accepted epoch and the end of the time limit. Database work goes through
 * use_for or an explicit hold, so that it can't land in another account.
 */
#include "people/transparency/commands.h"

#include "account/held_database.h"
#include "account/key_manager.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "base/log.h"
#include "people/transparency/key_transparency.h"
#include "people/transparency/progress.h"

namespace vostel::people {

/// A person with a promised list that the page must look up in the log.
struct PromisedPerson {
  std::string person;
  // Computed from this person's stored promises together, because audit_promises checks them
  // against one response.
  uint32_t fromRevision;
};
BOOST_DESCRIBE_STRUCT(PromisedPerson, (), (person, fromRevision))

struct AuditProgress {
  uint32_t revision;
  // Sealed with the session's data key for one account and revision. km_kt_adopt_audited opens it
  // and takes the revision over without an audit.
  std::string token;
};
// Boost.Describe knows just the members listed here, so a new field must be added to the list as
// well.
BOOST_DESCRIBE_STRUCT(AuditProgress, (), (revision, token))

namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

using account::Scope;
using cache::Cache;

/// Runs a group of statements for an account while no one can sign in or out.
template <class Group>
auto use_for(Scope& scope, Cache& cache, std::string user_id, Group group)
    -> decltype(cache.use(std::move(group))) {
  // The hold comes before the check of the user. In the reverse order, the account could change
  // between the check and the statements.
  auto held = CO_TRY(co_await scope.hold(cache));
  CO_TRY(held->require_user(user_id));
  co_return co_await held.use(std::move(group));
}

// The log

Task<Result<bool>> km_kt_log_pinned(Scope& scope, KeyTransparency& transparency, std::string userId) {
  CO_TRY(co_await scope.require_user(userId));
  co_return CO_TRY(co_await transparency.log_of(userId)).has_value();
}

// Pins the log that a self-hosted server announces. The function is no coroutine and returns
// before the group has run, so the group captures copies of its arguments.
Task<Result<PinOutcome>> km_kt_pin_self_hosted(Scope& scope, Cache& cache, std::string userId,
                                               std::optional<json::value> announced) {
  // A missing and an unreadable announcement both end as an empty `log`, which is still passed to
  // kt_log_pin instead of failing the command.
  auto named = announced ? record::from_json<AnnouncedLog>(*announced) : fail("");
  auto log = named ? parse_announced_log(*named) : std::nullopt;
  return use_for(scope, cache, userId,
                 [userId, log](Database& db, const crypto::DeviceKeys& keys) -> CacheResult<PinOutcome> {
                   // The kind of server is looked up in the same group as the pinning, so the
                   // answer still holds when the log is pinned.
                   auto server = TRY(account::lookup_account_server(db, keys, userId));
                   if (server.kind != account::AccountServer::Kind::SelfHosted)
                     return PinOutcome::notSelfHosted;
                   return kt_log_pin(db, userId, log);
                 });
}

// Audits

/// An unreadable response counts as none.
std::optional<SelfAnswer> read_answer(const std::optional<json::value>& value, std::string_view purpose) {
  if (!value) return {};
  auto answer = record::from_json<SelfAnswer>(*value);
  if (answer) return std::move(*answer);
  log.warn("[KT] {}: answer: {}", purpose, answer.error().text);
  return {};
}

// Tells whether the epoch was issued more than a day ago; exactly 86,400 seconds still passes, as
// in verify_lookup_epoch. The self audit treats an outdated response like silence, so a log that
// keeps repeating an old epoch runs into the time limit.
bool is_outdated(const SelfAnswer& answer, uint64_t now) {
  constexpr uint64_t one_day = 86'400;
  auto issued = issuance_time(answer.epoch);
  // An unreadable time doesn't count as outdated. The response then goes on to the audit instead
  // of being taken for silence.
  if (!issued || *issued + one_day >= now) return false;
  log.warn("[KT] self audit: epoch {} is outdated", answer.epoch.id);
  return true;
}

/// Returns nothing when the sealed key doesn't open.
Task<Result<std::optional<OwnKeys>>> open_own_keys(Scope& scope, std::string user_id,
                                                   crypto::SealedText exchange_key) {
  auto held = CO_TRY(co_await scope.hold());
  auto* session = CO_TRY(held->require_user(user_id));
  // A signing key that can't be loaded ends the command with an error, whereas an exchange key
  // that doesn't open gives an empty result.
  auto signing = CO_TRY(held->load_signing_key(user_id));
  auto exchange = crypto::open_exchange_key(exchange_key, session->data_key);
  if (exchange) co_return OwnKeys{signing.public_key(), exchange->public_key()};
  log.warn("[KT] the sealed X25519 key does not open: {}", exchange.error().description());
  co_return std::nullopt;
}

// Combines the audited revision with the digest of the signing key from that time. With revision 7
// stored, the result is {7, false} if the stored digest equals `keys`, and {7, true} if it differs
// or is missing.
CacheResult<std::optional<Audited>> read_audited(Database& db, std::string_view account,
                                                 const crypto::Digest& keys) {
  auto revision = TRY(cache::read_metadata<uint32_t>(db, audited_row(account)));
  if (!revision) return std::nullopt;
  // If another device or an earlier release has made the last audit, the keys at that time are unknown.
  auto then = TRY(cache::read_metadata<cache::VersionPin>(db, audited_keys_row(account)));
  return Audited{*revision, !then || then->hash != keys};
}

// Judges the response and stores what may be relied on next time. A foreign result leaves the
// audited revision as it was, so km_kt_self_audit_from doesn't move past the foreign keys.
CacheResult<SelfAuditOutcome> audit_history(Database& db, std::string_view account, const SelfAnswer& answer,
                                            const OwnKeys& keys, const LogContext& context) {
  auto digest = crypto::sha256(keys.signing_key);
  auto outcome = kt_audit_verdict(answer, account, keys, TRY(read_audited(db, account, digest)), context);
  // `newest` is null while the log hasn't added the first revision. There is no revision to record
  // then, although the result is clean.
  if (auto* clean = std::get_if<Clean>(&outcome); clean && clean->newest) {
    TRY(cache::raise_metadata<uint32_t>(db, audited_row(account), *clean->newest));
    // The digest goes with the revision. Without it, read_audited would report that the account
    // may have been reset.
    TRY(cache::raise_metadata<cache::VersionPin>(db, audited_keys_row(account), {*clean->newest, digest}));
  }
  // An unproven response moves neither the epoch nor the time limit. Otherwise a log could put off
  // the alarm by sending responses that prove nothing.
  if (!std::holds_alternative<Unproven>(outcome)) {
    TRY(cache::raise_metadata<uint64_t>(db, epoch_row(account), answer.epoch.id));
    TRY(cache::raise_metadata<uint64_t>(db, self_due_row(account), context.now + patience));
  }
  return outcome;
}

// Starts the time limit at the first silence and leaves it alone at later ones. At time 1,000,000
// with no stored limit, it stores 1,259,200; another silence at 1,100,000 keeps that value,
// because it isn't later than 1,359,200.
CacheResult<SelfAuditOutcome> note_silence(Database& db, std::string_view account, uint64_t now) {
  auto due = TRY(cache::read_metadata<uint64_t>(db, self_due_row(account)));
  // A later time can only come from a clock that was ahead.
  if (!due || *due > now + patience)
    TRY(cache::put_cache_metadata(db, self_due_row(account), std::to_string(now + patience)));
  // `due` is still the value from before the write. It is therefore empty at the first silence,
  // which is how describe_audit_failure recognizes that the log has only just stopped responding.
  return describe_audit_failure(due, now);
}

// Returns the newest audited revision, or nothing when none has been recorded for the account.
Task<Result<std::optional<uint32_t>>> km_kt_self_audit_from(Scope& scope, Cache& cache, std::string userId) {
  return use_for(scope, cache, userId,
                 [userId](Database& db) { return cache::read_metadata<uint32_t>(db, audited_row(userId)); });
}

// Audits the account's own history, or records that no usable response came. Without a log for the
// account, the result is NotChecked and no row changes.
Task<Result<SelfAuditOutcome>> km_kt_self_audit(Scope& scope, Cache& cache, KeyTransparency& transparency,
                                                std::string userId, std::string encryptedX25519PrivateKey,
                                                std::string x25519PrivateKeyNonce,
                                                std::optional<json::value> answer) {
  CO_TRY(co_await scope.require_user(userId));
  auto context = CO_TRY(co_await transparency.context_of(userId));
  if (!context) co_return NotChecked{};

  // Stays empty when the response is missing, unreadable or outdated, and also when the exchange
  // key doesn't open. Each of these cases leads to note_silence below.
  std::optional<OwnKeys> keys;
  auto history = read_answer(answer, "self audit");
  if (!history || is_outdated(*history, context->now))
    log.warn("[KT] self audit: the pinned log did not answer");
  else
    keys = CO_TRY(co_await open_own_keys(
        scope, userId, {std::move(encryptedX25519PrivateKey), std::move(x25519PrivateKeyNonce)}));

  // use_for checks the user again, because the hold in open_own_keys was a separate one.
  // `*history` can be read here since `keys` is set only after a response was found.
  co_return co_await use_for(scope, cache, userId, [=, context = std::move(*context)](Database& db) {
    return keys ? audit_history(db, userId, *history, *keys, context) : note_silence(db, userId, context.now);
  });
}

// Returns the audited revision with a token that can be stored elsewhere and given to
// km_kt_adopt_audited.
Task<Result<std::optional<AuditProgress>>> km_kt_audit_progress(Scope& scope, Cache& cache,
                                                                std::string userId) {
  auto held = CO_TRY(co_await scope.hold(cache));
  // `session` belongs to `held`, so the hold must last until the token is sealed below.
  auto* session = CO_TRY(held->require_user(userId));
  auto revision = CO_TRY(co_await held.use(
      [userId](Database& db) { return cache::read_metadata<uint32_t>(db, audited_row(userId)); }));
  if (!revision) co_return std::nullopt;
  co_return AuditProgress{*revision, kt_progress_seal(session->data_key, userId, *revision)};
}

// Takes over the audit progress from a token. One that doesn't open for this account and data key
// changes no row and gives an empty result, not an error.
Task<Result<std::optional<uint32_t>>> km_kt_adopt_audited(Scope& scope, Cache& cache, std::string userId,
                                                          std::string token) {
  auto held = CO_TRY(co_await scope.hold(cache));
  auto* session = CO_TRY(held->require_user(userId));
  auto revision = kt_progress_open(session->data_key, userId, token);
  if (!revision)
    log.warn("[KT] the audit progress from the settings record does not open");
  else {
    // The revision is recorded together with the present signing key, so read_audited finds
    // matching keys as long as that key stays the same. The key is loaded under the same hold that
    // the write uses.
    auto digest = crypto::sha256(CO_TRY(held->load_signing_key(userId)).public_key());
    CO_TRY(co_await held.use([=](Database& db) -> CacheResult<void> {
      TRY(cache::raise_metadata<uint32_t>(db, audited_row(userId), *revision));
      TRY(cache::raise_metadata<cache::VersionPin>(db, audited_keys_row(userId), {*revision, digest}));
      return {};
    }));
  }
  co_return revision;
}

// Promises

Task<Result<std::vector<PromisedPerson>>> km_kt_promises(Scope& scope, Cache& cache, std::string userId) {
  auto promises = CO_TRY(
      co_await use_for(scope, cache, userId, [userId](Database& db) { return read_promises(db, userId); }));
  // Grouping gives one entry per person, however many promises there are, in the order of the
  // map's keys.
  std::map<std::string, std::vector<LogPromise>> by_person;
  for (auto& promise : promises) by_person[promise.person].push_back(promise);
  std::vector<PromisedPerson> people;
  for (auto& [person, theirs] : by_person) people.push_back({person, revision_to_ask_from(theirs)});
  co_return people;
}

/// Deletes the promises that the response shows to be kept, and stores what it has shown.
CacheResult<std::vector<PromiseOutcome>> audit_promises(Database& db, std::string_view account,
                                                        std::string_view person,
                                                        const std::optional<SelfAnswer>& answer,
                                                        const LogContext& context) {
  auto promises = TRY(read_promises(db, account));
  // The other people's promises are dropped from this copy, not from the database.
  std::erase_if(promises, [&](auto& promise) { return promise.person != person; });
  std::vector<PromiseOutcome> outcomes;
  for (auto& promise : promises) {
    // `promises` doesn't shrink during the loop, since delete_promise works on the database. The
    // starting revision is therefore the same for each promise and is derived as in
    // km_kt_promises.
    outcomes.push_back(check_log_promise(promise, revision_to_ask_from(promises), answer, context));
    auto* kept = std::get_if<PromiseKept>(&outcomes.back());
    // A promise that isn't kept stays stored, so the next audit checks it again.
    if (!kept) continue;
    TRY(cache::raise_metadata<cache::VersionPin>(db, seen_row(account, person),
                                                 {kept->revision, promise.list_digest}));
    TRY(cache::raise_metadata<uint64_t>(db, epoch_row(account), kept->epochId));
    TRY(delete_promise(db, account, promise));
  }
  return outcomes;
}

Task<Result<std::vector<PromiseOutcome>>> km_kt_promise_audit(Scope& scope, Cache& cache,
                                                              KeyTransparency& transparency,
                                                              std::string userId, std::string person,
                                                              std::optional<json::value> answer) {
  auto history = read_answer(answer, "promise for " + person);
  CO_TRY(co_await scope.require_user(userId));
  auto context = CO_TRY(co_await transparency.context_of(userId));
  // One NotChecked stands for the whole person, whereas an empty list means that a log exists but
  // no promise to this person is stored.
  if (!context) co_return std::vector<PromiseOutcome>{NotChecked{}};
  co_return co_await use_for(scope, cache, userId, [=, context = std::move(*context)](Database& db) {
    return audit_promises(db, userId, person, history, context);
  });
}

// Safety numbers

Task<Result<crypto::PublicKey>> own_signing_key(Scope& scope, std::string user_id) {
  // The hold ends when this returns, so the lookups that follow don't keep anyone from signing in
  // or out.
  auto held = CO_TRY(co_await scope.hold());
  co_return CO_TRY(held->load_signing_key(user_id)).public_key();
}

// Returns one result per person in the given order. An error for one person ends the whole
// command, while a number that can't be confirmed is an ordinary result.
Task<Result<std::vector<SafetyNumberResult>>> km_safety_numbers(Scope& scope, KeyTransparency& transparency,
                                                                std::string userId,
                                                                std::vector<ServedPerson> people) {
  auto own_key = CO_TRY(co_await own_signing_key(scope, userId));
  std::vector<SafetyNumberResult> results;
  for (auto& person : people)
    results.push_back(CO_TRY(co_await transparency.safety_number_with(userId, own_key, std::move(person))));
  // The lookups ran without a hold, so the scope is checked once more before the results are
  // handed out.
  CO_TRY(scope.require_open());
  co_return results;
}

// Marks a person as verified after computing the safety number afresh. `safetyNumber` is the one
// that the user has compared.
Task<Result<SafetyNumberResult>> km_safety_number_verify(Scope& scope, Cache& cache,
                                                         KeyTransparency& transparency, std::string userId,
                                                         ServedPerson person, std::string safetyNumber) {
  auto own_key = CO_TRY(co_await own_signing_key(scope, userId));
  auto result = CO_TRY(co_await transparency.safety_number_with(userId, own_key, std::move(person)));
  auto* ready = std::get_if<SafetyNumberReady>(&result);
  if (!ready) co_return fail("vostel could not confirm this person's keys, so nothing was marked.");
  // If the keys have changed since the number was shown, the user has compared the old ones, and a
  // mark would vouch for keys that no one has looked at.
  if (ready->safetyNumber != safetyNumber)
    co_return fail("The safety number changed while it was shown. Compare the new number before marking it.");
  // The mark takes the signing key from the fresh result, not from the caller. Its time is in
  // milliseconds, unlike the seconds used for epochs.
  SafetyMark mark{ready->userId, ready->signingKey, true, CO_TRY(unix_time_ms())};
  CO_TRY(co_await use_for(scope, cache, userId,
                          [=](Database& db) { return put_safety_mark(db, userId, mark); }));
  // `ready` points into `result`, so this changes the returned value. It comes after the write, so
  // that a failed write never reports the person as verified.
  ready->status = SafetyNumberStatus::verified;
  co_return result;
}

Task<Result<std::vector<SafetyMark>>> km_safety_marks(Scope& scope, Cache& cache, std::string userId) {
  return use_for(scope, cache, userId, [userId](Database& db) { return read_safety_marks(db, userId); });
}

// Adopts marks that the caller supplies and returns the sum of what adopt_safety_mark reports.
// Marks that are skipped cause no error.
Task<Result<uint32_t>> km_safety_adopt_marks(Scope& scope, Cache& cache, std::string userId,
                                             std::vector<SafetyMark> marks) {
  constexpr uint64_t one_day = 86'400'000;
  // Leaves a day for clocks that differ. At 1,000,000,000 ms, a mark dated up to and including
  // 1,086,400,000 passes.
  uint64_t latest = CO_TRY(unix_time_ms()) + one_day;
  co_return co_await use_for(scope, cache, userId, [=](Database& db) -> CacheResult<uint32_t> {
    uint32_t adopted = 0;
    for (auto& mark : marks)
      if (mark.person != userId && mark.updatedAt <= latest)
        adopted += TRY(adopt_safety_mark(db, userId, mark));
    return adopted;
  });
}

Task<Result<void>> km_safety_number_clear(Scope& scope, Cache& cache, std::string userId,
                                          std::string person) {
  // Clearing goes through put_safety_mark like verifying does, as a mark with an empty key,
  // `false` and the current time.
  SafetyMark mark{std::move(person), {}, false, CO_TRY(unix_time_ms())};
  co_return co_await use_for(scope, cache, userId,
                             [=](Database& db) { return put_safety_mark(db, userId, mark); });
}

}  // namespace

// The names after each function are its arguments in order, without the shared states such as
// Scope and Cache. They must follow the function's parameters when those change.
void add_transparency_commands(bridge::Commands& commands) {
  using bridge::main_window;
  commands.add("km_kt_log_pinned", main_window, km_kt_log_pinned, {"userId"});
  commands.add("km_kt_pin_self_hosted", main_window, km_kt_pin_self_hosted, {"userId", "announced"});
  commands.add("km_kt_self_audit_from", main_window, km_kt_self_audit_from, {"userId"});
  commands.add("km_kt_self_audit", main_window, km_kt_self_audit,
               {"userId", "encryptedX25519PrivateKey", "x25519PrivateKeyNonce", "answer"});
  commands.add("km_kt_audit_progress", main_window, km_kt_audit_progress, {"userId"});
  commands.add("km_kt_adopt_audited", main_window, km_kt_adopt_audited, {"userId", "token"});
  commands.add("km_kt_promises", main_window, km_kt_promises, {"userId"});
  commands.add("km_kt_promise_audit", main_window, km_kt_promise_audit, {"userId", "person", "answer"});
  commands.add("km_safety_numbers", main_window, km_safety_numbers, {"userId", "people"});
  commands.add("km_safety_number_verify", main_window, km_safety_number_verify,
               {"userId", "person", "safetyNumber"});
  commands.add("km_safety_marks", main_window, km_safety_marks, {"userId"});
  commands.add("km_safety_adopt_marks", main_window, km_safety_adopt_marks, {"userId", "marks"});
  commands.add("km_safety_number_clear", main_window, km_safety_number_clear, {"userId", "person"});

  // A new command must be named here as well as above, or its errors aren't covered by this log
  // format.
  commands.add_error_log(log, "[KT] {command}: {error}",
                         {"km_kt_log_pinned", "km_kt_pin_self_hosted", "km_kt_self_audit_from",
                          "km_kt_self_audit", "km_kt_audit_progress", "km_kt_adopt_audited", "km_kt_promises",
                          "km_kt_promise_audit", "km_safety_numbers", "km_safety_number_verify",
                          "km_safety_marks", "km_safety_adopt_marks", "km_safety_number_clear"});
}

}  // namespace vostel::people
