/*
 * Reads and writes OpenSSH's private key container. read() splits the bytes into views and
 * decrypts nothing; open() then decrypts the sealed part if necessary, parses it as the private
 * section and joins the secret to the public key stored outside. to_openssh() goes the opposite
 * way: it builds the section, pads it, encrypts it if there is a passphrase and wraps the result
 * in armor. The order of fields in read_private_section() and write_secret() must stay the same.
 */
#include "wire/keys/openssh_format.h"

#include <openssl/core_names.h>

#include <algorithm>
#include <array>

#include "base/random.h"
#include "wire/keys/armor.h"
#include "wire/keys/bcrypt_pbkdf.h"
#include "wire/keys/blob.h"
#include "wire/keys/cipher.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::wire {
namespace {

using Kind = KeyError::Kind;

// The length is given because the zero at the end belongs to the magic; without it the view would
// stop before the zero.
constexpr std::string_view magic("openssh-key-v1\0", 15);

/// OpenSSH writes 16 to 24 rounds by default, and some users choose a few hundred. This many take about half
/// a minute.
constexpr uint32_t most_rounds = 8192;
constexpr uint32_t written_rounds = 24;

struct Cipher {
  std::string_view name;
  const EVP_CIPHER* (*evp)();
  // Size of the authentication tag after the sealed part; 0 for modes that have none.
  size_t tag = 0;
};
constexpr Cipher openssh_ciphers[] = {
    {"aes256-ctr", EVP_aes_256_ctr},
    {"aes256-cbc", EVP_aes_256_cbc},
    {"aes192-ctr", EVP_aes_192_ctr},
    {"aes192-cbc", EVP_aes_192_cbc},
    {"aes128-ctr", EVP_aes_128_ctr},
    {"aes128-cbc", EVP_aes_128_cbc},
    {"3des-cbc", EVP_des_ede3_cbc},
    {"aes256-gcm@openssh.com", EVP_aes_256_gcm, 16},
    {"aes128-gcm@openssh.com", EVP_aes_128_gcm, 16},
};

Result<SecretBytes, KeyError> unseal(const OpenSshContainer& file, std::string_view passphrase) {
  auto cipher = std::ranges::find(openssh_ciphers, file.cipher, &Cipher::name);
  if (cipher == std::end(openssh_ciphers) || file.kdf != "bcrypt")
    return fail(Kind::unsupported, "The key is encrypted in a way that is not supported.");
  // The file itself chooses its rounds, so the limit must be tested before the derivation starts.
  if (file.rounds > most_rounds) return fail(Kind::too_costly, "Decrypting this key would take too long.");
  // Whatever follows the sealed part counts as the tag, so bytes after a CTR or CBC section are
  // damage too.
  if (file.tag.size() != cipher->tag) return damaged();

  size_t key_size = size_t(EVP_CIPHER_get_key_length(cipher->evp())),
         iv_size = size_t(EVP_CIPHER_get_iv_length(cipher->evp()));
  // One derivation gives the key and, right after it, the initialization vector: 32 + 16 = 48
  // bytes for aes256-ctr.
  SecretBytes derived = bcrypt_pbkdf(passphrase, file.salt, file.rounds, key_size + iv_size);
  ByteView key = derived;
  auto plain = decrypt(cipher->evp(), key.first(key_size), key.subspan(key_size), file.sealed, file.tag);
  // CTR has no means to notice a wrong passphrase here; it shows later, when the check numbers in
  // the section differ.
  if (!plain) return wrong_passphrase();
  return std::move(*plain);
}

/// A file's private section. The secret points into the decrypted text.
struct PrivateSection {
  PublicKey public_key;
  PrivateKeyParts::Secret secret;
  SecurityKeyHandle handle;
};

Result<PrivateSection, KeyError> read_private_section(const OpenSshContainer& file, ByteView plain) {
  BlobReader reader(plain);
  uint32_t check = reader.u32();
  // The section starts with the same number twice. After decryption with a wrong key the two
  // differ, except by rare chance; in an unencrypted file a difference can only be damage.
  if (check != reader.u32() || !reader.ok()) return file.encrypted() ? wrong_passphrase() : damaged();
  const KeyKind* kind = find_key_kind(reader.text());
  if (!kind) return fail(Kind::unsupported, "Keys of this type are not supported.");

  // This section repeats most of the public key. The copy is ignored: what matters is that the secret belongs
  // to the public key outside, which join() checks.
  PrivateKeyParts::Secret secret;
  SecurityKeyHandle handle;
  if (kind->type == KeyType::rsa) {
    // The numbers are n, e, d, the coefficient, p and q. Those that aren't needed must still be
    // read to reach the next.
    reader.mpint(), reader.mpint();
    secret.d = reader.mpint();
    reader.mpint();
    secret.p = reader.mpint();
    secret.q = reader.mpint();
  } else if (kind->type == KeyType::dsa) {
    // The numbers are skipped to reach the comment, and the secret stays empty.
    for (int i = 0; i < 5; ++i) reader.mpint();
  } else {
    // ECDSA keys, also those on security keys, name their curve before the point.
    if (!kind->is_ed25519()) reader.string();
    reader.string();
    if (kind->on_security_key()) {
      handle.application = reader.text();
      handle.flags = reader.u8();
      handle.key_handle = to_bytes(reader.string());
      // A reserved field, which to_openssh() writes empty.
      reader.string();
    } else if (kind->is_ed25519()) {
      secret.d = reader.string();
      // The field holds the seed of 32 bytes followed by the public point, 64 bytes together. The
      // minimum keeps a shorter, damaged field from being cut beyond its end.
      secret.d = secret.d.first(std::min<size_t>(secret.d.size(), 32));
    } else {
      secret.d = reader.mpint();
    }
  }
  std::string comment(reader.text());
  ByteView padding = reader.rest();
  // The padding must count 1, 2, 3 and so on, as to_openssh() writes it; this also reveals some
  // damage that the check numbers miss.
  for (size_t i = 0; i < padding.size(); ++i)
    if (padding[i] != uint8_t(i + 1)) return damaged();
  if (!reader.ok()) return damaged();

  // The blob outside has no comment, so the public key takes the one from this section.
  PublicKey public_key = TRY(PublicKey::from_blob(file.public_key, std::move(comment)));
  // For a key that isn't on a security key the handle's application is empty, so the public key's
  // must be empty too.
  if (public_key.type() != kind->type || public_key.application() != handle.application)
    return fail(Kind::malformed, "The private key does not belong to its public key.");
  return PrivateSection{std::move(public_key), secret, std::move(handle)};
}

void write_secret(BlobWriter& writer, const PublicKey& key, EVP_PKEY* secret) {
  const KeyKind& kind = kind_of(key.type());
  BlobReader numbers(key.blob());
  numbers.string();  // the type
  if (kind.type == KeyType::rsa) {
    // The public blob has e before n, the private section n before e.
    ByteView e = numbers.mpint(), n = numbers.mpint();
    writer.mpint(n).mpint(e);
    // The coefficient goes before the two factors, where read_private_section() skips it.
    for (auto name : {OSSL_PKEY_PARAM_RSA_D, OSSL_PKEY_PARAM_RSA_COEFFICIENT1, OSSL_PKEY_PARAM_RSA_FACTOR1,
                      OSSL_PKEY_PARAM_RSA_FACTOR2})
      writer.mpint(number_in(secret, name));
  } else if (kind.type == KeyType::ed25519) {
    SecretBytes seed{Bytes(32)};
    size_t size = seed.size();
    EVP_PKEY_get_raw_private_key(secret, seed.data(), &size);
    ByteView point = numbers.string();
    // The second string has one length for seed and point together, 32 + 32 = 64, hence the
    // separate u32().
    writer.string(point).u32(uint32_t(seed.size() + point.size())).bytes(seed).bytes(point);
  } else {
    ByteView curve = numbers.string(), point = numbers.string();
    writer.string(curve).string(point).mpint(number_in(secret, OSSL_PKEY_PARAM_PRIV_KEY));
  }
}

}  // namespace

