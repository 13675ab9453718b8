#pragma once

#include "people/teams/new_link.h"
#include "people/teams/recipients.h"
#include "people/teams/team_key_wrap.h"
#include "people/teams/team_keys.h"

namespace vostel::vault {

/// An entry of the team whose key is to be sealed again. For known hosts the payload is needed, too, as their
/// lookup value depends on the team's key.
struct RotateTeamTekEntryInput {
  std::string kind, id, encryptedCek, cekNonce;
  std::optional<std::string> encryptedPayload, payloadNonce, payloadAad;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekEntryInput, (),
                      (kind, id, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))

struct RotatedTeamEntry {
  std::string kind, id, encryptedCek, cekNonce;
  std::optional<std::string> hostnameHash;  ///< only of known hosts
};
BOOST_DESCRIBE_STRUCT(RotatedTeamEntry, (), (kind, id, encryptedCek, cekNonce, hostnameHash))

struct RotatedTeamMember {
  std::string userId, inviteBlob, inviteBlobNonce;
};
BOOST_DESCRIBE_STRUCT(RotatedTeamMember, (), (userId, inviteBlob, inviteBlobNonce))

/// Everything that a page uploads when a team gets a new key.
struct RotateTeamTekResult {
  std::vector<RotatedTeamEntry> entries;
  std::vector<RotatedTeamMember> members;
  std::string selfEncryptedTek, selfTekNonce;  ///< the account's own copy
  int32_t newTekVersion;
  std::string encryptedPayload, payloadNonce;  ///< of the team itself
  people::TeamKeyLink keyLink;
  people::ChainVerification verification;
  /// Known hosts whose payload doesn't open: they can't be found under the new key. Left out when there are
  /// none.
  std::optional<std::vector<std::string>> unreadableFingerprints;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekResult, (),
                      (entries, members, selfEncryptedTek, selfTekNonce, newTekVersion, encryptedPayload,
                       payloadNonce, keyLink, verification, unreadableFingerprints))

/// A change of a team's key. It owns all its data, so it can run on the blocking pool.
struct TeamRotation {
  people::VerifiedChain chain;
  people::TeamKey team;  ///< see TeamKey::without_keys_known_outside()
  std::string own_id;
  crypto::SigningKey signing_key;
  crypto::ExchangeKey exchange_key;
  crypto::Key32 data_key;
  std::vector<RotateTeamTekEntryInput> entries;
  std::vector<people::KeyRecipient> members;  ///< already checked against the chain
  crypto::SealedText payload;

  struct Outcome {
    people::TeamKeyVersion key;
    RotateTeamTekResult result;
  };
  /// Creates a new key, seals it for all members, and seals all entry keys again under it. Fails if an entry
  /// opens with none of the team's keys; the error names the entry, so that the page can leave it out.
  Result<Outcome> run() const;

 private:
  Result<RotatedTeamEntry> rotate(const RotateTeamTekEntryInput& entry, const crypto::Key32& new_key) const;
  Result<RotatedTeamMember> invite(const people::KeyRecipient& member, const crypto::Key32& new_key,
                                   const people::TeamKeyBinding& binding) const;
  Result<crypto::SealedText> rotate_payload(const crypto::Key32& new_key) const;
};

}  // namespace vostel::vault
