/*
 * Makes text from a host fit to stand inside the program's own messages. The cleaning is done in
 * one place, which the functions for multi-line and for long texts call after their own
 * preparation. The explanation of a failed SFTP start then puts such text between quotation marks.
 */
#include "connect/host_words.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/text.h"
#include "vault/host_text.h"

namespace vostel::connect {
namespace {

// The listed characters are fillers and an empty Braille pattern: they show as blanks, but Unicode
// doesn't class them as white space.
bool looks_blank(UChar32 character) {
  constexpr std::u32string_view others = U"\u115F\u1160\u2800\u3164\uFFA0";
  return u_isUWhiteSpace(character) || others.contains(static_cast<char32_t>(character));
}

/// Removes the characters that change the direction of a text, which could hide what it says. Nor can the
/// text end its own quotation, or move away from it with blanks.
std::string contained(std::string_view text) {
  std::string left;
  for (int32_t at = 0, end = static_cast<int32_t>(text.size()); at < end;) {
    int32_t begin = at;
    UChar32 character;
    U8_NEXT(text.data(), at, end, character);
    auto is = [&](UProperty property) { return u_hasBinaryProperty(character, property); };
    bool after_space = left.ends_with(' ');
    // An invisible character after a space would otherwise separate it from the next blank, and
    // both would stay. Elsewhere these characters are kept, as some scripts and emoji need them.
    if (is(UCHAR_BIDI_CONTROL) || (after_space && is(UCHAR_DEFAULT_IGNORABLE_CODE_POINT))) continue;
    if (looks_blank(character))
      left += after_space ? "" : " ";
    else if (is(UCHAR_QUOTATION_MARK))
      left += '\'';
    else
      left += text.substr(begin, at - begin);
  }
  return left;
}

}  // namespace

std::string host_words(std::string_view words, size_t limit) {
  auto text = valid_text(std::string(words));
  // The limit is applied only after cleaning, so that removed characters don't use it up. The cut
  // can leave a space at the end, hence the second trim: "ab cd" with limit 3 gives "ab " and then
  // "ab".
  auto printable = contained(vault::printable_prefix(text, text.size()));
  auto first = vault::printable_prefix(trimmed(printable), limit);
  return std::string(trimmed(first));
}

std::string host_message(std::string words, size_t limit) {
  // Keeps the words of neighbouring lines apart. The two spaces from "\r\n" become one in
  // host_words.
  std::ranges::replace_if(words, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
  return host_words(words, limit);
}

std::string host_quote(const std::string& words) {
  constexpr size_t longest_part = 150;
  auto whole = host_message(words, words.size());
  if (whole.size() <= 2 * longest_part) return whole;
  // Sizes are in bytes here. Of 400 bytes, the tail starts at 250, or later if that is inside a
  // UTF-8 character: the loop skips continuation bytes.
  size_t end = whole.size() - longest_part;
  while ((whole[end] & 0xC0) == 0x80) ++end;
  return host_words(whole, longest_part) + " … " +
         host_words(std::string_view(whole).substr(end), longest_part);
}

std::string why_no_sftp(const wire::sftp::Failure& failure) {
  if (failure.kind != wire::sftp::Failure::Kind::printed) return failure.text();
  return fmt::format(
      "sftp-server did not start cleanly: the host printed \"{}\" first. Something on the host (a shell "
      "start-up file or a PAM module) writes to standard output.",
      host_message(failure.message, 120));
}

}  // namespace vostel::connect
