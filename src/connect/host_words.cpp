#include "connect/host_words.h"

#include "base/text.h"
#include "vault/host_text.h"

namespace vostel::connect {

std::string host_words(std::string_view words, size_t limit) {
  auto printable = vault::printable_prefix(valid_text(std::string(words)), words.size());
  auto first = vault::printable_prefix(trimmed(printable), limit);
  return std::string(trimmed(first));
}

}  // namespace vostel::connect
