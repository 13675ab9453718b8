#pragma once

#include "bridge/commands.h"

/// Requests of pages to the servers of the accounts. Pages never get a session token: the back end adds it to
/// their requests, removes it from the responses, and sends it only to the account's own server.
namespace vostel::account {

/// Requires the states ServerSessions and WebSockets of a scope, and those that the account's commands
/// require.
void add_proxy_commands(bridge::Commands& commands);

}  // namespace vostel::account
