/*
 * Reads a colour from a JSON string, list or object. Strings are turned into bytes first, so that
 * they share the length check and the default alpha of 255 with lists.
 */
#include "base/encoding.h"
#include "desk/desk.h"

namespace vostel::desk {
namespace {

struct Parts {
  uint8_t red, green, blue;
  std::optional<uint8_t> alpha;
};
BOOST_DESCRIBE_STRUCT(Parts, (), (red, green, blue, alpha))

Result<Colour> of_bytes(const Bytes& bytes) {
  if (bytes.size() != 3 && bytes.size() != 4)
    return fail("invalid value: expected a color with 3 or 4 numbers");
  return Colour{bytes[0], bytes[1], bytes[2], bytes.size() == 4 ? bytes[3] : uint8_t{255}};
}

Result<Colour> of_text(std::string_view text) {
  // min() keeps substr() in range for an empty text, which the check for "#" then rejects.
  auto digits = std::string(text.substr(std::min<size_t>(1, text.size())));
  // "#abc" becomes "aabbcc", which gives 170, 187, 204 and alpha 255.
  if (digits.size() == 3) {
    std::string doubled;
    for (char digit : digits) doubled.append(2, digit);
    digits = doubled;
  }
  auto bytes = from_hex(digits);
  if (!text.starts_with('#') || !bytes) return fail("invalid value: expected a color such as #aabbcc");
  return of_bytes(*bytes);
}

}  // namespace

Result<Colour> Colour::from_json(const json::value& value) {
  if (value.is_string()) return of_text(value.get_string());
  if (value.is_array()) return of_bytes(TRY(record::from_json<Bytes>(value)));
  auto parts = TRY(record::from_json<Parts>(value));
  return Colour{parts.red, parts.green, parts.blue, parts.alpha.value_or(255)};
}

}  // namespace vostel::desk
