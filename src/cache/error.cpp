/*
 * Turns a failure into two texts, one for the user and one for the log. Both take their fixed
 * words from a single table that the numeric value of the error's kind indexes, so the table and
 * the enum must stay in step. The log text gets the detail in each case, the user's text only
 * where its wording has a placeholder.
 */
#include "cache/error.h"

#include <array>
#include <string_view>

namespace vostel::cache {
namespace {

struct Wording {
  std::string_view description, user_text;
};

// In the order of the kinds.
constexpr std::array<Wording, 19> wordings{{
    {"Database connection failed: ", "Failed to connect to local cache."},
    {"Database operation failed: ", "Cache operation failed."},
    {"Entry not found in cache: ", "Entry '{}' not found in cache."},
    {"Entry already exists: ", "Entry '{}' already exists in cache."},
    {"Serialization failed: ", "Failed to save data to cache."},
    {"Deserialization failed: ", "Failed to read data from cache."},
    {"Transaction failed: ", "Cache transaction failed."},
    {"Migration failed: ", "Cache database migration failed."},
    {"Invalid cache state: ", "Cache is in an invalid state."},
    {"Cache corruption detected: ", "Cache corruption detected. Please clear cache and re-sync."},
    {"Conflict detected: ", "Data conflict detected during sync."},
    {"Encryption error: ", "Failed to encrypt/decrypt cache database."},
    {"Key derivation failed: ", "Failed to derive cache encryption key. Please check keychain access."},
    {"Keyring unavailable: ", "Your desktop's keyring is locked, not running or has denied access."},
    {"Keyring lacks the key: ", "Your desktop's keyring does not have the key to your vaults."},
    {"Key unusable: ", "The key to your vaults is not available: {}"},
    {"Disk full: ", "Cache operation failed."},
    {"Disk read-only: ", "The disk is read-only."},
    {"Database file replaced: ", "Another program has replaced the vault database. Restart vostel."},
}};

}  // namespace

std::string CacheError::user_text() const {
  // The lookup has no bounds check. With fewer than 19 rows the array would still compile and give
  // the last kinds empty texts.
  std::string text(wordings[static_cast<size_t>(kind)].user_text);
  // NotFound with the detail 42 gives "Entry '42' not found in cache." Braces within the detail
  // stay as they are.
  if (auto place = text.find("{}"); place != std::string::npos) text.replace(place, 2, detail);
  return text;
}

std::string CacheError::description() const {
  return std::string(wordings[static_cast<size_t>(kind)].description) + detail;
}

}  // namespace vostel::cache
