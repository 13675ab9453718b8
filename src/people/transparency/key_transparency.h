#pragma once

#include "account/store/keychain.h"
#include "cache/cache.h"
#include "people/transparency/rows.h"

namespace vostel::people {

/// The only source of other people's keys: before sealing something for a person, or trusting what they have
/// signed, callers must have the key confirmed here. The page passes what the server has sent; this class
/// sends no requests.
///
/// `account` is always the account that asks. Each account has its own record of what it has seen.
///
/// Used on the back end's thread; the checks run on the blocking pool.
class KeyTransparency {
 public:
  /// `known` are the logs of the service. `cache` and `keychain` must outlive this object.
  KeyTransparency(cache::Cache& cache, account::Keychain& keychain, KnownLogs known,
                  const EpochTrust& trust = public_trust())
      : cache_(cache), keychain_(keychain), known_(std::move(known)), trust_(trust) {}

  /// Returns the log of the account's server, or nothing if it has none.
  Task<Result<std::optional<KtLog>>> log_of(std::string account);
  /// Returns what responses of that log are checked against now.
  Task<Result<std::optional<LogContext>>> context_of(std::string account);

  /// Confirms a key, and stores what the log has shown. The error is a message for the user. The caller
  /// decides what to do with keys that are neither `kept` nor `waiting`.
  Task<Result<KeyConfirmation>> confirm_person_keys(std::string account, ServedPerson person, ServedKey key);

  /// The same for callers that handle changed safety numbers themselves.
  Task<Result<KeyConfirmation>> confirm_keys_in_log(std::string account, ServedPerson person, ServedKey key);

  /// Returns the safety number between the account, which signs with `own_key`, and a person.
  Task<Result<SafetyNumberResult>> safety_number_with(std::string account, crypto::PublicKey own_key,
                                                      ServedPerson person);

 private:
  cache::Cache& cache_;
  account::Keychain& keychain_;
  const KnownLogs known_;
  const EpochTrust& trust_;
};

}  // namespace vostel::people
