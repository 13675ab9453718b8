#pragma once

#include <optional>

#include "update/rollback.h"

namespace vostel::update {

/// Detects that a new release keeps crashing on this computer. The program calls this when it starts, before
/// anything that might crash:
///
///     if (auto plan = crash_guard_check(program); plan && rt::run(crash_guard_rollback(program, https,
///     *plan)))
///       restart();
///
/// Counts this start. If the last three runs of this version ended too early, and a rollback to the previous
/// release is allowed, returns the plan for it. Blocks.
std::optional<RollbackPlan> crash_guard_check(const Program& program);

}  // namespace vostel::update
