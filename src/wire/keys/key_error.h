#pragma once

#include "base/result.h"

namespace vostel::wire {

/// Why a key, a certificate or a signature could not be had. Callers tell the kinds apart; the text is a
/// sentence that a user may read.
struct KeyError {
  enum class Kind {
    malformed,          ///< no key at all, or a damaged one
    unsupported,        ///< a sound key, of a kind that can't be used here
    passphrase_needed,  ///< encrypted, and no passphrase given
    wrong_passphrase,   ///< or damaged where encrypted: no format tells the two apart
    too_costly,         ///< asks for more memory or work than a key may
  };
  Kind kind;
  std::string text;
  operator Error() const { return {text, {}}; }
};

inline std::unexpected<KeyError> fail(KeyError::Kind kind, std::string text) {
  return std::unexpected(KeyError{kind, std::move(text)});
}

}  // namespace vostel::wire
