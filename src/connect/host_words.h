#pragma once

#include <string>

#include "wire/sftp/failure.h"

namespace vostel::connect {

/// Cleans a host's text for display: at most `limit` characters of valid text, without control characters,
/// and without white space at both ends.
std::string host_words(std::string_view words, size_t limit);

/// The same for a text of several lines, which become one.
std::string host_message(std::string words, size_t limit);

/// Describes why an SFTP client didn't start, for the user.
std::string why_no_sftp(const wire::sftp::Failure& failure);

}  // namespace vostel::connect
