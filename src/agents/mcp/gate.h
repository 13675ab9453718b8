#pragma once

#include "agents/mcp/http.h"

namespace vostel::agents {

/// Refuses what doesn't come from an agent on this machine: other paths; any web page, which can't help
/// naming its origin; other names for this address, by which a page could pass for one of ours. Nothing when
/// the request may go on.
std::optional<HttpAnswer> check_request(const HttpHead& head, uint16_t port);

/// The access key that a request presents, if it does.
std::optional<std::string> read_bearer_token(const HttpHead& head);

/// The answer to every key that isn't good, whatever is wrong with it.
HttpAnswer unknown_key_answer();

}  // namespace vostel::agents
