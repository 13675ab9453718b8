#pragma once

#include <optional>

#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::crypto {

/// A key as 24 English words (BIP-39), in lower case with single spaces.
SecureString to_words(const Key32& key);

/// Ignores case and extra white space. The error says what is wrong, but never contains a word.
Result<Key32, CryptoError> from_words(std::string_view words);

/// Returns the first word that isn't in the word list, to be shown to the user who typed it.
std::optional<SecureString> find_unknown_word(std::string_view words);

}  // namespace vostel::crypto
