#pragma once

#include "bridge/commands.h"

namespace vostel::update {

/// To find out whether this program can be updated at all, a page calls update_verify_manifest_signature with
/// empty texts: an error says why it can't.
///
/// Requires the shared states Program, RunConfirmation and wire::web::HttpsClient.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::update
