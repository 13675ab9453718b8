#pragma once

#include <functional>

#include "people/transparency/lookup.h"
#include "rt/task.h"

namespace vostel::people {

/// Checks other people's keys for teams and sharing, see KeyTransparency::confirm_person_keys(). `account` is
/// the account that asks.
struct PersonCheck {
  std::function<Task<Result<KeyConfirmation>>(std::string account, ServedPerson person, ServedKey key)>
      confirm;
};

/// Whether the log contains the key or has promised to add it. Some callers require this.
bool is_in_log(const KeyConfirmation& confirmation);

/// Returns the keys that a person has signed. A team's key is never sealed for a key that only the server
/// vouches for: if the person has no list, this fails with their name.
Result<crypto::CheckedKeyList> require_key_list(const std::optional<crypto::SignedKeyList>& list,
                                                const std::string& person_id);

}  // namespace vostel::people
