#pragma once

#include <string>

#include "wire/sftp/failure.h"

namespace vostel::connect {

/// Cleans a host's text for display: at most `limit` characters of valid text, without control characters or
/// those that change its direction, and without white space at both ends. Between words there is one space,
/// and all quotation marks are "'".
std::string host_words(std::string_view words, size_t limit);

/// The same for a text of several lines, which become one.
std::string host_message(std::string words, size_t limit);

/// The same for an error text. A long text keeps its beginning and its end, where the reason often is.
std::string host_quote(const std::string& words);

/// Describes why an SFTP client didn't start, for the user.
std::string why_no_sftp(const wire::sftp::Failure& failure);

}  // namespace vostel::connect
