/*
 * Answers two questions about a person's keys before they are relied on: whether the log vouches
 * for a key, and whether there is a signed key list to read.
 */
#include "people/teams/person_check.h"

#include <fmt/format.h>

namespace vostel::people {

// Kinds other than these two count as not in the log, including one that is added later.
bool is_in_log(const KeyConfirmation& confirmation) {
  return confirmation.kind == KeyConfirmation::Kind::kept ||
         confirmation.kind == KeyConfirmation::Kind::waiting;
}

Result<crypto::CheckedKeyList> require_key_list(const std::optional<crypto::SignedKeyList>& list,
                                                const std::string& person_id) {
  if (!list)
    return fail(
        fmt::format("The server has no signed key list for {}, so the team key was not shared with them. "
                    "Ask them to open vostel once, then try again.",
                    person_id));
  return crypto::parse_signed_key_list(*list, person_id);
}

}  // namespace vostel::people
