#pragma once

#include <vector>

#include "vault/vault_manager.h"

namespace vostel::vault {

/// A key to read ahead of use, so that no connection has to wait for the key derivation.
struct KeyToParse {
  std::string entry_id;
  SharedPayload payload;  ///< an SSH key with a private key
  bool of_team;
  VaultManagerState::Parsing parsing;  ///< ends when this key has been read or has failed
};

/// Reads keys in the background, a few at a time, and stores them in the vault. Those that someone waits for
/// come first. A key that can't be read is
/// tried again on first use.
void parse_in_background(account::Scope& scope, VaultManagerState& vault, std::vector<KeyToParse> keys);

}  // namespace vostel::vault
