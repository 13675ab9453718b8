#pragma once

#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace vostel::update {

/// Verifies that a file is the release of this version, signed with the updater's key.
///
/// `signature` is a complete signature file of minisign in base64, made with `-t version:1.2.3`; `public_key`
/// is a complete public key file in base64. Takes about a second for a few hundred megabytes. The error says
/// what is wrong with the signature.
Result<void> verify_release_signature(ByteView file, std::string_view signature, std::string_view version,
                                      std::string_view public_key);

}  // namespace vostel::update
