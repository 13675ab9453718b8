#pragma once

#include "crypto/fields.h"
#include "crypto/seal.h"

namespace vostel::crypto {

/// A stored value that this device did not write, or that somebody changed since. For the log only.
struct Tampered {
  std::string detail;
};

/// The text of a row's `mac` column. `label` names the kind of row, so that no row passes for another kind.
std::string row_mac(const Key32& key, std::string_view label, const RowFields& fields);

/// Call it before anything of the row is believed.
Result<void, Tampered> verify_row_mac(const Key32& key, std::string_view label, const RowFields& fields,
                                      std::string_view mac);

/// Finds the local account of an address without the address being stored.
std::string email_lookup_hash(const Key32& key, std::string_view email);

/// Two columns that are sealed by themselves inside the row. `bound_to` is a label of crypto/labels.h with
/// the row's user id behind it.
SealedText seal_column(std::string_view plain, const Key32& key, std::string_view bound_to);
Result<SecureString, Tampered> open_column(const SealedText& column, const Key32& key,
                                           std::string_view bound_to);

}  // namespace vostel::crypto
