#pragma once

#include <string>

#include "record/json.h"

namespace vostel::sessions {

/// A name or a path as text for pages. File systems have bytes, most of them UTF-8 but none sure to be: each
/// byte that belongs to no character becomes U+10FF00 plus its value. So every name has one text, and the way
/// back is exact.
std::string to_page(std::string_view bytes);
std::string from_page(std::string_view text);

/// A path that crosses between pages and the back end; below commands and records there are only its bytes.
struct PagePath {
  static constexpr std::string_view typescript = "string";
  std::string bytes;

  /// Refuses NUL, at which the system would cut the path off.
  static Result<PagePath> from_json(const json::value& value);
  json::value to_json() const { return json::string(to_page(bytes)); }
  bool operator==(const PagePath&) const = default;
};

}  // namespace vostel::sessions
