#pragma once

#include "crypto/key_pairs.h"
#include "people/transparency/epoch_trust.h"
#include "people/transparency/log_records.h"

namespace vostel::people {

/// The log that confirms other people's keys for an account.
struct KtLog {
  crypto::PublicKey vrf_public_key;
  std::optional<std::string> domain;  ///< the domain of its epochs' certificates, in lower case
  bool operator==(const KtLog&) const = default;
};

/// What a response of the log is checked against.
struct LogContext {
  KtLog key_log;
  std::optional<uint64_t> epoch_floor;  ///< the newest epoch that this account has accepted before
  uint64_t now;                         ///< in seconds since 1970
  const EpochTrust& trust = public_trust();
};

/// Returns seconds since 1970, or nothing if the text isn't RFC 3339 or the time is before 1970.
std::optional<uint64_t> issuance_time(const LookupEpoch& epoch);

/// Checks that a response for this epoch may be used: the epoch must be recent, not older than one accepted
/// before and, if the log has a domain, publicly certified for that domain. The error contains the reason.
Result<void> verify_lookup_epoch(const LookupEpoch& epoch, const LogContext& context);

}  // namespace vostel::people
