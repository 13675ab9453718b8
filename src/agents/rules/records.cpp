/*
 * Reads ids from a JSON list of strings; duplicates collapse into one.
 */
#include "agents/rules/records.h"

namespace vostel::agents {

Result<Ids> Ids::from_json(const json::value& value) {
  auto list = TRY(record::from_json<std::vector<std::string>>(value));
  return Ids(list.begin(), list.end());
}

}  // namespace vostel::agents
