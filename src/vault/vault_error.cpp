/*
 * Gives an error of the vault its two texts, by using the kind as an index into a table of
 * templates. A new kind needs a row at the same position, or the lookup takes a wrong row or reads
 * past the end.
 */
#include "vault/vault_error.h"

#include <fmt/format.h>

namespace vostel::vault {
namespace {

struct Texts {
  const char *user, *description;
};

/// In the order of the kinds.
constexpr Texts texts[] = {
    {"Entry '{}' not found.", "Entry not found: {}"},
    {"Entry '{}' is not loaded. Please load it first.", "Entry not loaded: {}"},
    {"Invalid vault data format.", "Invalid vault payload: {}"},
    {"Required field '{}' is missing.", "Missing required field: {}"},
    {"Entry type '{}' is not supported.", "Unsupported entry type: {}"},
    {"Invalid entry type: '{}'.", "Invalid entry type: {}"},
    {"Failed to decrypt vault entry. The password may be incorrect.", "Vault decryption failed: {}"},
    {"Vault encryption operation failed.", "Crypto error: {}"},
};

}  // namespace

// The template is chosen at run time, so it isn't checked by the compiler. One without braces
// ignores the detail.
std::string VaultError::user_text() const {
  return fmt::format(fmt::runtime(texts[static_cast<size_t>(kind)].user), detail);
}
std::string VaultError::description() const {
  return fmt::format(fmt::runtime(texts[static_cast<size_t>(kind)].description), detail);
}

}  // namespace vostel::vault