Result<OpenSshContainer, KeyError> OpenSshContainer::read(ByteView bytes) {
  BlobReader reader(bytes);
  OpenSshContainer file;
  bool known = as_text(reader.bytes(magic.size())) == magic;
  file.cipher = reader.text();
  file.kdf = reader.text();
  // The derivation's options are a blob of their own inside a string, with their own reader and
  // their own test below.
  BlobReader options(reader.string());
  if (file.kdf == "bcrypt") {
    file.salt = options.string();
    file.rounds = options.u32();
  }
  uint32_t keys = reader.u32();
  file.public_key = reader.string();
  file.sealed = reader.string();
  file.tag = reader.rest();
  // Rounds are read for bcrypt alone, so the last condition rejects bcrypt with zero rounds.
  if (!known || !reader.ok() || !options.ok() || (file.kdf == "bcrypt") != (file.rounds > 0))
    return damaged();
  // With two keys, the second public key would have been read as `sealed`. The views are therefore
  // useless unless the count is 1.
  if (keys != 1) return fail(Kind::unsupported, "Files with more than one key are not supported.");
  return file;
}

Result<PrivateKey, KeyError> OpenSshContainer::open(std::optional<std::string_view> passphrase) const {
  // Owns the decrypted section. `plain` and the secret parsed from it are views into it, so it
  // must live until join() returns.
  SecretBytes unsealed;
  ByteView plain = sealed;
  if (encrypted()) {
    if (!passphrase) return needs_passphrase();
    plain = unsealed = TRY(unseal(*this, *passphrase));
  }
  auto [half, secret, handle] = TRY(read_private_section(*this, plain));
  // The file has no secret number for such a key, only the handle by which the security key finds
  // it.
  if (half.on_security_key()) return PrivateKeyParts::join(std::move(half), std::move(handle));
  return PrivateKeyParts::join(std::move(half), secret);
}

