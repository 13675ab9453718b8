#pragma once

#include "record/record.h"
#include "vault/os_info.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// Asks a host which operating system it runs; nothing when it can't tell. `session_id` is for the log. The
/// connection outlives the task.
Task<Result<record::Nullable<vault::OsInfo>>> detect_os(wire::ssh::Connection& connection,
                                                        std::string session_id);

/// Reads what a POSIX host says of itself: os-release, a marker and "uname -sr".
std::optional<vault::OsInfo> parse_os_release(std::string_view output);
/// Reads what "ver" prints on Windows.
std::optional<vault::OsInfo> parse_windows_ver(std::string_view output);

}  // namespace vostel::connect
