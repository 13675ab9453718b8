#pragma once

#include <functional>
#include <string>

#include "rt/task.h"

namespace vostel::ssh {

/// Asked before new work begins, as "SSH session". Refuses, with a sentence for the user, when an update is
/// due that would cut it off. Whoever knows of updates registers here; until then everything may begin.
struct UpdateGate {
  std::function<Task<Result<void>>(std::string work)> ask;

  Task<Result<void>> check_mandatory_update_gate(std::string work) const {
    if (ask) co_return co_await ask(std::move(work));
    co_return Result<void>();
  }
};

}  // namespace vostel::ssh
