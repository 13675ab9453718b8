/*
 * Checks, repairs, measures and normalizes UTF-8 text, mostly with ICU. The functions keep no
 * state between calls. Where ICU reports an error, lower_case() and decomposed() return the input
 * unchanged, so a caller can't tell a failure from text that needed no change.
 */
#include "base/text.h"

#include <unicode/unistr.h>

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>

namespace vostel {

bool is_utf8(ByteView bytes) {
  for (size_t at = 0; at < bytes.size();) {
    UChar32 character;
    // Moves `at` past the character, and sets `character` to a negative value if the bytes are
    // malformed.
    U8_NEXT(bytes.data(), at, bytes.size(), character);
    if (character < 0) return false;
  }
  return true;
}

std::string valid_text(std::string bytes) {
  if (is_utf8(as_bytes(bytes))) return bytes;
  std::string text;
  return icu::UnicodeString::fromUTF8(bytes).toUTF8String(text);
}

size_t count_characters(std::string_view utf8) {
  // Continuation bytes have the form 10xxxxxx and are skipped. "é" as C3 A9 counts as one, but as
  // "e" with a combining accent it counts as two.
  auto begins_character = [](char byte) { return (byte & 0xC0) != 0x80; };
  return static_cast<size_t>(std::ranges::count_if(utf8, begins_character));
}

bool is_url_safe(std::string_view text) {
  return std::ranges::all_of(text, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
  });
}

std::string_view trimmed(std::string_view text) {
  auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  UChar32 character;
  int32_t begin = 0, end = static_cast<int32_t>(text.size());
  // `next` runs ahead, and `begin` follows only if the character was white space. Malformed bytes
  // give a negative value, which isn't white space, so they stay.
  for (int32_t next = begin; begin < end; begin = next) {
    U8_NEXT(bytes, next, end, character);
    if (!u_isUWhiteSpace(character)) break;
  }
  // Stops at `begin`, so text of nothing but white space gives an empty view. The result points
  // into the caller's memory and must not outlive it.
  for (int32_t next = end; end > begin; end = next) {
    U8_PREV(bytes, begin, next, character);
    if (!u_isUWhiteSpace(character)) break;
  }
  return text.substr(begin, end - begin);
}

std::string lower_case(std::string_view text) {
  std::string result;
  if (std::ranges::all_of(text, [](char c) { return uint8_t(c) < 0x80; })) {  // much faster
    std::ranges::transform(text, std::back_inserter(result), ascii_lower);
    return result;
  }
  UErrorCode status = U_ZERO_ERROR;
  icu::StringByteSink<std::string> sink(&result);
  icu::CaseMap::utf8ToLower("", 0, text, sink, nullptr, status);
  return U_SUCCESS(status) ? result : std::string(text);
}

std::string decomposed(std::string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  std::string result;
  result.reserve(text.size());  // ASCII text doesn't grow, so no copy of a secret is left behind
  icu::StringByteSink<std::string> sink(&result);
  auto* form = icu::Normalizer2::getNFKDInstance(status);
  // Compatibility forms are replaced too: the single character "ﬁ" becomes the two letters "fi".
  if (U_SUCCESS(status)) form->normalizeUTF8(0, text, sink, nullptr, status);
  return U_SUCCESS(status) ? result : std::string(text);
}

}  // namespace vostel
