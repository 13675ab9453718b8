#include "vault/entry.h"

namespace vostel::vault {

std::string in_log(const std::optional<std::string>& team_id) {
  return team_id && !team_id->empty() ? fmt::format("Some(\"{}\")", *team_id) : "None";
}

}  // namespace vostel::vault
