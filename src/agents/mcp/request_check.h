#pragma once

#include "agents/mcp/http.h"

namespace vostel::agents {

/// Rejects requests that don't come from an agent on this computer: requests for other paths, requests from
/// web pages (browsers always send their origin), and requests with another host name, which a page could
/// have pointed to this address. Returns nothing if the request may continue.
std::optional<HttpAnswer> check_request(const HttpHead& head, uint16_t port);

/// Returns the access key in a request, if there is one.
std::optional<std::string> read_bearer_token(const HttpHead& head);

/// The response to every invalid key. It doesn't say what is wrong with it.
HttpAnswer unknown_key_answer();

}  // namespace vostel::agents
