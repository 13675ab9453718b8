#pragma once

#include "desk/commands.h"

namespace vostel::keys {

/// Needs the shared states KeyManagerState, PendingExportKeyStore, cache::Cache, cache::Keychain and
/// net::HttpsClient.
void add_commands(desk::Commands& commands);

}  // namespace vostel::keys
