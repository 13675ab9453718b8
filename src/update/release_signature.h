#pragma once

#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace vostel::update {

/// Makes sure that a file is the release of this version, and made by whoever holds the updater's key.
///
/// `signature` is a whole signature file of minisign in base64, made with `-t version:1.2.3`; `public_key` a
/// whole public key file in base64. Takes a second for some hundred megabytes. The error says what is wrong
/// with the signature.
Result<void> verify_release_signature(ByteView file, std::string_view signature, std::string_view version,
                                      std::string_view public_key);

}  // namespace vostel::update
