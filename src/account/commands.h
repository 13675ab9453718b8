#pragma once

#include "bridge/commands.h"

namespace vostel::account {

/// Needs the shared states KeyManagerState, PendingExportKeyStore, cache::Cache, Keychain,
/// wire::web::HttpsClient and Service.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::account
