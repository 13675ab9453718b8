/*
 * Decodes UTF-8 into code points with ICU and classifies them. words() runs over the result of
 * characters() and cuts where is_white_space() says so. The views that both return point into the
 * caller's text, which must outlive them. shortened() instead walks the bytes itself and returns a
 * copy.
 */
#include "agents/rules/characters.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <array>

namespace vostel::agents {
namespace {

struct Range {
  char32_t first, last;
};
/// In addition to white space: fillers, joiners, direction marks, variation selectors, tags.
constexpr auto unseen = std::to_array<Range>({
    {0xAD, 0xAD},       {0x34F, 0x34F},     {0x61C, 0x61C},     {0x115F, 0x1160},   {0x17B4, 0x17B5},
    {0x180B, 0x180F},   {0x200B, 0x200F},   {0x202A, 0x202E},   {0x2060, 0x206F},   {0x2800, 0x2800},
    {0x3164, 0x3164},   {0xFE00, 0xFE0F},   {0xFEFF, 0xFEFF},   {0xFFA0, 0xFFA0},   {0xFFF0, 0xFFFC},
    {0x13430, 0x1343F}, {0x16FE4, 0x16FE4}, {0x1BCA0, 0x1BCA3}, {0x1D159, 0x1D159}, {0x1D173, 0x1D17A},
    {0xE0000, 0xE0FFF},
});

}  // namespace

std::vector<Character> characters(std::string_view text) {
  std::vector<Character> found;
  found.reserve(text.size());
  for (int32_t at = 0, end = static_cast<int32_t>(text.size()); at < end;) {
    int32_t begin = at;
    UChar32 code;
    U8_NEXT(text.data(), at, end, code);
    // After a bad sequence, U8_NEXT may have passed several bytes. Going back to the second one
    // makes each invalid byte a character of its own: E2 82 41 gives U+FFFD, U+FFFD, "A".
    if (code < 0) at = begin + 1;
    auto bytes = text.substr(static_cast<size_t>(begin), static_cast<size_t>(at - begin));
    found.push_back({code < 0 ? 0xFFFD : static_cast<char32_t>(code), bytes});
  }
  return found;
}

std::vector<std::string_view> words(std::string_view text) {
  std::vector<std::string_view> found;
  bool inside = false;
  for (auto [code, bytes] : characters(text)) {
    if (is_white_space(code)) {
      inside = false;
    } else if (inside) {
      // The characters of a word are adjacent in the text, so a longer view from the same start
      // covers them without a copy.
      found.back() = {found.back().data(), found.back().size() + bytes.size()};
    } else {
      found.push_back(bytes);
      inside = true;
    }
  }
  return found;
}

std::string shortened(std::string_view text, size_t limit) {
  size_t count = 0, at = 0;
  for (; at < text.size() && count <= limit; ++count) {
    // Reached only if something follows the first `limit` characters: with 2, "abc" becomes "ab…",
    // while "ab" stays whole.
    if (count == limit) return std::string(text.substr(0, at)) + "…";
    for (++at; at < text.size() && (text[at] & 0xC0) == 0x80;) ++at;
  }
  return std::string(text);
}

bool is_white_space(char32_t character) { return u_isUWhiteSpace(static_cast<UChar32>(character)); }

bool is_combining_mark(char32_t character) {
  return (U_GET_GC_MASK(static_cast<UChar32>(character)) & U_GC_M_MASK) != 0;
}

bool is_control(char32_t character) { return character < 0x20 || (character >= 0x7F && character < 0xA0); }

bool is_invisible(char32_t character) {
  if (character == ' ' || character == '\t' || character == '\n' || character == '\r') return false;
  // The four usual ones have returned already, so this catches others such as the no-break space.
  if (is_white_space(character)) return true;
  return std::ranges::any_of(
      unseen, [&](Range range) { return character >= range.first && character <= range.last; });
}

}  // namespace vostel::agents
