#pragma once

#include "crypto/key_pairs.h"
#include "crypto/seal.h"

/// How members get a team's key: the member who invites them or changes the key seals it for each of them.
/// Each then stores it under the data key of their own account.
namespace vostel::people {

/// What a sealed team key is bound to: it opens only as this version of this team's key, introduced by this
/// link.
struct TeamKeyBinding {
  std::string team_id, link_hash;
  int32_t version;
};

/// An account's own team key, as the server stores it.
struct OwnKeyWrap {
  std::string encryptedTek, tekNonce;
  int32_t tekVersion;
};
BOOST_DESCRIBE_STRUCT(OwnKeyWrap, (), (encryptedTek, tekNonce, tekVersion))

struct UnwrappedTek {
  crypto::Key32 key;
  bool first_use;  ///< the account accepted the chain on first use, see own_key.h
};

Result<crypto::Sealed, crypto::CryptoError> wrap_tek(const crypto::Key32& team_key,
                                                     const crypto::Key32& data_key,
                                                     const TeamKeyBinding& binding, bool first_use);
Result<UnwrappedTek, crypto::CryptoError> unwrap_tek(const crypto::Sealed& wrapped,
                                                     const crypto::Key32& data_key,
                                                     const TeamKeyBinding& binding);

/// The sender and the recipient of a team key.
struct InviteContext {
  TeamKeyBinding binding;
  std::string inviter_id, invitee_id;
};

/// Seals a team key for another person. `invitee` is that person's public key in base64. Callers must first
/// confirm that it is theirs.
Result<crypto::Sealed, crypto::CryptoError> create_invite_blob(const crypto::Key32& team_key,
                                                               const crypto::ExchangeKey& inviter,
                                                               std::string_view invitee,
                                                               const InviteContext& context);
Result<crypto::Key32, crypto::CryptoError> open_invite_blob(const crypto::SealedText& blob,
                                                            const crypto::ExchangeKey& invitee,
                                                            std::string_view inviter,
                                                            const InviteContext& context);

}  // namespace vostel::people
