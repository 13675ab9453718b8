#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "wire/keys/private_key.h"

namespace vostel::wire {

/// The private key formats that can be read.
enum class KeyFormat { open_ssh, ppk_v2, ppk_v3, pem_rsa, pem_dsa, pem_ec };
std::string_view name_of(KeyFormat format);  ///< as the enumerator is written: "open_ssh"

struct DetectedKey {
  KeyFormat format;
  bool encrypted;                        ///< so reading it needs a passphrase
  std::optional<std::string> algorithm;  ///< "ssh-ed25519"; empty if only the decrypted key contains it
};

/// Detects the format of a private key text. Fast: it derives and decrypts nothing.
Result<DetectedKey, KeyError> detect_format(std::string_view text);

/// Reads a private key text of any format above; DSA keys are refused. Accepts white space around it, line
/// ends of any system and, except in PuTTY's files, lines that were joined by copying. The passphrase is
/// ignored when the key isn't encrypted.
///
/// The derivation takes up to half a minute and 1 GiB of memory, as the text requires. A text that requires
/// more fails before any work is done.
Result<PrivateKey, KeyError> parse_private_key(std::string_view text,
                                               std::optional<std::string_view> passphrase = {});

/// The public key, which an OpenSSH private key text contains unencrypted. It has its comment only if the key
/// isn't encrypted.
Result<PublicKey, KeyError> public_key_of_openssh(std::string_view text);

/// Estimates the work of reading the key, in rounds of OpenSSH's derivation; 0 if nothing must be derived.
/// Fast, and accepts any text.
uint64_t key_kdf_cost(std::string_view text, bool has_passphrase);

/// The "Name: value" lines of a PuTTY key file in their order; other lines are left out.
std::vector<std::pair<std::string_view, std::string_view>> ppk_header_lines(std::string_view text);

struct KeyPair {
  SecureString private_key;  ///< OpenSSH's format
  PublicKey public_key;
};

/// Generates a pair of the type "ed25519" or "rsa", in upper or lower case; the private key is encrypted
/// unless the passphrase is empty. RSA takes seconds.
Result<KeyPair, KeyError> generate_keypair(std::string_view type, std::string comment,
                                           std::string_view passphrase);

struct ImportedKey : KeyPair {
  struct Original {
    SecureString text;
    KeyFormat format;
  };
  std::optional<Original> original;  ///< set if the key's format wasn't OpenSSH's
};

/// Reads a key as `parse_private_key` does and returns it in OpenSSH's format. An encrypted key stays
/// encrypted with its passphrase.
Result<ImportedKey, KeyError> import_key(std::string_view text, std::optional<std::string_view> passphrase);

}  // namespace vostel::wire
