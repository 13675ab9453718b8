#pragma once

#include <string>

namespace vostel::connect {

/// What a host has written, fit to be shown: at most `limit` characters of valid text, without control
/// characters and without white space at both ends.
std::string host_words(std::string_view words, size_t limit);

}  // namespace vostel::connect
