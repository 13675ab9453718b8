#pragma once

#include <optional>
#include <string_view>

#include "wire/keys/private_key.h"

namespace vostel::wire {

/// A PuTTY key file, version 2 or 3. Its views point into the text it was read from.
struct PpkFile {
  static constexpr std::string_view magic = "PuTTY-User-Key-File-";

  int version;
  std::string_view algorithm, encryption, comment;
  Bytes public_key;

  /// Only in encrypted files of version 3.
  struct Derivation {
    std::string_view flavour;  ///< "Argon2id", "Argon2i" or "Argon2d"
    uint64_t memory;           ///< in KiB
    uint64_t passes, lanes;
    Bytes salt;
  };
  std::optional<Derivation> derivation;

  SecretBytes private_key;  ///< possibly encrypted
  Bytes mac;

  bool encrypted() const { return encryption != "none"; }

  static Result<PpkFile, KeyError> read(std::string_view text);
  Result<PrivateKey, KeyError> open(std::optional<std::string_view> passphrase) const;
};

}  // namespace vostel::wire
