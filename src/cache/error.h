#pragma once

#include <string>

#include "base/result.h"

namespace vostel::cache {

/// Why the database, the device's keys or a protected row failed. The kind decides which message the user
/// gets. The detail names the step and SQLite's message, and appears only in the log.
struct CacheError {
  enum class Kind {
    ConnectionFailed,
    OperationFailed,
    NotFound,       ///< the detail is the entry's id and appears in the message
    AlreadyExists,  ///< the same
    SerializationFailed,
    DeserializationFailed,
    TransactionFailed,
    MigrationFailed,
    InvalidState,
    CorruptionDetected,  ///< not written by this device, modified since, or unreadable with its key
    ConflictDetected,
    EncryptionError,
    KeyDerivationFailed,
    KeyringUnavailable,  ///< locked or not running: a later call may succeed
    KeyringLacksKey,     ///< available, but without the key that this device's data was encrypted with
    KeyUnusable,         ///< it exists, but can't be read or saved; the message names the detail
    DiskFull,
    DiskReadOnly,
    FileReplaced,  ///< by another program, while it was open
  };

  Kind kind;
  std::string detail;

  std::string user_text() const;    ///< the message that commands return
  std::string description() const;  ///< the message for the log
  operator Error() const {
    return {user_text(), description(),
            kind == Kind::KeyringLacksKey ? ErrorKind::vaultKeyLost
            : kind == Kind::DiskFull      ? ErrorKind::diskFull
                                          : ErrorKind::other};
  }
};

template <class T>
using CacheResult = Result<T, CacheError>;

/// `return refuse(Kind::InvalidState, "…");`
using Kind = CacheError::Kind;
inline std::unexpected<CacheError> refuse(Kind kind, std::string detail) {
  return std::unexpected(CacheError{kind, std::move(detail)});
}

}  // namespace vostel::cache
