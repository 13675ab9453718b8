#pragma once

#include "crypto/key_pairs.h"
#include "people/transparency/epoch_trust.h"
#include "people/transparency/log_records.h"

namespace vostel::people {

/// The log that an account's keys are checked against.
struct KtLog {
  crypto::PublicKey vrf_public_key;
  std::optional<std::string> domain;  ///< for which its epochs are certified; lower case
  bool operator==(const KtLog&) const = default;
};

/// What an answer of the log is held against.
struct LogContext {
  KtLog log;
  std::optional<uint64_t> epoch_floor;  ///< the newest epoch that this account has taken before
  uint64_t now;                         ///< in seconds since 1970
  const EpochTrust& trust = public_trust();
};

/// In seconds since 1970; nothing for a text that isn't RFC 3339's, and before 1970.
std::optional<uint64_t> issuance_time(const LookupEpoch& epoch);

/// Whether an answer may be read against this epoch: one that the log gives now, not older than what was
/// taken before and, when the log has a domain, certified there for all the world to see. The error is the
/// reason.
Result<void> verify_lookup_epoch(const LookupEpoch& epoch, const LogContext& context);

}  // namespace vostel::people
