#include "vault/entry.h"

#include <algorithm>

namespace vostel::vault {

bool is_portable(std::string_view kind) {
  auto kinds = texts_of(PortableKind());
  return std::ranges::count(kinds, kind) > 0;
}

std::string in_log(const std::optional<std::string>& team_id) {
  return team_id && !team_id->empty() ? fmt::format("Some(\"{}\")", *team_id) : "None";
}

}  // namespace vostel::vault
