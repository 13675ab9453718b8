#pragma once

#include "people/transparency/known_logs.h"
#include "people/transparency/promises.h"
#include "people/transparency/safety.h"

/// What this device stores for an account, in small rows that are kept after a restart: about logs, so that
/// they can't take back what they have shown, and about people. Only the back end writes these rows.
namespace vostel::people {

using cache::CacheResult;
using cache::Database;

/// The keys of the rows whose values may only increase; see cache/metadata.h.
std::string epoch_row(std::string_view account);         ///< uint64_t: the newest epoch that was accepted
std::string audited_row(std::string_view account);       ///< uint32_t: the own history is clean up to here
std::string audited_keys_row(std::string_view account);  ///< VersionPin: the same, with the own keys then
std::string self_due_row(std::string_view account);      ///< uint64_t: when the log must have responded
std::string seen_row(std::string_view account, std::string_view person);  ///< VersionPin: a person's list

/// Reads what is known about the account's server, except for its sessions.
CacheResult<AccountOrigin> read_account_origin(Database& db, const crypto::DeviceKeys& keys,
                                               std::string_view account);

/// Sorted by person.
CacheResult<std::vector<LogPromise>> read_promises(Database& db, std::string_view account);
/// Only the first promise of a list is stored; later ones don't replace it.
CacheResult<void> record_promise(Database& db, std::string_view account, const LogPromise& promise);
/// Returns when the log first made this promise. An earlier promise of another list for the same person
/// counts, too, if the log has shown nothing new about them since: otherwise it could extend its time limit
/// with a new list.
CacheResult<std::optional<uint64_t>> read_promise_time(Database& db, std::string_view account,
                                                       const LogPromise& promise);
CacheResult<void> delete_promise(Database& db, std::string_view account, const LogPromise& promise);

/// The result of pinning the log that a self-hosted server names.
enum class PinOutcome {
  notSelfHosted,
  off,     ///< the server hasn't named any yet
  pinned,  ///< pinned now, permanently
  same,
  kept,  ///< the server now names another log or none; the pinned one stays
};
BOOST_DESCRIBE_ENUM(PinOutcome, notSelfHosted, off, pinned, same, kept)
CacheResult<std::optional<KtLog>> load_kt_pin(Database& db, std::string_view account);
CacheResult<PinOutcome> kt_log_pin(Database& db, std::string_view account,
                                   const std::optional<KtLog>& announced);

/// Sorted by person. Unreadable marks are left out.
CacheResult<std::vector<SafetyMark>> read_safety_marks(Database& db, std::string_view account);
/// Returns the text of a person's mark, for check_safety_mark() and parse_safety_mark().
CacheResult<std::optional<std::string>> read_safety_mark(Database& db, std::string_view account,
                                                         std::string_view person);
/// Stores a mark from another device if it is newer than the stored one. Returns whether it was written.
CacheResult<bool> adopt_safety_mark(Database& db, std::string_view account, const SafetyMark& mark);
/// Stores what the user has just decided. If the stored mark comes from a clock that was ahead, the new one
/// gets a later time, so that the latest decision applies.
CacheResult<void> put_safety_mark(Database& db, std::string_view account, SafetyMark mark);

}  // namespace vostel::people
