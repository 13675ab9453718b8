#pragma once

#include "desk/commands.h"

namespace vostel::accounts {

/// Needs the shared states keys::KeyManagerState, keys::PendingExportKeyStore, cache::Cache, cache::Keychain,
/// net::HttpsClient and Service.
void add_commands(desk::Commands& commands);

}  // namespace vostel::accounts
