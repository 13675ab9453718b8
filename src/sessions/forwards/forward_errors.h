#pragma once

#include <boost/system/error_code.hpp>

#include "wire/ssh/error.h"

/// The errors of forwards, for the user.
namespace vostel::sessions {

/// Describes why a local port can't be opened.
std::string describe_bind_error(uint16_t port, boost::system::error_code error);

/// Describes why a server didn't connect to the target, which is written as "db:5432".
std::string describe_channel_open_error(const wire::ssh::Error& error, std::string_view target);

}  // namespace vostel::sessions
