#pragma once

#include "desk/commands.h"

namespace vostel::account {

/// Needs the shared states KeyManagerState, PendingExportKeyStore, cache::Cache, Keychain,
/// platform::HttpsClient and Service.
void add_commands(desk::Commands& commands);

}  // namespace vostel::account
