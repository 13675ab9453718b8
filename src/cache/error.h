#pragma once

#include <string>

#include "base/result.h"

namespace vostel::cache {

/// Why the database, the device's keys or a protected row failed. The kind decides what the user reads; the
/// detail names the step and SQLite's own words, for the log only.
struct CacheError {
  enum class Kind {
    ConnectionFailed,
    OperationFailed,
    NotFound,       ///< the detail is the entry's id, and the user reads it
    AlreadyExists,  ///< the same
    SerializationFailed,
    DeserializationFailed,
    TransactionFailed,
    MigrationFailed,
    InvalidState,
    CorruptionDetected,  ///< not written by this device, changed since, or unreadable with its key
    ConflictDetected,
    EncryptionError,
    KeyDerivationFailed,
    KeyringUnavailable,  ///< locked, or not running: a later call may succeed
    KeyringLacksKey,     ///< it answers, but what this device has was encrypted with a key from elsewhere
  };

  Kind kind;
  std::string detail;

  std::string user_text() const;    ///< what commands answer
  std::string description() const;  ///< what the log gets
  operator Error() const { return {user_text(), description()}; }
};

template <class T>
using CacheResult = Result<T, CacheError>;

/// `return refuse(Kind::InvalidState, "…");`
using Kind = CacheError::Kind;
inline std::unexpected<CacheError> refuse(Kind kind, std::string detail) {
  return std::unexpected(CacheError{kind, std::move(detail)});
}

}  // namespace vostel::cache
