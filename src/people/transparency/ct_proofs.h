#pragma once

#include "people/transparency/epoch_trust.h"

namespace vostel::people {

/// Who has signed that a certificate is in its log.
struct EmbeddedSctTally {
  size_t operators = 0;  ///< different ones
  bool lasting = false;  ///< one of them with a log that hasn't ended
};

/// Counts the time stamps in a certificate that a log signed within an hour after the issuance time (seconds
/// since 1970). Those of unknown logs don't count. Fails when the certificate can't be had as the logs saw
/// it.
std::optional<EmbeddedSctTally> verify_embedded_scts(const Certificate& leaf, const Certificate& issuer,
                                                     uint64_t issuance_time,
                                                     const std::map<crypto::Digest, CtLog>& logs);

}  // namespace vostel::people
