#pragma once

#include "crypto/fields.h"
#include "crypto/seal.h"

namespace vostel::crypto {

/// An error for a stored value that this device didn't write, or that was changed since. The text is only for
/// the log.
struct Tampered {
  std::string detail;
};

/// The text of a row's `mac` column. `label` names the kind of row, so that no row is accepted as another
/// kind.
std::string row_mac(const Key32& key, std::string_view label, const RowFields& fields);

/// Call this before using any value of the row.
Result<void, Tampered> verify_row_mac(const Key32& key, std::string_view label, const RowFields& fields,
                                      std::string_view mac);

/// The value by which the local account of an e-mail address is looked up, so that the address isn't stored.
std::string email_lookup_hash(const Key32& key, std::string_view email);

/// Encrypts a value that a row stores in two columns. `bound_to` is a label of crypto/labels.h, followed by
/// the row's user id.
SealedText seal_column(std::string_view plain, const Key32& key, std::string_view bound_to);
Result<SecureString, Tampered> open_column(const SealedText& column, const Key32& key,
                                           std::string_view bound_to);

}  // namespace vostel::crypto
