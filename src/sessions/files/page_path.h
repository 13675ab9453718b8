#pragma once

#include <string>

#include "record/json.h"

namespace vostel::sessions {

/// Turns a name or a path into text for pages. Names on disk are bytes, which needn't be valid UTF-8: each
/// byte that isn't part of a character becomes U+10FF00 plus its value. So every name has exactly one text,
/// and from_page() restores its bytes.
std::string to_page(std::string_view bytes);
std::string from_page(std::string_view text);

/// A path in a page's commands and records. Names are bytes, and pages get them as text: each byte that isn't
/// valid UTF-8 becomes the character U+10FF00 plus its value. The code below uses only the bytes.
struct PagePath {
  static constexpr std::string_view typescript = "string";
  std::string bytes;

  /// Fails for a NUL character, since the system would ignore the rest of the path.
  static Result<PagePath> from_json(const json::value& value);
  json::value to_json() const { return json::string(to_page(bytes)); }
  bool operator==(const PagePath&) const = default;
};

}  // namespace vostel::sessions
