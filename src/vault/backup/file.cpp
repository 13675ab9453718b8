/*
 * Turns a document into the text of a sealed JSON file and back. Argon2id makes a key from the
 * password. In a password file that key seals the document itself; in a recipient's file it only
 * opens a stored pair of secrets, and the document's key comes from a key agreement with a
 * one-time key. Writing completes the header before it seals, because the header's values are
 * bound into the seal. Reading checks the header first and derives keys afterwards, so a file that
 * makes no sense fails before the expensive work.
 */
#include "vault/backup/file.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/key_pairs.h"
#include "crypto/labels.h"
#include "crypto/seal.h"

namespace vostel::vault::backup {
namespace {

using crypto::Key32;

struct CipherHeader {
  std::string name, nonce;
};
BOOST_DESCRIBE_STRUCT(CipherHeader, (), (name, nonce))

struct RecipientHeader {
  std::string publicKey, ephemeralPublicKey;
  SealedKey sealedKey;
};
BOOST_DESCRIBE_STRUCT(RecipientHeader, (), (publicKey, ephemeralPublicKey, sealedKey))

struct BackupFile {
  std::string format;
  uint32_t version;
  // Must be absent in version 1, and must be one of the two modes below in version 2.
  std::optional<std::string> mode;
  KdfHeader kdf;
  // Present exactly when the mode is "recipient"; read_file_header refuses every other
  // combination.
  std::optional<RecipientHeader> recipient;
  CipherHeader cipher;
  std::string data;
};
BOOST_DESCRIBE_STRUCT(BackupFile, (), (format, version, mode, kdf, recipient, cipher, data))

constexpr std::string_view kdf_name = "argon2id", cipher_name = "chacha20-poly1305";
constexpr std::string_view by_password = "password", for_recipient = "recipient";

const Error unknown_encryption{"This backup uses an unknown encryption"};
// A failed opening can't tell a wrong password from altered bytes, so one message covers both.
const Error wrong_password{"Wrong password, or the backup was changed"};

/// Decodes a text of the file, which must have exactly N bytes.
template <size_t N>
Result<std::array<uint8_t, N>> decode(std::string_view text) {
  auto bytes = from_base64(text);
  // The size must be checked before the copy, which would write past the array if the text held
  // more than N bytes.
  if (!bytes || bytes->size() != N) return std::unexpected(damaged_backup);
  std::array<uint8_t, N> exact;
  std::ranges::copy(*bytes, exact.begin());
  return exact;
}

// The sealed parts are bound to these texts, which contain the file's own values.

std::string text_of(const KdfHeader& kdf) {
  // With 65536 KiB, 3 passes, 4 lanes and the salt S this gives "argon2id|m=65536|t=3|p=4|salt=S".
  // The salt stays in its encoded form, so sealing and opening bind the same characters.
  return fmt::format("{}|m={}|t={}|p={}|salt={}", kdf.name, kdf.memoryKiB, kdf.iterations, kdf.parallelism,
                     kdf.salt);
}

std::string binding_of_document(const BackupFile& file) {
  // Version 1 has no mode part, so its text goes straight from "v1|" to the key derivation, where
  // version 2 has "v2|mode=password|". Any change to these texts would keep existing files from
  // opening.
  auto mode = file.version == 1 ? "" : fmt::format("mode={}|", file.mode.value_or(""));
  auto text = fmt::format("{}|v{}|{}{}|{}|nonce={}", file.format, file.version, mode, text_of(file.kdf),
                          file.cipher.name, file.cipher.nonce);
  if (auto& to = file.recipient)
    text += fmt::format("|pk={}|epk={}|sk_nonce={}|sk={}", to->publicKey, to->ephemeralPublicKey,
                        to->sealedKey.nonce, to->sealedKey.data);
  return text;
}

// Ties the sealed pair of secrets to its public key and its derivation costs. A recipient's header
// must therefore be copied into the file unchanged, or the pair no longer opens.
std::string binding_of_key(std::string_view public_key, const KdfHeader& kdf) {
  return fmt::format("{}|recipient-key|pk={}|{}", crypto::label::vault_backup, public_key, text_of(kdf));
}

KdfHeader new_kdf_header(crypto::Argon2Cost cost) {
  return {std::string(kdf_name), cost.memory_kib, cost.passes, cost.lanes, to_base64(random_array<16>())};
}

/// Derives a key from a password. The file may come from anyone, so its costs are checked before memory is
/// allocated.
Result<Key32> derive_password_key(const KdfHeader& kdf, std::string_view password) {
  if (kdf.name != kdf_name) return std::unexpected(unknown_encryption);
  // Both bounds are included. Memory may range from 8192 KiB (8 MiB) to 1 << 20 KiB (1 GiB).
  // Sealing derives its key here too, so a cost outside these limits can't produce a file that
  // would later be refused.
  auto within = [](uint32_t value, uint32_t least, uint32_t most) { return value >= least && value <= most; };
  if (!within(kdf.memoryKiB, 8192, 1 << 20) || !within(kdf.iterations, 1, 10) ||
      !within(kdf.parallelism, 1, 16))
    return fail("This backup has unsupported encryption parameters");
  auto salt = TRY(decode<16>(kdf.salt));
  return TRY(crypto::derive_from_password(password, salt, {kdf.memoryKiB, kdf.iterations, kdf.parallelism}));
}

/// Derives the key of a recipient's file, for sealing and for opening it.
Result<Key32> derive_recipient_key(const crypto::ExchangeKey& own, const crypto::PublicKey& peer,
                                   const Key32& authentication_key, std::string_view ephemeral_key,
                                   std::string_view public_key) {
  // Both sides reach the same secret: the writer combines the one-time secret with the recipient's
  // public key, the reader the recipient's secret with the one-time public key.
  auto shared = own.agree(peer);
  if (!shared) return std::unexpected(damaged_backup);
  Bytes secret;
  // Room for both parts up front keeps the buffer from moving while it fills, which would leave
  // key material in freed memory. The order, shared secret first, must be the same for sealing and
  // opening.
  secret.reserve(2 * Key32::length);
  append(secret, *shared);
  append(secret, authentication_key);
  return crypto::derive_key(
      SecretBytes(std::move(secret)),
      fmt::format("{}|epk={}|pk={}", crypto::label::backup_recipient, ephemeral_key, public_key));
}

/// Seals the document into a file whose other members are complete.
Result<std::string> finish(BackupFile file, ByteView document, const Key32& key) {
  auto nonce = random_array<12>();
  // Must be set before the next step, since binding_of_document reads the cipher's name and nonce.
  file.cipher = {std::string(cipher_name), to_base64(nonce)};
  file.data = to_base64(crypto::seal(document, key, binding_of_document(file), nonce));
  auto text = record::indented(record::to_json(file));
  // The limit applies to the finished text, not to the document. Base64 makes 4 characters of 3
  // bytes, so a document of 48 MiB already fills the 64 MiB and fails with the header added.
  if (text.size() > max_file_size)
    return fail(fmt::format("This vault is too large to back up. The limit is {} MiB", max_file_size >> 20));
  return text;
}

// Leaves the cipher and the data for finish to fill. For the mode "recipient", the caller must
// also add the recipient before that.
BackupFile new_file(std::string_view mode, KdfHeader kdf) {
  return {.format = std::string(crypto::label::vault_backup),
          .version = 2,
          .mode = std::string(mode),
          .kdf = std::move(kdf)};
}

Result<BackupFile> read_file_header(ByteView bytes) {
  const Error no_backup{"This is not an vostel backup"};
  auto text = as_text(bytes);
  auto value = record::parse_strict(text);
  // A file that was cut short begins like a backup, but lacks the last line.
  if (!value && text.substr(0, 100).contains(crypto::label::vault_backup) && !text.contains("\n}"))
    return std::unexpected(damaged_backup);
  auto file = value ? record::from_json<BackupFile>(*value) : std::unexpected(value.error());
  if (!file || file->format != crypto::label::vault_backup) return std::unexpected(no_backup);
  // Comes before the checks of mode and cipher, so a version 3 file with another cipher is
  // reported by its version and not as an unknown encryption.
  if (file->version != 1 && file->version != 2)
    return fail(fmt::format("This backup was made by a newer version of vostel (format {})", file->version));
  // An empty mode equals neither name, so a version 2 file without one is refused.
  bool mode_is_known =
      file->version == 1 ? !file->mode : file->mode == by_password || file->mode == for_recipient;
  if (file->cipher.name != cipher_name || !mode_is_known) return std::unexpected(unknown_encryption);
  // In version 1 the mode is empty, so a recipient's part is refused there as well.
  if ((file->mode == for_recipient) != file->recipient.has_value()) return std::unexpected(damaged_backup);
  return std::move(*file);
}

/// Opens the key of a recipient's file with the key that is derived from the password.
Result<Key32> open_recipient_key(const BackupFile& file, const Key32& password_key) {
  auto& header = *file.recipient;
  auto data = from_base64(header.sealedKey.data);
  if (!data) return std::unexpected(damaged_backup);
  auto opened = crypto::open({std::move(*data), TRY(decode<12>(header.sealedKey.nonce))}, password_key,
                             binding_of_key(header.publicKey, file.kdf));
  if (!opened) return std::unexpected(wrong_password);
  // The span below has a fixed length, and making it from any other size is undefined behaviour.
  if (opened->size() != 2 * Key32::length) return std::unexpected(damaged_backup);
  auto halves = std::span<const uint8_t, 2 * Key32::length>(opened->view());
  crypto::ExchangeKey own(Key32(halves.first<Key32::length>()));
  // The header's public key must belong to the secret that was just opened, as the derivation
  // below uses both.
  if (to_base64(own.public_key()) != header.publicKey) return std::unexpected(wrong_password);
  return derive_recipient_key(own, TRY(decode<32>(header.ephemeralPublicKey)),
                              Key32(halves.last<Key32::length>()), header.ephemeralPublicKey,
                              header.publicKey);
}

}  // namespace

// Key costs, nonces and sealed data are first examined when the file is opened.
bool is_backup_file(ByteView file) { return read_file_header(file).has_value(); }

Result<void> check_new_backup_password(std::string_view password) {
  return crypto::check_new_password(password, "The backup password");
}

Result<std::string> seal_backup_file(ByteView document, std::string_view password, crypto::Argon2Cost cost) {
  TRY(check_new_backup_password(password));
  auto file = new_file(by_password, new_kdf_header(cost));
  auto key = TRY(derive_password_key(file.kdf, password));
  return finish(std::move(file), document, key);
}

Result<Recipient> create_backup_recipient(std::string_view password, const Key32& authentication_key,
                                          crypto::Argon2Cost cost) {
  TRY(check_new_backup_password(password));
  crypto::ExchangeKey own(Key32::random());
  // The public key and the costs must be in place before the secrets are sealed, because
  // binding_of_key covers both.
  Recipient recipient{.publicKey = to_base64(own.public_key()), .kdf = new_kdf_header(cost)};
  auto key = TRY(derive_password_key(recipient.kdf, password));
  Bytes secret;
  secret.reserve(2 * Key32::length);
  // open_recipient_key splits the halves in this order: the exchange secret, then the
  // authentication key.
  append(secret, own.secret());
  append(secret, authentication_key);
  auto sealed = crypto::to_text(
      crypto::seal(SecretBytes(std::move(secret)), key, binding_of_key(recipient.publicKey, recipient.kdf)));
  recipient.sealedKey = {std::move(sealed.nonce), std::move(sealed.ciphertext)};
  return recipient;
}

Result<std::string> seal_backup_for_recipient(ByteView document, const Recipient& recipient,
                                              const Key32& authentication_key) {
  auto peer = TRY(decode<32>(recipient.publicKey));
  // Each file gets its own one-time key, so its document key differs from that of other files for
  // the same recipient. Only the public half is written.
  crypto::ExchangeKey ephemeral(Key32::random());
  auto file = new_file(for_recipient, recipient.kdf);
  file.recipient = {recipient.publicKey, to_base64(ephemeral.public_key()), recipient.sealedKey};
  auto key = TRY(derive_recipient_key(ephemeral, peer, authentication_key, file.recipient->ephemeralPublicKey,
                                      recipient.publicKey));
  return finish(std::move(file), document, key);
}

Result<SecretBytes> open_backup_file(ByteView bytes, std::string_view password) {
  auto file = TRY(read_file_header(bytes));
  auto nonce = TRY(decode<12>(file.cipher.nonce));
  auto data = from_base64(file.data);
  if (!data) return std::unexpected(damaged_backup);
  auto key = TRY(derive_password_key(file.kdf, password));
  // In a recipient's file the password's key opens only the pair of secrets. The document's own
  // key then takes its place.
  if (file.recipient) key = TRY(open_recipient_key(file, key));
  auto document = crypto::open({std::move(*data), nonce}, key, binding_of_document(file));
  if (!document) return std::unexpected(wrong_password);
  return std::move(*document);
}

}  // namespace vostel::vault::backup
