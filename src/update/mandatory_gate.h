#pragma once

#include "base/file.h"
#include "rt/task.h"
#include "update/program.h"

namespace vostel::update {

/// Holds new work up when an update is due that would cut it off:
///
///     CO_TRY(co_await gate.check_mandatory_update_gate("SSH session"));
///
/// The pages schedule updates, and it reads what they have saved. What it can't read holds up nothing, and
/// neither does an update that this program can't take.
class MandatoryGate {
 public:
  explicit MandatoryGate(const Program& program) : program_(program) {}

  /// `work` is what is about to begin. The error is a sentence for the user.
  Task<Result<void>> check_mandatory_update_gate(std::string work) const;

 private:
  const Program& program_;
};

}  // namespace vostel::update
