#pragma once

#include "desk/commands.h"

/// What pages ask the servers of the accounts. Pages never hold a session token: it is put on their requests
/// and taken off the answers here, and goes to no server but the account's own.
namespace vostel::account {

/// Needs the states SessionTokens and WebSockets of a scope, and what the account's commands need.
void add_proxy_commands(desk::Commands& commands);

}  // namespace vostel::account
