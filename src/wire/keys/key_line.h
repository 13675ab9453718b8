#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "wire/keys/key_error.h"

namespace vostel::wire {

/// The parts of a line as in OpenSSH's `.pub` files, the base64 decoded.
struct KeyLine {
  std::string_view algorithm;
  Bytes blob;
  std::string comment;
};

Result<KeyLine, KeyError> split_key_line(std::string_view line);
std::string join_key_line(std::string_view algorithm, ByteView blob, std::string_view comment);

inline std::string_view trim(std::string_view text) {
  constexpr std::string_view space = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(space), text.size()));
  return text.substr(0, text.find_last_not_of(space) + 1);
}

}  // namespace vostel::wire
