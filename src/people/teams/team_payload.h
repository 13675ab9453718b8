#pragma once

#include "crypto/seal.h"
#include "record/record.h"

namespace vostel::people {

/// What a team's members see about it, sealed under the team's key.
struct TeamPayload {
  std::string name;
  int64_t createdAt;  ///< in the unit that the page uses
  record::OrDefault<int32_t, 1> schemaVersion;
};
BOOST_DESCRIBE_STRUCT(TeamPayload, (), (name, createdAt, schemaVersion))

crypto::Sealed seal_team_payload(ByteView payload, const crypto::Key32& team_key, std::string_view team_id);
Result<SecretBytes, crypto::CryptoError> open_team_payload(const crypto::Sealed& payload,
                                                           const crypto::Key32& team_key,
                                                           std::string_view team_id);

/// Reads an opened payload.
Result<TeamPayload> read_team_payload(ByteView payload);

}  // namespace vostel::people
