#pragma once

#include "people/transparency/epoch_trust.h"

namespace vostel::people {

/// The values that an epoch's certificate must contain.
struct EpochBinding {
  crypto::Digest chain_hash;
  uint64_t id, issuance_time;  ///< the time in seconds since 1970
};

/// Checks that a certificate (PEM, with its issuers) was issued for exactly this epoch under the log's
/// domain, by a trusted authority, and is in the logs of two operators. The error contains the reason.
Result<void> verify_epoch_certificate_chain(const EpochBinding& epoch, std::string_view certificate,
                                            std::string_view domain, uint64_t now, const EpochTrust& trust);

}  // namespace vostel::people
