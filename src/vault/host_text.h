#pragma once

#include <string>

namespace vostel::vault {

/// A name that people and servers write in many ways, in the one way that is compared: without white space at
/// both ends, A to Z in lower case.
std::string normalized(std::string_view name);

/// Names a server by where it is reached: "box-7:22".
std::string host_port_key(std::string_view hostname, uint16_t port);

/// At most `limit` characters of what a server wrote, without its control characters.
std::string printable_prefix(std::string_view text, size_t limit);

}  // namespace vostel::vault
