#pragma once

#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::crypto {

/// A key as 24 English words (BIP-39), in lower case with single spaces.
SecureString to_words(const Key32& key);

/// Capitals and extra blanks don't matter. The error tells what is wrong, never with which word.
Result<Key32, CryptoError> from_words(std::string_view words);

}  // namespace vostel::crypto
