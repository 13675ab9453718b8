#pragma once

#include <boost/json.hpp>
#include <string_view>

#include "base/result.h"
#include "base/secret.h"

namespace vostel {

namespace json = boost::json;

namespace record {

/// Returns storage for JSON that may have secrets in it. Its memory is wiped when it is freed.
json::storage_ptr wiped_storage();

/// Parses JSON from a page or a peer. If a key is repeated, its last value counts. The error never quotes the
/// text.
Result<json::value> parse(std::string_view text, json::storage_ptr storage = {});

/// Parses JSON that this program wrote to disk. Fails if a key is repeated.
Result<json::value> parse_strict(std::string_view text, json::storage_ptr storage = {});

/// Returns a value with secrets as compact JSON text. No copy of it stays in memory.
SecureString to_secret_text(const json::value& value);

/// Formats JSON for people and agents: one member or item per line, two spaces per level.
std::string indented(const json::value& value);

/// Returns the kind of a value for messages that must not show the value itself, such as "a string".
std::string_view kind_name(const json::value& value);

/// Returns a copy in which the members of all objects are sorted by the bytes of their keys.
json::value sorted(const json::value& value);

}  // namespace record
}  // namespace vostel
