#pragma once

#include "people/transparency/epoch_trust.h"

namespace vostel::people {

/// The log operators that have confirmed a certificate.
struct EmbeddedSctTally {
  size_t operators = 0;  ///< number of different operators
  bool lasting = false;  ///< whether at least one of their logs has no end date
};

/// Counts the time stamps in a certificate that a log has signed within an hour after the issuance time
/// (seconds since 1970). Unknown logs don't count. Fails when the certificate can't be restored to the form
/// that the logs have signed.
std::optional<EmbeddedSctTally> verify_embedded_scts(const Certificate& leaf, const Certificate& issuer,
                                                     uint64_t issuance_time,
                                                     const std::map<crypto::Digest, CtLog>& logs);

}  // namespace vostel::people
