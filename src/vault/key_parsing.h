#pragma once

#include <vector>

#include "vault/vault_manager.h"

namespace vostel::vault {

/// A key that is to be read ahead of use, so that no connection has to wait for its passphrase to be worked
/// in.
struct KeyToParse {
  std::string entry_id;
  SharedPayload payload;  ///< an SSH key with a private key
  bool of_team;
  VaultManagerState::Parsing parsing;  ///< ends with this key, whether it could be read or not
};

/// Reads keys in the background, a few at a time, and puts them into the vault. One that can't be read is
/// left to whoever needs it.
void parse_in_background(account::Scope& scope, VaultManagerState& vault, std::vector<KeyToParse> keys);

}  // namespace vostel::vault
