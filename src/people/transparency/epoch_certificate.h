#pragma once

#include "people/transparency/epoch_trust.h"

namespace vostel::people {

/// What the certificate of an epoch must name.
struct EpochBinding {
  crypto::Digest chain_hash;
  uint64_t id, issuance_time;  ///< the time in seconds since 1970
};

/// Whether a certificate (PEM, with its issuers) was given for exactly this epoch under the log's domain, by
/// one of the trusted authorities, and lies in the logs of two operators. The error is the reason.
Result<void> verify_epoch_certificate_chain(const EpochBinding& epoch, std::string_view certificate,
                                            std::string_view domain, uint64_t now, const EpochTrust& trust);

}  // namespace vostel::people
