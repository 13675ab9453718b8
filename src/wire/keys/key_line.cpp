/*
 * Splits a public key line into algorithm, decoded blob and comment, and joins them again.
 */
#include "wire/keys/key_line.h"

#include <fmt/format.h>

#include "base/encoding.h"

namespace vostel::wire {

// The returned algorithm points into the caller's line, and it isn't compared with the type inside
// the blob.
Result<KeyLine, KeyError> split_key_line(std::string_view line) {
  auto word = [&] {
    size_t end = std::min(line.find_first_of(" \t"), line.size());
    std::string_view first = line.substr(0, end);
    // Trimming the rest lets several blanks separate two words.
    line = trim(line.substr(end));
    return first;
  };
  // Trimmed first, so that a line end after the key is accepted and one inside it is not.
  line = trim(line);
  if (line.find_first_of("\r\n") != line.npos)
    return fail(KeyError::Kind::malformed, "A public key must be a single line of text.");
  std::string_view algorithm = word(), base64 = word();
  auto blob = from_base64(base64);
  if (!blob || blob->empty())
    return fail(KeyError::Kind::malformed, "This is not a public key in OpenSSH format.");
  return KeyLine{algorithm, std::move(*blob), std::string(line)};
}

std::string join_key_line(std::string_view algorithm, ByteView blob, std::string_view comment) {
  return fmt::format("{} {}{}{}", algorithm, to_base64(blob), comment.empty() ? "" : " ", comment);
}

}  // namespace vostel::wire
