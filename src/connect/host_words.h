#pragma once

#include <string>

namespace vostel::connect {

/// Cleans a host's text for display: at most `limit` characters of valid text, without control characters,
/// and without white space at both ends.
std::string host_words(std::string_view words, size_t limit);

}  // namespace vostel::connect
