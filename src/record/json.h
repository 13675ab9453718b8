#pragma once

#include <boost/json.hpp>
#include <string_view>

#include "base/result.h"

namespace vostel {

namespace json = boost::json;

namespace record {

/// Memory for JSON that may hold secrets: everything is wiped when it is given back.
json::storage_ptr wiped_storage();

/// Parses what a page or a peer sent. A key written twice keeps its last value. The error never quotes the
/// text.
Result<json::value> parse(std::string_view text, json::storage_ptr storage = {});

/// Parses what this program once wrote to disk: keys written twice are an error too.
Result<json::value> parse_strict(std::string_view text, json::storage_ptr storage = {});

/// "a string", "an integer", …: how messages name the kind of a value without showing it.
std::string_view kind_name(const json::value& value);

/// Sorts the members of all objects in it by the bytes of their keys.
json::value sorted(const json::value& value);

}  // namespace record
}  // namespace vostel
