#include "connect/host_words.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/text.h"
#include "vault/host_text.h"

namespace vostel::connect {
namespace {

/// Removes the characters that change the direction of a text, which could hide what it says.
std::string without_directions(std::string_view text) {
  std::string left;
  for (int32_t at = 0, end = static_cast<int32_t>(text.size()); at < end;) {
    int32_t begin = at;
    UChar32 character;
    U8_NEXT(text.data(), at, end, character);
    if (!u_hasBinaryProperty(character, UCHAR_BIDI_CONTROL)) left += text.substr(begin, at - begin);
  }
  return left;
}

}  // namespace

std::string host_words(std::string_view words, size_t limit) {
  auto text = without_directions(valid_text(std::string(words)));
  auto printable = vault::printable_prefix(text, text.size());
  auto first = vault::printable_prefix(trimmed(printable), limit);
  return std::string(trimmed(first));
}

std::string host_message(std::string words, size_t limit) {
  std::ranges::replace_if(words, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
  auto both_blank = [](char left, char right) { return left == ' ' && right == ' '; };
  words.erase(std::ranges::unique(words, both_blank).begin(), words.end());
  return host_words(words, limit);
}

std::string host_quote(const std::string& words) {
  constexpr size_t longest_part = 150;
  auto whole = host_message(words, words.size());
  if (whole.size() <= 2 * longest_part) return whole;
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
