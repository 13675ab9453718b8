/*
 * Reads PuTTY's key files of versions 2 and 3. PpkFile::read() goes through the lines in their
 * fixed order and decodes them without decrypting. open() derives the keys, with SHA-1 for version
 * 2 and Argon2 for an encrypted version 3, decrypts the private part and compares the MAC. The
 * private numbers are parsed only after the MAC matches.
 */
#include "wire/keys/ppk_format.h"

#include <argon2.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "base/encoding.h"
#include "wire/keys/blob.h"
#include "wire/keys/cipher.h"
#include "wire/keys/key_line.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::wire {
namespace {

using Kind = KeyError::Kind;

// A file says itself what opening it costs. More than this would exhaust the computer.
constexpr uint64_t most_memory = 1024 * 1024;  ///< in KiB
constexpr uint64_t most_passes = 64;
constexpr uint64_t most_lanes = 255;

std::string_view without_end_blanks(std::string_view text) {
  // For a text of blanks alone the search gives `npos`, and adding 1 wraps it to 0, so the result
  // is empty.
  return text.substr(0, text.find_last_not_of(" \t") + 1);
}

/// Reads a file line by line, in its fixed order. A line other than the expected one returns an empty value
/// and is remembered.
class Lines {
 public:
  explicit Lines(std::string_view text) : rest_(text) {}

  /// Mail programs and the like may add blanks at line ends. Only the comment may end with blanks of its own.
  std::string_view value(std::string_view name) { return without_end_blanks(text(name)); }

  std::string_view text(std::string_view name) {
    std::string_view line = next();
    // Once a line is wrong `ok_` stays false and later values come back empty. The reader can thus
    // ask for all lines and test ok() once at the end.
    ok_ = ok_ && line.starts_with(name) && line.substr(name.size()).starts_with(":");
    // Skips the name, the colon and one blank: "Encryption: none" gives "none". The minimum allows
    // for an empty value whose blank is missing.
    return ok_ ? line.substr(std::min(name.size() + 2, line.size())) : "";
  }

  uint64_t number(std::string_view name) {
    std::string_view text = value(name);
    uint64_t number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The number must fill the value. For "12x" the function still returns 12, so the result
    // counts only while ok() holds.
    ok_ = ok_ && error == std::errc() && end == text.data() + text.size();
    return number;
  }

  Bytes hex(std::string_view name) {
    auto bytes = from_hex(value(name));
    ok_ = ok_ && bytes;
    return bytes ? std::move(*bytes) : Bytes();
  }

  /// Base64 on as many lines as the header says.
  Bytes base64(std::string_view name) {
    uint64_t lines = number(name);
    std::string text;
    // The joined text can't be longer than the rest of the file, so it doesn't grow and leave
    // copies of a private key behind. The line count isn't used for this, as the file may state
    // any number.
    text.reserve(rest_.size());
    // Stops at the end of the text however large the count is; lines still missing then fail the
    // test below.
    for (; ok_ && lines > 0 && !rest_.empty(); --lines) text += without_end_blanks(next());
    SecureString secret(std::move(text));
    auto bytes = from_base64(secret);
    ok_ = ok_ && lines == 0 && bytes;
    return bytes ? std::move(*bytes) : Bytes();
  }

  bool ok() const { return ok_; }

