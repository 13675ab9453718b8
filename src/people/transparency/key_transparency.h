#pragma once

#include "account/keychain.h"
#include "cache/cache.h"
#include "people/transparency/rows.h"

namespace vostel::people {

/// The only way to the keys of other people: whoever wants to seal something for a person, or to trust what
/// they have signed, has the key confirmed first. The page brings what the server hands out; nothing here
/// goes to the network.
///
/// `account` is always who asks: each account remembers for itself what it has seen.
///
/// Used on the back end's thread; the checks run on the blocking pool.
class KeyTransparency {
 public:
  /// The logs of the service, and whom their certificates must come from. Cache and keychain must outlive it.
  KeyTransparency(cache::Cache& cache, account::Keychain& keychain, KnownLogs known,
                  const EpochTrust& trust = public_trust())
      : cache_(cache), keychain_(keychain), known_(std::move(known)), trust_(trust) {}

  /// The log that the account's server has, if it has one.
  Task<Result<std::optional<KtLog>>> log_of(std::string account);
  /// What answers of that log are held against now.
  Task<Result<std::optional<LogContext>>> context_of(std::string account);

  /// Confirms a key and remembers what the log has shown. The error is a sentence for the user. What follows
  /// from keys that aren't `kept` or `waiting` is for the caller to decide.
  Task<Result<KeyConfirmation>> confirm_person_keys(std::string account, ServedPerson person, ServedKey key);

  /// The same for who deals with changed safety numbers itself.
  Task<Result<KeyConfirmation>> confirm_keys_in_log(std::string account, ServedPerson person, ServedKey key);

  /// The safety number between the account, which signs with `own_key`, and a person.
  Task<Result<SafetyNumberResult>> safety_number_with(std::string account, crypto::PublicKey own_key,
                                                      ServedPerson person);

 private:
  cache::Cache& cache_;
  account::Keychain& keychain_;
  const KnownLogs known_;
  const EpochTrust& trust_;
};

}  // namespace vostel::people
