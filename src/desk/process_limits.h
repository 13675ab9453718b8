#pragma once

#include <sys/types.h>

namespace vostel::desk {

/// Sets the limits of this process, and of those that it starts from now on:
/// - It writes no core dumps. Its memory contains passwords, partly in places that can't be wiped.
/// - It may open many files at once, because each forwarded connection needs some.
void set_process_limits();

/// Restores the limits from before set_process_limits() for a process. For programs that the user has
/// started.
void restore_process_limits(pid_t process);

}  // namespace vostel::desk
