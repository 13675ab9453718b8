/*
 * Reads public keys, describes them and checks signatures against them. `from_blob` finds the row
 * of a static table by the blob's first text, reads the fields of that type and, except for DSA,
 * builds an OpenSSL key. The result is kept in a `Key` that copies share, while each copy has its
 * own comment. `verify` takes a signature blob apart before it calls `wire::verify`.
 */
#include "wire/keys/public_key.h"

#include <openssl/sha.h>

#include <algorithm>
#include <array>

#include "base/encoding.h"
#include "wire/keys/blob.h"
#include "wire/keys/evp_key.h"
#include "wire/keys/key_line.h"
#include "wire/keys/signature.h"

namespace vostel::wire {
namespace {

// `kind_of` dereferences what it finds, so each `KeyType` needs a row. RSA and DSA have 0 bits
// here because their size is taken from the key itself.
constexpr KeyKind kinds[] = {
    {KeyType::ed25519, "ssh-ed25519", "ed25519"},
    {KeyType::rsa, "ssh-rsa", "rsa", 0},
    {KeyType::ecdsa_p256, "ecdsa-sha2-nistp256", "ecdsa", 256, "nistp256", "prime256v1"},
    {KeyType::ecdsa_p384, "ecdsa-sha2-nistp384", "ecdsa", 384, "nistp384", "secp384r1"},
    {KeyType::ecdsa_p521, "ecdsa-sha2-nistp521", "ecdsa", 521, "nistp521", "secp521r1"},
    {KeyType::sk_ed25519, "sk-ssh-ed25519@openssh.com", "sk-ed25519"},
    {KeyType::sk_ecdsa_p256, "sk-ecdsa-sha2-nistp256@openssh.com", "sk-ecdsa", 256, "nistp256", "prime256v1"},
    {KeyType::dsa, "ssh-dss", "unknown", 0},
};

constexpr std::string_view rsa_signatures[] = {"rsa-sha2-512", "rsa-sha2-256", "ssh-rsa"};

/// What a security key signs: a digest of the data, together with its own flags and counter.
Bytes said_by_security_key(std::string_view application, ByteView flags_and_counter, ByteView data) {
  // Used for both digests, which works because `append` copies the first before the second is
  // computed. With the 5 bytes that `verify` passes, the result has 32 + 5 + 32 = 69 bytes.
  std::array<uint8_t, SHA256_DIGEST_LENGTH> digest;
  Bytes said;
  append(said, {SHA256(as_bytes(application).data(), application.size(), digest.data()), digest.size()});
  append(said, flags_and_counter);
  append(said, {SHA256(data.data(), data.size(), digest.data()), digest.size()});
  return said;
}

}  // namespace

const KeyKind& kind_of(KeyType type) { return *std::ranges::find(kinds, type, &KeyKind::type); }

const KeyKind* find_key_kind(std::string_view algorithm) {
  auto found = std::ranges::find(kinds, algorithm, &KeyKind::algorithm);
  return found != std::end(kinds) ? found : nullptr;
}

struct PublicKey::Key {
  const KeyKind& kind;
  Bytes blob;
  unsigned bits;
  std::string application;
  EvpKey evp;  ///< empty for DSA
};

Result<PublicKey, KeyError> PublicKey::from_blob(ByteView blob, std::string comment) {
  BlobReader reader(blob);
  std::string_view algorithm = reader.text();
  const KeyKind* kind = find_key_kind(algorithm);
  if (!kind) {
    // A name that couldn't be read means damage; one that was read but isn't in the table means an
    // unsupported type.
    if (!reader.ok()) return fail(KeyError::Kind::malformed, "The public key is damaged.");
    return fail(KeyError::Kind::unsupported, "Keys of this type are not supported.");
  }

  EvpKey evp;
  unsigned bits = kind->bits;
  if (kind->type == KeyType::rsa) {
    ByteView e = reader.mpint(), n = reader.mpint();
    evp = rsa_key(n, e);
    if (evp) bits = unsigned(EVP_PKEY_get_bits(evp.get()));
  } else if (kind->type == KeyType::dsa) {
    // No OpenSSL key is made for DSA. The fields are read only to find the size, 1024 bits for a
    // `p` of 128 bytes, and to reach the end of the blob.
    ByteView p = reader.mpint();
    for (int i = 0; i < 3; ++i) reader.mpint();  // q, g, y
    bits = unsigned(p.size() * 8);
  } else if (kind->is_ed25519()) {
    evp = ed25519_public_key(reader.string());
  } else {
    std::string_view curve = reader.text();
    ByteView point = reader.string();
    // Another curve than the type's leaves `evp` empty, which is reported as damage below.
    if (curve == kind->curve) evp = ecdsa_key(*kind, point);
  }
  std::string application(kind->on_security_key() ? reader.text() : "");
  if (!reader.at_end() || (!evp && kind->type != KeyType::dsa))
    return fail(KeyError::Kind::malformed, "The public key is damaged.");

  return PublicKey(std::make_shared<Key>(*kind, to_bytes(blob), bits, std::move(application), std::move(evp)),
                   std::move(comment));
}

Result<PublicKey, KeyError> PublicKey::from_line(std::string_view line) {
  KeyLine parts = TRY(split_key_line(line));
  PublicKey key = TRY(from_blob(parts.blob, std::move(parts.comment)));
  // A line has the type twice, as text and inside the base64, and both must agree.
  if (key.algorithm() != parts.algorithm)
    return fail(KeyError::Kind::malformed, "The key does not match the type written before it.");
  return key;
}

KeyType PublicKey::type() const { return key_->kind.type; }
std::string_view PublicKey::algorithm() const { return key_->kind.algorithm; }
std::string_view PublicKey::family() const { return key_->kind.family; }
unsigned PublicKey::bits() const { return key_->bits; }
const std::string& PublicKey::application() const { return key_->application; }
const Bytes& PublicKey::blob() const { return key_->blob; }

std::string PublicKey::line() const { return join_key_line(algorithm(), blob(), comment_); }

std::string PublicKey::fingerprint() const {
  std::array<uint8_t, SHA256_DIGEST_LENGTH> digest;
  SHA256(blob().data(), blob().size(), digest.data());
  return "SHA256:" + to_base64(digest, Base64::standard_unpadded);
}

// The spans point at static tables, so they stay valid after the key is gone.
std::span<const std::string_view> PublicKey::signature_algorithms() const {
  if (type() == KeyType::rsa) return rsa_signatures;
  if (type() == KeyType::dsa) return {};
  return {&key_->kind.algorithm, 1};
}

bool PublicKey::verify(std::string_view algorithm, ByteView data, ByteView signature) const {
  // Also turns away DSA keys, whose list is empty, so `evp` is set further down.
  if (std::ranges::find(signature_algorithms(), algorithm) == signature_algorithms().end()) return false;

  BlobReader reader(signature);
  std::string_view named = reader.text();
  ByteView numbers = reader.string();
  Bytes said;
  // `said` owns the bytes that `data` then refers to, so it must outlive this statement. The 5
  // bytes, one of flags and four of counter, follow the signature in the blob.
  if (on_security_key()) data = said = said_by_security_key(application(), reader.bytes(5), data);
  // The name inside the blob must be the one asked for: a signature marked "ssh-rsa" fails when
  // the caller wants "rsa-sha2-512".
  return reader.at_end() && named == algorithm && wire::verify(key_->evp.get(), algorithm, data, numbers);
}

}  // namespace vostel::wire
