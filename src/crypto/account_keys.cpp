/*
 * Creates, seals and opens an account's two key pairs, and signs and checks what they vouch for.
 * Private keys leave here only sealed under the data key, each bound to the label of its purpose,
 * and the open functions must pass the same label. Signing and checking an entry build their bytes
 * in the same way from EntryToSign. A key list is signed as JSON text, and parse_signed_key_list()
 * accepts it only if it can reproduce that text exactly.
 */
#include "crypto/account_keys.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/log.h"
#include "crypto/fields.h"
#include "crypto/labels.h"
#include "record/record.h"

namespace vostel::crypto {
namespace {

constexpr Log signing_log{"vostel_lib::crypto::signing"};
constexpr Log teams_log{"vostel_lib::crypto::teams"};

// The pair grows from 32 random bytes, and those bytes are what is sealed. `bound_to` keeps a
// sealed signing key from being opened as an exchange key.
template <class KeyPair>
GeneratedKeyPair generate(const Key32& data_key, std::string_view bound_to) {
  KeyPair pair(Key32::random());
  auto [ciphertext, nonce] = to_text(seal(pair.secret(), data_key, bound_to));
  return {to_base64(pair.public_key()), std::move(ciphertext), std::move(nonce)};
}

// Has no return after the switch, so a new fault needs a case here.
std::string explain(SealedTextFault fault) {
  switch (fault) {
    case SealedTextFault::ciphertext_encoding:
      return fmt::format("Invalid Base64: {}", base64_fault);
    case SealedTextFault::nonce_encoding:
      return fmt::format("Invalid nonce Base64: {}", base64_fault);
    case SealedTextFault::nonce_length:
      return "Invalid nonce length";
  }
}

// `bound_to` must be the label used in generate(). Decryption can succeed on a secret of another
// size, so the length is checked before a key is made from it.
Result<Key32, CryptoError> open_secret(const SealedText& stored, const Key32& data_key,
                                       std::string_view bound_to, std::string_view wrong_length) {
  auto sealed = from_text(stored);
  if (!sealed) return refuse(Kind::decryption_failed, explain(sealed.error()));
  auto secret = TRY(open(*sealed, data_key, bound_to));
  if (secret.size() != Key32::length) return refuse(Kind::decryption_failed, std::string(wrong_length));
  return Key32::from(secret);
}

/// The signed content of a key list. The order of the members is part of the signature.
struct SklDataIn {
  uint8_t v;
  std::string userId, signingPublicKey, x25519PublicKey;
  uint32_t flags;
  uint64_t createdAt;
};
// record::to_text() must keep writing these members in this order: a changed name or position
// gives other bytes, and parse_signed_key_list() would then refuse the lists already published.
BOOST_DESCRIBE_STRUCT(SklDataIn, (), (v, userId, signingPublicKey, x25519PublicKey, flags, createdAt))

Bytes signed_bytes(std::string_view key_list) {
  // The label in front separates this use of the signing key from others: a signature made for
  // other content doesn't pass as one for a key list.
  return to_bytes(std::string(label::key_list).append(key_list));
}

}  // namespace

GeneratedKeyPair generate_signing_key(const Key32& data_key) {
  signing_log.info("[Signing] Generating Ed25519 keypair");
  auto pair = generate<SigningKey>(data_key, label::signing_key);
  signing_log.debug("[Signing] Ed25519 keypair generated successfully");
  return pair;
}

GeneratedKeyPair generate_exchange_key(const Key32& data_key) {
  teams_log.info("[Teams] Generating X25519 keypair");
  auto pair = generate<ExchangeKey>(data_key, label::exchange_key);
  teams_log.debug("[Teams] X25519 keypair generated successfully");
  return pair;
}

Result<SigningKey, CryptoError> open_signing_key(const SealedText& stored, const Key32& data_key) {
  return SigningKey(TRY(open_secret(stored, data_key, label::signing_key, "Invalid signing key length")));
}

Result<ExchangeKey, CryptoError> open_exchange_key(const SealedText& stored, const Key32& data_key) {
  teams_log.debug("[Teams] Decrypting X25519 private key");
  return ExchangeKey(TRY(open_secret(stored, data_key, label::exchange_key, "Invalid private key length")));
}

Signature sign_entry(const SigningKey& writer, const EntryToSign& entry) {
  signing_log.debug("[Signing] Signing entry: {}", entry.entryId);
  // The members of EntryToSign determine the signed bytes, so adding or moving one would
  // invalidate existing signatures.
  auto signature = writer.sign(SignedFields().add_members_of(entry).bytes());
  signing_log.debug("[Signing] Entry signed successfully: {}", entry.entryId);
  return signature;
}

bool is_signed_by(std::string_view writer, const EntryToSign& entry, std::string_view signature) {
  // `signature` and `writer` are both plain text, so the compiler wouldn't notice if they were
  // swapped.
  return verify_text(signature, SignedFields().add_members_of(entry).bytes(), writer);
}

Result<SignedKeyList> sign_key_list(const SigningKey& signing, const ExchangeKey& exchange,
                                    std::string_view user_id, int64_t created_at) {
  if (user_id.empty()) return fail("signed key list: no account");
  // Also protects the cast below, which would turn -1 into 18446744073709551615.
  if (created_at <= 0) return fail("signed key list: no time");
  auto data = record::to_text(SklDataIn{.v = 1,
                                        .userId = std::string(user_id),
                                        .signingPublicKey = to_base64(signing.public_key()),
                                        .x25519PublicKey = to_base64(exchange.public_key()),
                                        .flags = 0,
                                        .createdAt = static_cast<uint64_t>(created_at)});
  // Signs the very text that is returned. Writing the JSON a second time for the result would risk
  // a difference.
  auto signature = signing.sign(signed_bytes(data));
  return SignedKeyList{std::move(data), to_base64(signature)};
}

Result<CheckedKeyList> parse_signed_key_list(const SignedKeyList& list, std::string_view user_id) {
  auto invalid = fail("The person's signed key list is not valid.");
  auto value = record::parse(list.data);
  auto said = value ? record::from_json<SklDataIn>(*value) : std::unexpected(value.error());
  // The account is compared too, so a valid list of another account is refused. Every failure
  // gives the same message.
  if (!said || said->v != 1 || said->flags != 0 || said->userId != user_id) return invalid;
  auto signing = from_base64(said->signingPublicKey).and_then(exactly<32>);
  auto exchange = from_base64(said->x25519PublicKey).and_then(exactly<32>);
  auto signature = from_base64(list.signature);
  // Writing it again must produce the same text, because the log and other devices compare these bytes.
  if (!signing || !exchange || !signature || record::to_text(*said) != list.data) return invalid;
  // The key comes from the list itself. This shows that its holder signed the list, not who the
  // holder is.
  if (!verify(*signature, signed_bytes(list.data), *signing)) return invalid;
  return CheckedKeyList{*signing, *exchange, said->createdAt};
}

}  // namespace vostel::crypto
