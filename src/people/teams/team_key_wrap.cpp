/*
 * Seals team keys in two ways: under an account's data key for storage, and under a key agreed
 * between two people for an invite. Each seal is bound to a text that bound_to() makes from a
 * label, the team, the version and the link. Opening has to rebuild the same text or it fails, so
 * a change to its format would leave existing wraps and invites unopenable.
 */
#include "people/teams/team_key_wrap.h"

#include "base/encoding.h"
#include "base/log.h"
#include "crypto/entry_binding.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::crypto::teams"};

using crypto::CryptoError, crypto::Key32, crypto::Kind, crypto::refuse;

// For team t1, version 3 and link ab the text is the label followed by
// |team_id:t1|tek_version:3|link:ab. Missing parts are refused, since a seal without them would
// not be tied to one key of one team.
Result<std::string, CryptoError> bound_to(std::string_view label, const TeamKeyBinding& binding) {
  if (binding.team_id.empty()) return refuse(Kind::invalid_key, "A team key needs its team id");
  if (binding.version < 1 || binding.link_hash.empty())
    return refuse(Kind::invalid_key, "A team key needs its version and chain link");
  return fmt::format("{}|team_id:{}|tek_version:{}|link:{}", label, binding.team_id, binding.version,
                     binding.link_hash);
}

// The ids are joined with separators, so an id that contained one could make two different
// contexts give the same text.
Result<std::string, CryptoError> bound_to(const InviteContext& context) {
  for (auto* id : {&context.binding.team_id, &context.inviter_id, &context.invitee_id})
    if (!crypto::is_plain_id(*id))
      return refuse(Kind::encryption_failed, "An invite names its team and members by plain ids");
  return fmt::format("{}|inviter_id:{}|invitee_id:{}",
                     TRY(bound_to(crypto::label::team_invite_wrap, context.binding)), context.inviter_id,
                     context.invitee_id);
}

// Both sides get the same key, each from their own private key and the other's public key.
Result<Key32, CryptoError> key_between(const crypto::ExchangeKey& own, const crypto::PublicKey& peer) {
  return crypto::derive_key(TRY(own.agree(peer)), crypto::label::team_invite);
}

}  // namespace

Result<crypto::Sealed, CryptoError> wrap_tek(const Key32& team_key, const Key32& data_key,
                                             const TeamKeyBinding& binding, bool first_use) {
  log.debug("[Teams] Encrypting TEK with DEK");
  // The first-use mark isn't stored beside the wrap but lies in the label, so nobody without the
  // data key can change it unnoticed.
  auto label = first_use ? crypto::label::team_key_first_use_wrap : crypto::label::team_key_wrap;
  return crypto::seal(team_key, data_key, TRY(bound_to(label, binding)));
}

Result<UnwrappedTek, CryptoError> unwrap_tek(const crypto::Sealed& wrapped, const Key32& data_key,
                                             const TeamKeyBinding& binding) {
  // A failure here isn't final, as the wrap may carry the other label. Whichever label opens it
  // sets first_use, and if neither does, the second error is returned.
  if (auto key = crypto::open_key(wrapped, data_key, TRY(bound_to(crypto::label::team_key_wrap, binding))))
    return UnwrappedTek{std::move(*key), false};
  auto first_use = TRY(bound_to(crypto::label::team_key_first_use_wrap, binding));
  return UnwrappedTek{TRY(crypto::open_key(wrapped, data_key, first_use)), true};
}

Result<crypto::Sealed, CryptoError> create_invite_blob(const Key32& team_key,
                                                       const crypto::ExchangeKey& inviter,
                                                       std::string_view invitee,
                                                       const InviteContext& context) {
  auto binding = TRY(bound_to(context));
  log.info("[Teams] Creating invite blob");
  // The key must decode to exactly 32 bytes; this is settled before the key agreement.
  auto invitee_key = from_base64(invitee).and_then(exactly<32>);
  if (!invitee_key) return refuse(Kind::encryption_failed, "Invalid invitee public key");
  auto blob = crypto::seal(team_key, TRY(key_between(inviter, *invitee_key)), binding);
  log.debug("[Teams] Invite blob created successfully");
  return blob;
}

// Mirrors create_invite_blob() with the key roles swapped, but the context isn't swapped:
// inviter_id still names the sender, or the bound text would differ and the blob would not open.
Result<Key32, CryptoError> open_invite_blob(const crypto::SealedText& blob,
                                            const crypto::ExchangeKey& invitee, std::string_view inviter,
                                            const InviteContext& context) {
  auto binding = TRY(bound_to(context));
  log.info("[Teams] Decrypting invite blob");
  auto inviter_key = from_base64(inviter).and_then(exactly<32>);
  if (!inviter_key) return refuse(Kind::decryption_failed, "Invalid inviter public key");
  auto key = TRY(key_between(invitee, *inviter_key));
  auto sealed = crypto::from_text(blob);
  if (!sealed) return refuse(Kind::decryption_failed, "Invalid invite blob");
  auto team_key = TRY(crypto::open_key(*sealed, key, binding));
  log.debug("[Teams] Invite blob decrypted successfully");
  return team_key;
}

}  // namespace vostel::people
