/*
 * Confirms keys served for other people against the transparency log of the asking account's
 * server. A call finds the log from the account's origin, adds the stored epoch, the clock and the
 * trusted authorities to form a LogContext, and then runs the check on the cache's database.
 * There, confirm reads what the account has seen before, lets verify_lookup_proof judge the
 * response, and writes the new state for the next check to start from. safety_number_with puts the
 * person's signing key through the same check before it computes a number.
 */
#include "people/transparency/key_transparency.h"

#include "base/clock.h"
#include "base/encoding.h"
#include "rt/file_threads.h"

namespace vostel::people {
namespace {

/// The promise in a response that says that the list will be added.
LogPromise promise_of(const ServedPerson& person, uint64_t now) {
  auto& [version, epoch, vrf_proof, newest, next_absence, pending] = *person.keyTransparency;
  // With a newest revision of 7 the promise counts from revision 8; without a newest revision it
  // counts from 0.
  return {.person = person.userId,
          .list_digest = crypto::sha256(as_bytes(person.signedKeyList->data)),
          .from_revision = newest ? newest->revision + 1 : 0,
          .epoch_id = epoch.id,
          .promised_at = now};
}

/// Checks the response against what is stored, and stores what it has shown. After an error, nothing is
/// stored.
CacheResult<Result<KeyConfirmation>> confirm(Database& db, std::string_view account,
                                             const ServedPerson& person, const ServedKey& key,
                                             const LogContext& context) {
  PersonSeen seen{.revision =
                      TRY(cache::read_metadata<cache::VersionPin>(db, seen_row(account, person.userId)))};
  std::optional<LogPromise> promise;
  // Only a response with both a list and a proof gets a promise. The branches below dereference
  // the promise and the list, so `kept` and `waiting` must come only from such responses.
  if (person.signedKeyList && person.keyTransparency) {
    promise = promise_of(person, context.now);
    seen.promised_at = TRY(read_promise_time(db, account, *promise));
  }
  auto result = verify_lookup_proof(person, key, seen, context);
  if (!result) return result;

  // One transaction covers the person's row, the promise and the epoch, so a failure between them
  // can't leave a newer epoch beside an older revision.
  auto transaction = TRY(cache::Transaction::begin(db));
  if (result->kind == KeyConfirmation::Kind::kept) {
    TRY(cache::raise_metadata<cache::VersionPin>(
        db, seen_row(account, person.userId), seen_record_of(result->revision, person.signedKeyList->data)));
    TRY(delete_promise(db, account, *promise));
  } else if (result->kind == KeyConfirmation::Kind::waiting) {
    TRY(record_promise(db, account, *promise));
  }
  TRY(cache::raise_metadata<uint64_t>(db, epoch_row(account), result->epoch_id));
  TRY(transaction.commit());
  return result;
}

}  // namespace

Task<Result<std::optional<KtLog>>> KeyTransparency::log_of(std::string account) {
  auto origin = CO_TRY(co_await cache_.use([account](Database& db, const crypto::DeviceKeys& keys) {
    return read_account_origin(db, keys, account);
  }));
  // The keychain is asked only when neither the recorded kind nor a pin settles the question, and
  // through rt because the call can block.
  if (origin.kind == account::AccountServer::Kind::Unknown && !origin.pin)
    origin.session_issuers = CO_TRY(co_await rt::run_abandonable(
        [&keychain = keychain_, account] { return keychain.list_session_servers(account); }));
  co_return choose_kt_log(origin, known_);
}

Task<Result<std::optional<LogContext>>> KeyTransparency::context_of(std::string account) {
  auto log = CO_TRY(co_await log_of(account));
  if (!log) co_return std::nullopt;
  auto floor = CO_TRY(co_await cache_.use(
      [account](Database& db) { return cache::read_metadata<uint64_t>(db, epoch_row(account)); }));
  // Milliseconds become whole seconds: 1'700'000'000'999 gives 1'700'000'000.
  co_return LogContext{std::move(*log), floor, CO_TRY(unix_time_ms()) / 1000, trust_};
}

Task<Result<KeyConfirmation>> KeyTransparency::confirm_person_keys(std::string account, ServedPerson person,
                                                                   ServedKey key) {
  auto mark = CO_TRY(co_await cache_.use(
      [account, person = person.userId](Database& db) { return read_safety_mark(db, account, person); }));
  // Comes before the log check, so a refusal here ends the call with nothing stored.
  CO_TRY(check_safety_mark(mark, person, key));
  co_return co_await confirm_keys_in_log(std::move(account), std::move(person), std::move(key));
}

Task<Result<KeyConfirmation>> KeyTransparency::confirm_keys_in_log(std::string account, ServedPerson person,
                                                                   ServedKey key) {
  auto context = CO_TRY(co_await context_of(account));
  // Without a log nothing is checked or stored. The caller gets a default KeyConfirmation and must
  // look at its kind.
  if (!context) co_return KeyConfirmation{};
  co_return CO_TRY(co_await cache_.use(
      [account = std::move(account), person = std::move(person), key = std::move(key),
       context = std::move(*context)](Database& db) { return confirm(db, account, person, key, context); }));
}

Task<Result<SafetyNumberResult>> KeyTransparency::safety_number_with(std::string account,
                                                                     crypto::PublicKey own_key,
                                                                     ServedPerson person) {
  // Copied because `person` is moved into the check below, while the id is needed in the results
  // after it.
  std::string id = person.userId;
  if (id == account) co_return SafetyNumberRefused{id, "A safety number is between two accounts"};
  if (!person.signedKeyList) co_return SafetyNumberNoList{id};
  auto list = crypto::parse_signed_key_list(*person.signedKeyList, id);
  if (!list) co_return SafetyNumberRefused{id, list.error().text};
  auto signing_key = to_base64(list->signing_key);
  auto confirmed =
      co_await confirm_keys_in_log(account, std::move(person), {ServedKey::Kind::signing, signing_key});
  if (!confirmed) co_return SafetyNumberRefused{id, confirmed.error().text};

  auto stored =
      CO_TRY(co_await cache_.use([account, id](Database& db) { return read_safety_mark(db, account, id); }));
  auto number = CO_TRY(safety_number({account, own_key}, {id, list->signing_key}));
  auto mark = stored ? parse_safety_mark(id, *stored) : std::nullopt;
  co_return SafetyNumberReady{id, std::move(number), std::move(signing_key),
                              status_of(mark, list->signing_key)};
}

}  // namespace vostel::people
