#pragma once

#include <optional>

#include "update/rollback.h"

namespace vostel::update {

/// Notices that a new release doesn't get going on this machine. The start of the program asks here first,
/// before anything that might crash:
///
///     if (auto plan = crash_guard_check(program); plan && rt::run(crash_guard_rollback(program, https,
///     *plan)))
///       restart();
///
/// Counts this start. When the last three of this version ended too early, and everything speaks for the
/// release before it, gives the way back there. Blocks.
std::optional<RollbackPlan> crash_guard_check(const Program& program);

}  // namespace vostel::update
