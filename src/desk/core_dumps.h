#pragma once

#include <sys/types.h>

namespace vostel::desk {

/// Prevents core dumps of this process, and of those that it starts from now on. Their memory contains
/// passwords, partly in places that can't be wiped.
void forbid_core_dumps();

/// Restores the limit from before forbid_core_dumps() for a process. For programs that the user has started.
void allow_core_dumps(pid_t process);

}  // namespace vostel::desk
