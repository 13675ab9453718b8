/*
 * Turns a decrypted payload into JSON and back, and reads single members out of it. Parsing uses
 * storage from record::wiped_storage(), and writing goes through write_payload(), which sorts the
 * members first. An update passes both: merge_payload_updates() parses the payload and the
 * changes, lays one over the other and writes the result. PayloadMembers keeps only a pointer into
 * the parsed value, so that value must outlive it. Its optional getters return nothing for a wrong
 * type, and the required ones turn that into a MissingField error.
 */
#include "vault/payload_text.h"

#include <algorithm>

#include "base/text.h"

namespace vostel::vault {

using Kind = VaultError::Kind;

Result<json::value, VaultError> read_payload(ByteView payload) {
  auto invalid = [](std::string reason) {
    return std::unexpected(VaultError{Kind::InvalidPayload, std::move(reason)});
  };
  if (!is_utf8(payload)) return invalid("Invalid UTF-8 in decrypted payload");
  auto value = record::parse(as_text(payload), record::wiped_storage());
  if (!value) return invalid("Failed to parse payload JSON: " + value.error().text);
  return std::move(*value);
}

// Broken JSON, a value that is no object and a "type" that is no string all give the same empty
// text, so callers can't tell them apart.
std::string payload_type(std::string_view payload) {
  auto value = record::parse(payload, record::wiped_storage());
  return value ? PayloadMembers(*value).text("type").value_or("") : "";
}

SecureString write_payload(const json::value& payload) {
  return record::to_secret_text(record::sorted(payload));
}

Result<SecureString> merge_payload_updates(ByteView payload, std::string_view updates) {
  if (!is_utf8(payload)) return fail("Decrypted payload is not valid UTF-8");
  // `what` names the side that failed, as both texts go through the same checks. Anything but an
  // object is refused, because get_object() is called on both results below.
  auto read = [](std::string_view text, std::string_view what) -> Result<json::value> {
    auto value = record::parse(text, record::wiped_storage());
    if (value && value->is_object()) return std::move(*value);
    return fail(
        fmt::format("Failed to parse {}: {}", what,
                    value ? fmt::format("{} is no object", record::kind_name(*value)) : value.error().text));
  };
  auto current = TRY(read(as_text(payload), "current payload"));
  auto changed = TRY(read(updates, "updates"));
  // The merge is shallow: {"a":1,"b":{"x":1}} with the updates {"b":{"y":2}} becomes
  // {"a":1,"b":{"y":2}}. A null in the updates is stored as null and doesn't remove the member.
  for (auto& [key, value] : changed.get_object()) current.get_object().insert_or_assign(key, value);
  return write_payload(current);
}

std::optional<std::string> PayloadMembers::text(std::string_view key) const {
  auto* value = find(key);
  if (!value || !value->is_string()) return {};
  return std::string(value->get_string());
}

std::optional<SecureString> PayloadMembers::secret(std::string_view key) const {
  auto* value = find(key);
  if (!value || !value->is_string()) return {};
  return SecureString::copy_of(value->get_string());
}

std::optional<int64_t> PayloadMembers::integer(std::string_view key) const {
  auto* value = find(key);
  if (!value || !value->is_int64()) return {};  // a value that only fits an unsigned integer is out of range
  return value->get_int64();
}

// Items that aren't strings are dropped: ["a",1,"b"] gives "a" and "b". An empty array gives an
// empty vector, while a missing one gives nothing.
std::optional<std::vector<std::string>> PayloadMembers::texts(std::string_view key) const {
  auto* value = find(key);
  if (!value || !value->is_array()) return {};
  std::vector<std::string> found;
  for (auto& item : value->get_array())
    if (item.is_string()) found.emplace_back(item.get_string());
  return found;
}

bool PayloadMembers::is_true(std::string_view key) const {
  auto* value = find(key);
  return value && value->is_bool() && value->get_bool();
}

std::optional<std::string> PayloadMembers::icon() const {
  auto id = text("icon");
  if (!id || !is_icon_id(*id)) return {};
  return id;
}

// A member of the wrong type is reported as missing too, since text() doesn't distinguish the two.
Result<std::string, VaultError> PayloadMembers::required_text(std::string_view key) const {
  if (auto found = text(key)) return std::move(*found);
  return missing_field(key);
}

Result<int64_t, VaultError> PayloadMembers::required_integer(std::string_view key) const {
  if (auto found = integer(key)) return *found;
  return missing_field(key);
}

// The size is in bytes, which equals characters here because only ASCII passes. Capital letters
// are refused.
bool is_icon_id(std::string_view text) {
  return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || std::string_view("._:-").contains(c);
  });
}

std::unexpected<VaultError> missing_field(std::string_view key) {
  return std::unexpected(VaultError{Kind::MissingField, std::string(key)});
}

}  // namespace vostel::vault
