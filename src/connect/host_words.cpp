#include "connect/host_words.h"

#include <algorithm>

#include "base/text.h"
#include "vault/host_text.h"

namespace vostel::connect {

std::string host_words(std::string_view words, size_t limit) {
  auto printable = vault::printable_prefix(valid_text(std::string(words)), words.size());
  auto first = vault::printable_prefix(trimmed(printable), limit);
  return std::string(trimmed(first));
}

std::string host_message(std::string words, size_t limit) {
  std::ranges::replace_if(words, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
  auto both_blank = [](char left, char right) { return left == ' ' && right == ' '; };
  words.erase(std::ranges::unique(words, both_blank).begin(), words.end());
  return host_words(words, limit);
}

std::string why_no_sftp(const wire::sftp::Failure& failure) {
  if (failure.kind != wire::sftp::Failure::Kind::printed) return failure.text();
  return fmt::format(
      "sftp-server did not start cleanly: the host printed \"{}\" first. Something on the host (a shell "
      "start-up file or a PAM module) writes to standard output.",
      host_message(failure.message, 120));
}

}  // namespace vostel::connect
