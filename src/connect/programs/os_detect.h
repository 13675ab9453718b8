#pragma once

#include "record/record.h"
#include "vault/os_info.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// Detects a host's operating system; returns null if it's unknown. `session_id` is for the log. The
/// connection must outlive the task.
Task<Result<record::Nullable<vault::OsInfo>>> detect_os(wire::ssh::Connection& connection,
                                                        std::string session_id);

/// Reads the output of a POSIX host: os-release, a marker and "uname -sr".
std::optional<vault::OsInfo> parse_os_release(std::string_view output);
/// Reads the output of "ver" on Windows.
std::optional<vault::OsInfo> parse_windows_ver(std::string_view output);

}  // namespace vostel::connect
