#include "base/log.h"
#include "record/record.h"
#include "rt/threads.h"
#include "vault/command_groups.h"
#include "wire/keys/key_file.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"};

/// The types of keys that can be generated.
enum class NewKeyType { ed25519, rsa };
BOOST_DESCRIBE_ENUM(NewKeyType, ed25519, rsa)

struct KeyFormatFound {
  std::string format;
  bool encrypted;
  record::Nullable<std::string> algorithm;
  bool needsPassphrase;
};
BOOST_DESCRIBE_STRUCT(KeyFormatFound, (), (format, encrypted, algorithm, needsPassphrase))

struct ImportedKeyRecord {
  SecureString private_key;
  record::Nullable<SecureString> original_private_key;
  record::Nullable<std::string> original_format;
  std::string public_key, fingerprint, key_type;
  record::Nullable<std::string> comment;
};
BOOST_DESCRIBE_STRUCT(ImportedKeyRecord, (),
                      (private_key, original_private_key, original_format, public_key, fingerprint, key_type,
                       comment))

struct GeneratedKeyPair {
  std::string publicKey;
  SecureString privateKey;
  std::string fingerprint, keyType, comment;
};
BOOST_DESCRIBE_STRUCT(GeneratedKeyPair, (), (publicKey, privateKey, fingerprint, keyType, comment))

struct KeyCheck {
  bool valid;
  std::string keyType, fingerprint, comment, publicKey;
  record::Nullable<uint32_t> keySize;
};
BOOST_DESCRIBE_STRUCT(KeyCheck, (), (valid, keyType, fingerprint, comment, publicKey, keySize))

using Passphrase = std::optional<SecureString>;

std::optional<std::string_view> view_of(const Passphrase& passphrase) {
  return passphrase ? std::optional(passphrase->view()) : std::nullopt;
}

Result<KeyFormatFound> ssh_detect_key_format(SecureString content) {
  log.info("[SshKeys] ssh_detect_key_format: Starting format detection");
  auto found = wire::detect_format(content);
  if (!found) {
    log.error("[SshKeys] ssh_detect_key_format: Failed - {}", found.error().text);
    return std::unexpected(Error(found.error()));
  }
  auto format = std::string(wire::name_of(found->format));
  log.info("[SshKeys] ssh_detect_key_format: Success - format={}, encrypted={}, needs_passphrase={}", format,
           found->encrypted, found->encrypted);
  KeyFormatFound answer{std::move(format), found->encrypted, {}, found->encrypted};
  if (found->algorithm) answer.algorithm = std::move(*found->algorithm);
  return answer;
}

Task<Result<ImportedKeyRecord>> ssh_import_key(SecureString content, Passphrase passphrase) {
  log.info("[SshKeys] ssh_import_key: Starting import ({} bytes)", content.size());
  log.debug("[SshKeys] ssh_import_key: passphrase provided: {}", passphrase.has_value());
  auto key = co_await rt::run_blocking([content = std::move(content), passphrase = std::move(passphrase)] {
    return wire::import_key(content, view_of(passphrase));
  });
  if (!key) {
    log.error("[SshKeys] ssh_import_key: Failed - {}", key.error().text);
    co_return std::unexpected(Error(key.error()));
  }
  auto& half = key->public_key;
  ImportedKeyRecord imported{.private_key = std::move(key->private_key),
                             .public_key = half.line(),
                             .fingerprint = half.fingerprint(),
                             .key_type = std::string(half.family())};
  if (!half.comment().empty()) imported.comment = half.comment();
  if (key->original) {
    imported.original_format = std::string(wire::name_of(key->original->format));
    imported.original_private_key = std::move(key->original->text);
  }
  log.info("[SshKeys] ssh_import_key: Success - key_type={}, fingerprint={}", imported.key_type,
           imported.fingerprint);
  co_return imported;
}

Task<Result<GeneratedKeyPair>> ssh_generate_keypair(record::TextOf<NewKeyType> keyType,
                                                    std::optional<std::string> comment,
                                                    Passphrase passphrase) {
  auto pair = CO_TRY(co_await rt::run_blocking(
      [type = std::move(keyType), comment = std::move(comment), passphrase = std::move(passphrase)] {
        return wire::generate_keypair(type, comment.value_or(""), view_of(passphrase).value_or(""));
      }));
  auto& half = pair.public_key;
  co_return GeneratedKeyPair{half.line(), std::move(pair.private_key), half.fingerprint(),
                             std::string(half.family()), half.comment()};
}

Result<KeyCheck> check(const Result<wire::PublicKey, wire::KeyError>& key, std::string line) {
  if (!key) return fail("SSH key validation failed.", key.error().text);
  return KeyCheck{true, std::string(key->family()), key->fingerprint(), key->comment(), std::move(line), {}};
}

Result<KeyCheck> ssh_validate_public_key(std::string publicKey) {
  auto key = wire::PublicKey::from_line(publicKey);
  return check(key, std::move(publicKey));
}

/// Ignores the passphrase: the file's public half isn't encrypted.
Result<KeyCheck> ssh_validate_private_key(SecureString privateKey, Passphrase) {
  auto key = wire::public_key_of_openssh(privateKey);
  return check(key, key ? key->line() : "");
}

}  // namespace

void add_key_commands(bridge::Commands& commands) {
  commands.add("ssh_detect_key_format", bridge::all_windows, ssh_detect_key_format, {"content"});
  commands.add("ssh_import_key", bridge::main_window, ssh_import_key, {"content", "passphrase"});
  commands.add("ssh_generate_keypair", bridge::all_windows, ssh_generate_keypair,
               {"keyType", "comment", "passphrase"});
  commands.add("ssh_validate_public_key", bridge::all_windows, ssh_validate_public_key, {"publicKey"});
  commands.add("ssh_validate_private_key", bridge::all_windows, ssh_validate_private_key,
               {"privateKey", "passphrase"});
}

}  // namespace vostel::vault
