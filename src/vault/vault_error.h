#pragma once

#include <string>

#include "base/result.h"

namespace vostel::vault {

/// Why an entry of the vault could not be opened, read or sealed. The detail is an entry's id, a field's name
/// or the reason. A reason appears only in the log.
struct VaultError {
  enum class Kind {
    EntryNotFound,
    EntryNotLoaded,
    InvalidPayload,
    MissingField,
    UnsupportedEntryType,
    InvalidEntryType,
    VaultDecryptionFailed,
    Crypto,
  };

  Kind kind;
  std::string detail;

  std::string user_text() const;
  std::string description() const;
  operator Error() const { return {user_text(), description()}; }
};

}  // namespace vostel::vault
