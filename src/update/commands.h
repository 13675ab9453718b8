#pragma once

#include "desk/commands.h"

namespace vostel::update {

/// A page that wants to know whether this program takes updates at all asks for the signature of nothing: an
/// error of update_verify_manifest_signature says why it doesn't.
///
/// Needs the shared states Program, RunConfirmation and platform::HttpsClient.
void add_commands(desk::Commands& commands);

}  // namespace vostel::update
