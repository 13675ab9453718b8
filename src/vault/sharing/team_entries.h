#pragma once

#include "crypto/entry_seal.h"
#include "people/teams/team_keys.h"

/// Entries of a team, sealed with the team keys that this device has.
namespace vostel::vault {

/// Seals a new entry. `bound_to` is its associated-data text, see crypto/entry_binding.h.
Result<crypto::SealedEntry, crypto::CryptoError> encrypt_for_team(const people::TeamKey& team,
                                                                  ByteView payload,
                                                                  std::string_view bound_to);

/// An entry's key, opened with the team key that it was sealed under.
struct OpenedTeamCek {
  crypto::Key32 key;
  bool is_current;  ///< sealed under the key in use
};
std::optional<OpenedTeamCek> open_team_cek(const people::TeamKey& team, const crypto::Sealed& wrapped);

/// What a write must contain: the version of the team's key, and the entry's key, sealed again if it was
/// sealed under an earlier one.
struct TeamWriteBinding {
  int32_t tekVersion;
  record::Nullable<std::string> encryptedCek, cekNonce;
};
BOOST_DESCRIBE_STRUCT(TeamWriteBinding, (), (tekVersion, encryptedCek, cekNonce))

Result<TeamWriteBinding, crypto::CryptoError> bind_team_write(const people::TeamKey& team,
                                                              std::string_view team_id,
                                                              const crypto::Sealed& wrapped);

}  // namespace vostel::vault
