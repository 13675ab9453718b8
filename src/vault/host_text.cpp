#include "vault/host_text.h"

#include <fmt/format.h>

#include "base/text.h"

namespace vostel::vault {

std::string normalized(std::string_view name) {
  std::string text(trimmed(name));
  std::ranges::transform(text, text.begin(), ascii_lower);
  return text;
}

std::string host_port_key(std::string_view hostname, uint16_t port) {
  return fmt::format("{}:{}", normalized(hostname), port);
}

std::string printable_prefix(std::string_view text, size_t limit) {
  std::string prefix;
  for (size_t begin = 0, end, count = 0; begin < text.size() && count < limit; begin = end) {
    auto byte = [&](size_t at) { return static_cast<uint8_t>(text[at]); };
    for (end = begin + 1; end < text.size() && (byte(end) & 0xC0) == 0x80;) ++end;
    auto character = text.substr(begin, end - begin);
    bool is_control = byte(begin) < 0x20 || byte(begin) == 0x7F ||
                      (character.size() == 2 && byte(begin) == 0xC2 && byte(begin + 1) < 0xA0);
    if (is_control) continue;
    prefix += character;
    ++count;
  }
  return prefix;
}

}  // namespace vostel::vault