Result<PublicKey, KeyError> OpenSshContainer::public_half() const {
  // The comment is in the encrypted section, so this key has none. Without encryption `sealed` is
  // plain text and can be parsed directly.
  if (encrypted()) return PublicKey::from_blob(public_key);
  return TRY(read_private_section(*this, sealed)).public_key;
}

SecureString PrivateKey::to_openssh(std::string_view passphrase) const {
  const KeyKind& kind = kind_of(public_key_.type());
  const std::string& comment = public_key_.comment();
  bool encrypt = !passphrase.empty();

  size_t handle_size = security_key_ ? security_key_->key_handle.size() : 0;
  Bytes section;  // reserves room for everything: a growing buffer would leave copies of the secret
  // RSA needs the most room relative to its blob. With 4096 bits the blob has about 535 bytes and
  // the section about 1850 without the comment, well below 8 * 535 + 1024 = 5304.
  section.reserve(8 * public_key_.blob().size() + comment.size() + handle_size + 1024);
  BlobWriter writer(section);
  // Written twice, for the comparison in read_private_section().
  auto check = random_array<4>();
  writer.bytes(check).bytes(check).string(kind.algorithm);
  if (security_key_) {
    BlobReader numbers(public_key_.blob());
    numbers.string();
    // After the type, the public blob continues with the same fields in the same order as this
    // section, so they are copied in one piece.
    ByteView point_and_application = numbers.rest();
    writer.bytes(point_and_application).u8(security_key_->flags).string(security_key_->key_handle).string("");
  } else {
    write_secret(writer, public_key_, secret_.get());
  }
  writer.string(comment);
  size_t block = encrypt ? 16 : 8;
  // A section of 157 bytes gets 1, 2, 3 to reach 160 when encrypted. One that already fits gets no
  // padding.
  for (uint8_t i = 1; section.size() % block != 0; ++i) section.push_back(i);
  SecretBytes sealed(std::move(section));

  Bytes options;
  if (encrypt) {
    // A new salt gives each file its own key and counter. Using the same pair for two texts in
    // counter mode would reveal their difference.
    auto salt = random_array<16>();
    BlobWriter(options).string(salt).u32(written_rounds);
    SecretBytes derived = bcrypt_pbkdf(passphrase, salt, written_rounds, 32 + 16);
    ByteView key = derived;
    // In counter mode encrypting and decrypting are the same.
    sealed = *decrypt(EVP_aes_256_ctr(), key.first(32), key.subspan(32), sealed);
  }

  Bytes file;
  file.reserve(magic.size() + options.size() + public_key_.blob().size() + sealed.size() + 128);
  BlobWriter(file)
      .bytes(as_bytes(magic))
      .string(encrypt ? "aes256-ctr" : "none")
      .string(encrypt ? "bcrypt" : "none")
      .string(options)
      .u32(1)
      .string(public_key_.blob())
      .string(sealed);
  // The unencrypted form contains the secret, so the file's bytes are held in a buffer that is
  // wiped.
  return write_armor(OpenSshContainer::label, SecretBytes(std::move(file)));
}

}  // namespace vostel::wire
