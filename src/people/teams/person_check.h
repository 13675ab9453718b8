#pragma once

#include <functional>

#include "people/transparency/lookup.h"
#include "rt/task.h"

namespace vostel::people {

/// What teams and sharing ask of key transparency, see KeyTransparency::confirm_person_keys(). `account` is
/// who asks.
struct PersonCheck {
  std::function<Task<Result<KeyConfirmation>>(std::string account, ServedPerson person, ServedKey key)>
      confirm;
};

/// Whether the log holds the key, or has promised to. Some callers go on with nothing less.
bool is_in_log(const KeyConfirmation& confirmation);

/// What a person has signed as their keys. Nobody gets a team's key on the server's word alone: a person
/// without a list is refused by name.
Result<crypto::CheckedKeyList> require_key_list(const std::optional<crypto::SignedKeyList>& list,
                                                const std::string& person_id);

}  // namespace vostel::people
