#pragma once

#include <sys/types.h>

namespace vostel::desk {

/// Keeps the memory of this process, and of those that it starts from now on, out of core dumps: it holds
/// passwords, also where nobody can wipe them.
void forbid_core_dumps();

/// Gives a process the limit back that forbid_core_dumps() has found. For programs that the user has asked
/// for.
void allow_core_dumps(pid_t process);

}  // namespace vostel::desk
