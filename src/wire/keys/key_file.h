#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "wire/keys/private_key.h"

namespace vostel::wire {

/// The private key formats that people bring along.
enum class KeyFormat { open_ssh, ppk_v2, ppk_v3, pem_rsa, pem_dsa, pem_ec };
std::string_view name_of(KeyFormat format);  ///< as the enumerator is written: "open_ssh"

struct DetectedKey {
  KeyFormat format;
  bool encrypted;                        ///< so reading it needs a passphrase
  std::optional<std::string> algorithm;  ///< "ssh-ed25519"; nothing where only the decrypted key tells
};

/// Tells what a private key text is. Quick: nothing is derived or decrypted.
Result<DetectedKey, KeyError> detect_format(std::string_view text);

/// Reads a private key text of any format above; DSA keys are refused. White space around it, line ends of
/// any system and, but for PuTTY's files, lines joined by copying do no harm. The passphrase is ignored when
/// the key isn't encrypted.
///
/// Deriving may take half a minute, and 1 GiB of memory, when the text asks for it; nothing above that is
/// begun.
Result<PrivateKey, KeyError> parse_private_key(std::string_view text,
                                               std::optional<std::string_view> passphrase = {});

/// The public half that an OpenSSH private key text shows without its passphrase. The comment is there only
/// when the key isn't encrypted.
Result<PublicKey, KeyError> public_key_of_openssh(std::string_view text);

/// How much work reading the key will be, in rounds of OpenSSH's derivation or what takes about as long; 0
/// when nothing must be derived. Cheap, and good for any text.
uint64_t key_kdf_cost(std::string_view text, bool has_passphrase);

/// The "Name: value" lines of a PuTTY key file in their order; other lines are left out.
std::vector<std::pair<std::string_view, std::string_view>> ppk_header_lines(std::string_view text);

struct KeyPair {
  SecureString private_key;  ///< OpenSSH's format
  PublicKey public_key;
};

/// Makes a pair of the type "ed25519" or "rsa", in any case of letters; the private key is encrypted unless
/// the passphrase is empty. RSA takes seconds.
Result<KeyPair, KeyError> generate_keypair(std::string_view type, std::string comment,
                                           std::string_view passphrase);

struct ImportedKey : KeyPair {
  struct Original {
    SecureString text;
    KeyFormat format;
  };
  std::optional<Original> original;  ///< when the key came in another format than OpenSSH's
};

/// Reads a key as `parse_private_key` does and gives it in OpenSSH's format. An encrypted key stays encrypted
/// with its passphrase.
Result<ImportedKey, KeyError> import_key(std::string_view text, std::optional<std::string_view> passphrase);

}  // namespace vostel::wire