 private:
  std::string_view next() {
    std::string_view line = rest_.substr(0, rest_.find('\n'));
    // The last line may lack a line end, and at the end of the text this returns empty lines.
    rest_.remove_prefix(std::min(line.size() + 1, rest_.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
  }

  std::string_view rest_;
  bool ok_ = true;
};

/// The keys derived from the passphrase, for the cipher and for the MAC.
struct Keys {
  // One buffer of 32 + 16 + 32 = 80 bytes, in this order.
  static constexpr size_t cipher_size = 32, iv_size = 16, mac_size = 32;
  SecretBytes bytes{Bytes(cipher_size + iv_size + mac_size)};
  // 20 for version 2 and 32 for an encrypted version 3. It stays 0 for an unencrypted version 3,
  // whose MAC key is empty.
  size_t mac_length = 0;

  ByteView cipher() const { return bytes.view().first(cipher_size); }
  ByteView iv() const { return bytes.view().subspan(cipher_size, iv_size); }
  ByteView mac() const { return bytes.view().subspan(cipher_size + iv_size, mac_length); }
};

void sha1(std::initializer_list<ByteView> parts, uint8_t* out) {
  size_t size = 0;
  for (ByteView part : parts) size += part.size();
  Bytes joined;
  // Reserved in full, because growing would leave parts of the passphrase in freed memory.
  joined.reserve(size);
  for (ByteView part : parts) append(joined, part);
  SecretBytes secret(std::move(joined));
  SHA1(secret.data(), secret.size(), out);
}

Keys derive_v2(bool encrypted, std::string_view passphrase) {
  Keys keys;
  uint8_t* out = keys.bytes.data();
  if (encrypted) {
    std::array<uint8_t, 2 * SHA_DIGEST_LENGTH> digests;
    // Two digests, with the counters 0 and 1 before the passphrase, give 40 bytes; the cipher key
    // is the first 32.
    for (uint8_t i : {0, 1}) sha1({Bytes{0, 0, 0, i}, as_bytes(passphrase)}, &digests[i * SHA_DIGEST_LENGTH]);
    std::copy_n(digests.begin(), Keys::cipher_size, out);
    // A plain array isn't wiped when dropped, unlike SecretBytes.
    explicit_bzero(digests.data(), digests.size());
  }
  // The MAC key is needed without encryption too; open() then passes an empty passphrase. iv() is
  // left as Keys initialised it.
  sha1({as_bytes("putty-private-key-file-mac-key"), as_bytes(passphrase)},
       out + Keys::cipher_size + Keys::iv_size);
  keys.mac_length = SHA_DIGEST_LENGTH;
  return keys;
}

Result<Keys, KeyError> derive_v3(const PpkFile::Derivation& how, std::string_view passphrase) {
  constexpr std::pair<std::string_view, argon2_type> flavours[] = {
      {"Argon2id", Argon2_id}, {"Argon2i", Argon2_i}, {"Argon2d", Argon2_d}};
  auto flavour = std::ranges::find(flavours, how.flavour, &std::pair<std::string_view, argon2_type>::first);
  if (flavour == std::end(flavours))
    return fail(Kind::unsupported, "The key is encrypted in a way that is not supported.");
  // Compared as 64-bit numbers, before the casts below. Otherwise 2^32 + 1 passes would become 1
  // and slip under the limit.
  if (how.memory > most_memory || how.passes > most_passes || how.lanes > most_lanes)
    return fail(Kind::too_costly, "Decrypting this key would take too much memory or time.");

  Keys keys;
  keys.mac_length = Keys::mac_size;
  // All 80 bytes come from a single call. Argon2's output depends on the length asked for, so it
  // can't be shortened or split into several calls. The lanes affect the result as well; the
  // threads only affect the speed and are kept to 4.
  argon2_context context{
      .out = keys.bytes.data(),
      .outlen = uint32_t(keys.bytes.size()),
      .pwd = reinterpret_cast<uint8_t*>(const_cast<char*>(passphrase.data())),
      .pwdlen = uint32_t(passphrase.size()),
      .salt = const_cast<uint8_t*>(how.salt.data()),
      .saltlen = uint32_t(how.salt.size()),
      .t_cost = uint32_t(how.passes),
      .m_cost = uint32_t(how.memory),
      .lanes = uint32_t(how.lanes),
      .threads = uint32_t(std::min<uint64_t>(how.lanes, 4)),
      .version = ARGON2_VERSION_13,
  };
  int result = argon2_ctx(&context, flavour->second);
  if (result == ARGON2_MEMORY_ALLOCATION_ERROR)
    return fail(Kind::too_costly, "There is not enough memory to decrypt this key.");
  // Argon2 also refuses parameters outside its range, such as zero passes. These come from the
  // file, so it counts as damaged.
  if (result != ARGON2_OK) return damaged();
  return keys;
}

/// The MAC covers the whole content of the file, with the private key unencrypted.
Bytes mac_of(const PpkFile& file, std::string_view comment, ByteView private_key, ByteView key) {
  Bytes covered;
  // The exact size: five strings, each with a length of 4 bytes, make the 20. The buffer holds the
  // decrypted key and so must not grow.
  covered.reserve(file.algorithm.size() + file.encryption.size() + comment.size() + file.public_key.size() +
                  private_key.size() + 20);
  BlobWriter(covered)
      .string(file.algorithm)
      .string(file.encryption)
      .string(comment)
      .string(file.public_key)
      .string(private_key);
  SecretBytes secret(std::move(covered));
  const EVP_MD* digest = file.version == 2 ? EVP_sha1() : EVP_sha256();
  // 20 bytes for SHA-1, 32 for SHA-256.
  Bytes mac(size_t(EVP_MD_get_size(digest)));
  HMAC(digest, key.data(), int(key.size()), secret.data(), secret.size(), mac.data(), nullptr);
  return mac;
}

Result<PrivateKey, KeyError> read_private_key(PublicKey public_key, BlobReader reader) {
  if (public_key.type() == KeyType::ed25519) {
    // Written as a little-endian number, so zeros at its end may be missing.
    SecretBytes seed{Bytes(32)};
    ByteView written = reader.string();
    if (!reader.ok() || written.size() > seed.size()) return damaged();
    std::ranges::copy(written, seed.data());
    // `d` is a view of `seed`, which lives until join() returns.
    return PrivateKeyParts::join(std::move(public_key), {seed});
  }
  // ECDSA has this one number, so `p` and `q` stay empty. Bytes after the last number read, such
  // as the cipher's padding, are ignored.
  ByteView d = reader.mpint(), p, q;
  if (public_key.type() == KeyType::rsa) {
    p = reader.mpint();
    q = reader.mpint();
  }
  if (!reader.ok()) return damaged();
  return PrivateKeyParts::join(std::move(public_key), {d, p, q});
}

}  // namespace

Result<PpkFile, KeyError> PpkFile::read(std::string_view text) {
  text = trim(text);
  if (!text.starts_with(magic)) return fail(Kind::malformed, "This is not a PuTTY key file.");
  std::string_view version = text.substr(magic.size(), 1);
  if (version != "2" && version != "3")
    return fail(Kind::unsupported, "PuTTY key files of this version are not supported.");

  PpkFile file;
  file.version = version[0] - '0';
  Lines lines(text);
  // The first line's name includes the version digit. Version "25" passes the test of one digit
  // above but fails here, because no colon follows the 2.
  file.algorithm = lines.value(text.substr(0, magic.size() + 1));
  file.encryption = lines.value("Encryption");
  // text() keeps the blanks at the end, which the MAC may cover; open() finds out how many do.
  file.comment = lines.text("Comment");
  file.public_key = lines.base64("Public-Lines");
  // Other files don't have these lines, and asking for them would make the next line count as
  // wrong.
  if (file.version == 3 && file.encrypted()) {
    Derivation& how = file.derivation.emplace();
    how.flavour = lines.value("Key-Derivation");
    how.memory = lines.number("Argon2-Memory");
    how.passes = lines.number("Argon2-Passes");
    how.lanes = lines.number("Argon2-Parallelism");
    how.salt = lines.hex("Argon2-Salt");
  }
  file.private_key = SecretBytes(lines.base64("Private-Lines"));
  file.mac = lines.hex("Private-MAC");
  // Tested before the cipher's name, which is meaningless if a line was out of place.
  if (!lines.ok()) return damaged();
  if (file.encrypted() && file.encryption != "aes256-cbc")
    return fail(Kind::unsupported, "The key is encrypted in a way that is not supported.");
  return file;
}

Result<PrivateKey, KeyError> PpkFile::open(std::optional<std::string_view> passphrase) const {
  PublicKey key = TRY(PublicKey::from_blob(public_key, std::string(comment)));
  // The type is written in the header and again inside the blob; both must agree.
  if (key.algorithm() != algorithm) return damaged();

  // Version 2 derives its MAC key from the passphrase even without encryption, so one given
  // needlessly must be replaced by the empty one.
  if (!encrypted()) passphrase = "";
  if (!passphrase) return needs_passphrase();
  // An unencrypted version 3 takes neither branch below and keeps these initial keys.
  Keys keys;
  if (version == 2)
    keys = derive_v2(encrypted(), *passphrase);
  else if (derivation)
    keys = TRY(derive_v3(*derivation, *passphrase));

  // Owns the bytes that `plain` views until the key has been read.
  SecretBytes decrypted;
  ByteView plain = private_key;
  if (encrypted()) {
    auto opened = decrypt(EVP_aes_256_cbc(), keys.cipher(), keys.iv(), private_key);
    if (!opened) return damaged();
    plain = decrypted = std::move(*opened);
  }
  auto holds = [&](std::string_view comment) {
    return equal_in_constant_time(mac_of(*this, comment, plain, keys.mac()), mac);
  };
  // Some of the blanks at its end may belong to the comment: try with fewer and fewer of them.
  std::string_view left = comment;
  while (!holds(left) && (left.ends_with(' ') || left.ends_with('\t'))) left.remove_suffix(1);
  // A wrong passphrase and a damaged file both show as a MAC that differs. Only without encryption
  // is damage certain.
  if (!holds(left)) return encrypted() ? wrong_passphrase() : damaged();
  return read_private_key(std::move(key), BlobReader(plain));
}

}  // namespace vostel::wire
