#include "connect/host_words.h"

#include <unicode/unistr.h>

#include "base/text.h"
#include "vault/host_text.h"

namespace vostel::connect {

std::string valid_text(std::string_view bytes) {
  std::string text;
  return icu::UnicodeString::fromUTF8(bytes).toUTF8String(text);
}

std::string host_words(std::string_view words, size_t limit) {
  auto printable = vault::printable_prefix(valid_text(words), words.size());
  auto first = vault::printable_prefix(trimmed(printable), limit);
  return std::string(trimmed(first));
}

}  // namespace vostel::connect
