#pragma once

#include <optional>

#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::crypto {

/// A key as 24 English words (BIP-39), in lower case with single spaces.
SecureString to_words(const Key32& key);

/// Ignores upper case and extra blanks. The error says what is wrong, but never contains a word.
Result<Key32, CryptoError> from_words(std::string_view words);

/// The first of these words that no key has, for the person who has typed it.
std::optional<SecureString> find_unknown_word(std::string_view words);

}  // namespace vostel::crypto
