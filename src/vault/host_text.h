#pragma once

#include <string>

namespace vostel::vault {

/// Normalizes a name for comparison: no white space at either end, A to Z in lower case.
std::string normalized(std::string_view name);

/// Names a server by where it is reached: "box-7:22".
std::string host_port_key(std::string_view hostname, uint16_t port);

/// Returns at most `limit` characters of a server's text, without control characters.
std::string printable_prefix(std::string_view text, size_t limit);

}  // namespace vostel::vault
