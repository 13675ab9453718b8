#include "sessions/files/page_path.h"

#include <unicode/utf8.h>

#include "record/record.h"

namespace vostel::sessions {
namespace {

// Bytes below 0x80 are always characters, so only the upper half of the range is ever used.
constexpr UChar32 first_stand_in = 0x10FF80, last_stand_in = 0x10FFFF, byte_zero = 0x10FF00;

bool stands_for_byte(UChar32 character) { return character >= first_stand_in && character <= last_stand_in; }

/// Calls `visit(character, bytes)` for each character, and for each byte that isn't part of one: then
/// `character` is negative.
template <class Visit>
void each_character(std::string_view text, Visit visit) {
  auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  for (size_t at = 0; at < text.size();) {
    size_t next = at;
    UChar32 character;
    U8_NEXT(bytes, next, text.size(), character);
    if (character < 0) next = at + 1;
    visit(character, text.substr(at, next - at));
    at = next;
  }
}

}  // namespace

std::string to_page(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  each_character(bytes, [&](UChar32 character, std::string_view own) {
    if (character >= 0 && !stands_for_byte(character)) {
      text += own;
      return;
    }
    for (uint8_t byte : own) {
      UChar32 stand_in = byte_zero + byte;
      char encoded[U8_MAX_LENGTH];
      size_t length = 0;
      U8_APPEND_UNSAFE(encoded, length, stand_in);
      text.append(encoded, length);
    }
  });
  return text;
}

std::string from_page(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  each_character(text, [&](UChar32 character, std::string_view own) {
    if (stands_for_byte(character))
      bytes += char(character - byte_zero);
    else
      bytes += own;
  });
  return bytes;
}

Result<PagePath> PagePath::from_json(const json::value& value) {
  auto text = TRY(record::from_json<std::string>(value));
  if (text.contains('\0')) return fail("invalid value: a path cannot contain a NUL character");
  return PagePath{from_page(text)};
}

}  // namespace vostel::sessions
