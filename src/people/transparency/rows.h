#pragma once

#include "people/transparency/known_logs.h"
#include "people/transparency/promises.h"
#include "people/transparency/safety.h"

/// What this device remembers for an account, in small rows that outlive a restart: of logs, so that none can
/// take back what it has shown, and of people. Only the back end writes them.
namespace vostel::people {

using cache::CacheResult;
using cache::Database;

/// The keys of the rows that only grow; see cache/metadata.h.
std::string epoch_row(std::string_view account);         ///< uint64_t: the newest epoch that was taken
std::string audited_row(std::string_view account);       ///< uint32_t: up to where the own history was clean
std::string audited_keys_row(std::string_view account);  ///< VersionPin: the same, with the own keys then
std::string self_due_row(std::string_view account);      ///< uint64_t: until when the log may be silent
std::string seen_row(std::string_view account, std::string_view person);  ///< VersionPin: a person's list

/// What is known of the account's server, but for its sessions.
CacheResult<AccountOrigin> read_account_origin(Database& db, const crypto::DeviceKeys& keys,
                                               std::string_view account);

/// By person.
CacheResult<std::vector<LogPromise>> read_promises(Database& db, std::string_view account);
/// The first promise of a list counts: a later one changes nothing.
CacheResult<void> record_promise(Database& db, std::string_view account, const LogPromise& promise);
/// When the log first gave this promise, if it did, or another one for the same person after which it has
/// shown nothing new of them: another list buys it no time.
CacheResult<std::optional<uint64_t>> read_promise_time(Database& db, std::string_view account,
                                                       const LogPromise& promise);
CacheResult<void> delete_promise(Database& db, std::string_view account, const LogPromise& promise);

/// What became of the log that a self-hosted server names.
enum class PinOutcome {
  notSelfHosted,
  off,     ///< none was named yet
  pinned,  ///< now, for good
  same,
  kept,  ///< another one, or none, is named now; the pinned one stays
};
BOOST_DESCRIBE_ENUM(PinOutcome, notSelfHosted, off, pinned, same, kept)
CacheResult<std::optional<KtLog>> load_kt_pin(Database& db, std::string_view account);
CacheResult<PinOutcome> kt_log_pin(Database& db, std::string_view account,
                                   const std::optional<KtLog>& announced);

/// By person; marks that can't be read are left out.
CacheResult<std::vector<SafetyMark>> read_safety_marks(Database& db, std::string_view account);
/// The text of a person's mark, for check_safety_mark() and parse_safety_mark().
CacheResult<std::optional<std::string>> read_safety_mark(Database& db, std::string_view account,
                                                         std::string_view person);
/// Takes a mark from another device unless the stored one is as new. Tells whether it was written.
CacheResult<bool> adopt_safety_mark(Database& db, std::string_view account, const SafetyMark& mark);
/// Writes what the user has just decided. Where the stored mark comes from a clock that is ahead, this one is
/// dated after it: the user's last word counts.
CacheResult<void> put_safety_mark(Database& db, std::string_view account, SafetyMark mark);

}  // namespace vostel::people
