#pragma once

#include <optional>
#include <string_view>

#include "base/secret.h"

namespace vostel::wire {

/// A private key between its "-----BEGIN" and "-----END" lines.
struct Armor {
  std::string_view label;     ///< "RSA PRIVATE KEY"
  std::string_view dek_info;  ///< cipher and starting vector of an encrypted PEM key; else empty
  SecretBytes body;
};

/// Finds the first private key in a text. White space is free, so line ends of any system do no harm, nor do
/// lines that were joined by copying.
std::optional<Armor> read_armor(std::string_view text);

SecureString write_armor(std::string_view label, ByteView body);

}  // namespace vostel::wire
