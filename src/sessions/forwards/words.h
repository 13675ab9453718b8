#pragma once

#include <boost/system/error_code.hpp>

#include "wire/ssh/error.h"

/// What the user is told when a forward doesn't work.
namespace vostel::sessions {

/// Why a port of this computer can't be listened on.
std::string describe_bind_error(uint16_t port, boost::system::error_code error);

/// Why a server has opened no channel to the target, which is written as "db:5432".
std::string describe_channel_open_error(const wire::ssh::Error& error, std::string_view target);

}  // namespace vostel::sessions
