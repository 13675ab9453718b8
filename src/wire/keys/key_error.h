#pragma once

#include "base/result.h"

namespace vostel::wire {

/// Why a key or certificate couldn't be read, or a signature couldn't be made. Callers decide by the kind;
/// the text is a sentence for the user.
struct KeyError {
  enum class Kind {
    malformed,          ///< not a key, or a damaged one
    unsupported,        ///< a valid key of a type that isn't supported
    passphrase_needed,  ///< encrypted, and no passphrase given
    wrong_passphrase,   ///< or the encrypted part is damaged: no format distinguishes the two
    too_costly,         ///< its derivation requires more memory or time than allowed
  };
  Kind kind;
  std::string text;
  operator Error() const { return {text, {}}; }
};

inline std::unexpected<KeyError> fail(KeyError::Kind kind, std::string text) {
  return std::unexpected(KeyError{kind, std::move(text)});
}

}  // namespace vostel::wire
