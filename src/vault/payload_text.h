#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "record/json.h"
#include "vault/vault_error.h"

/// The JSON text that an entry's payload is.
namespace vostel::vault {

/// Reads an opened payload into memory that is wiped when it is freed.
Result<json::value, VaultError> read_payload(ByteView payload);

/// Returns the type that a payload names. Empty if it names none, or isn't JSON.
std::string payload_type(std::string_view payload);

/// Writes a payload as all devices do: compact, with the members of every object sorted by their keys' bytes.
/// Unknown members are kept, and integers stay integers.
SecureString write_payload(const json::value& payload);

/// Replaces members of an opened payload. `updates` is a JSON object.
Result<SecureString> merge_payload_updates(ByteView payload, std::string_view updates);

/// Reads a payload's members by their keys. An optional member of an unexpected type counts as absent, as
/// other versions may write it differently.
class PayloadMembers {
 public:
  /// A value that isn't an object has no members.
  explicit PayloadMembers(const json::value& payload) : members_(payload.if_object()) {}

  std::optional<std::string> text(std::string_view key) const;
  std::optional<SecureString> secret(std::string_view key) const;
  std::optional<int64_t> integer(std::string_view key) const;
  std::optional<std::vector<std::string>> texts(std::string_view key) const;  ///< an array's strings
  bool is_true(std::string_view key) const;
  std::optional<std::string> icon() const;  ///< only a well-formed icon id

  /// The same for required members: fails with the member's name.
  Result<std::string, VaultError> required_text(std::string_view key) const;
  Result<int64_t, VaultError> required_integer(std::string_view key) const;

  const json::value* find(std::string_view key) const {
    return members_ ? members_->if_contains(key) : nullptr;
  }

 private:
  const json::object* members_;
};

/// 1 to 64 characters of a-z, 0-9, ".", "_", ":" and "-".
bool is_icon_id(std::string_view text);

std::unexpected<VaultError> missing_field(std::string_view key);

}  // namespace vostel::vault
