/*
 * Turns bytes into valid, trimmed text of limited length.
 */
#include "ssh/host_words.h"

#include <unicode/unistr.h>

#include "crypto/text.h"
#include "hosts/text.h"

namespace vostel::ssh {

std::string valid_text(std::string_view bytes) {
  std::string text;
  // ICU puts U+FFFD in place of invalid bytes.
  return icu::UnicodeString::fromUTF8(bytes).toUTF8String(text);
}

std::string host_words(std::string_view words, size_t limit) {
  auto printable = hosts::printable_prefix(valid_text(words), words.size());
  auto first = hosts::printable_prefix(crypto::trimmed(printable), limit);
  // The cut at `limit` can leave a space at the end.
  return std::string(crypto::trimmed(first));
}

}  // namespace vostel::ssh
