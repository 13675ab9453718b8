/*
 * Creates and opens the recovery key of a vault, and signs the proofs that go with it. A random
 * key, written as words, encrypts the data key; opening reverses this. The proof key pair is
 * derived from the data key whenever it is needed, so it has no storage here. Signed messages are
 * lines of text, which is why the parts put into them are checked first.
 */
#include "crypto/recovery.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "crypto/recovery_words.h"

namespace vostel::crypto {
namespace {

// 256 bits at 6 bits a character need 43 characters without padding.
constexpr size_t challenge_length = 43;  // 32 bytes in base64url

// Line breaks separate the parts of a signed message, so an id with one could pass for two parts.
Result<void> check_user_id(std::string_view user_id) {
  if (user_id.empty() || user_id.contains('\n')) return fail("Invalid account id");
  return {};
}

}  // namespace

RecoveryKey make_recovery_key(const Key32& data_key) {
  // This key is independent of the data key, so each call gives new words for the same vault.
  auto key = Key32::random();
  return {to_words(key), seal(data_key, key, label::recovery_wrap)};
}

Result<Key32, CryptoError> open_recovery_key(std::string_view words, const Sealed& wrapped) {
  auto key = TRY(from_words(words));
  auto data_key = TRY(open(wrapped, key, label::recovery_wrap));
  if (data_key.size() != Key32::length) return refuse(Kind::recovery_key, "Decrypted DEK has invalid length");
  return Key32::from(data_key);
}

SigningKey recovery_proof_key(const Key32& data_key, std::string_view user_id) {
  // The zero byte is part of the derivation text and separates label from id. Without it, the pair
  // would be a different one.
  return SigningKey(derive_key(data_key, fmt::format("{}{}{}", label::recovery_proof, '\0', user_id)));
}

Result<Signature> sign_recovery_proof(const Key32& data_key, std::string_view user_id,
                                      std::string_view purpose, std::string_view challenge) {
  TRY(check_user_id(user_id));
  if (purpose != "complete-recovery" && purpose != "replace-recovery-key")
    return fail(fmt::format("Unknown recovery proof purpose: {}", purpose));
  if (challenge.size() != challenge_length || !is_url_safe(challenge))
    return fail("Invalid recovery proof challenge");
  auto message = fmt::format("{}\n{}\n{}\n{}", label::recovery_proof, user_id, purpose, challenge);
  return recovery_proof_key(data_key, user_id).sign(as_bytes(message));
}

Result<Signature> sign_recovery_proof_key(const SigningKey& account_key, std::string_view user_id,
                                          const PublicKey& proof_key) {
  TRY(check_user_id(user_id));
  auto message = fmt::format("{}\n{}\n{}", label::recovery_proof_key, user_id, to_base64(proof_key));
  return account_key.sign(as_bytes(message));
}

}  // namespace vostel::crypto
