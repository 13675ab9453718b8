#pragma once

#include <optional>
#include <string_view>

#include "base/secret.h"

namespace vostel::wire {

/// A private key between its "-----BEGIN" and "-----END" lines.
struct Armor {
  std::string_view label;     ///< "RSA PRIVATE KEY"
  std::string_view dek_info;  ///< cipher and initialization vector of an encrypted PEM key; else empty
  SecretBytes body;
};

/// Finds the first private key in a text. White space is ignored, so CRLF line ends and lines that were
/// joined by copying are accepted.
std::optional<Armor> read_armor(std::string_view text);

SecureString write_armor(std::string_view label, ByteView body);

}  // namespace vostel::wire
