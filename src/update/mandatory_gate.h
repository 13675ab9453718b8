#pragma once

#include "base/file.h"
#include "rt/task.h"
#include "update/state_file.h"

namespace vostel::update {

/// Holds new work up when an update is due that would cut it off:
///
///     CO_TRY(co_await gate.check_mandatory_update_gate("SSH session"));
///
/// The pages schedule updates, and it reads what they have saved. What it can't read holds up nothing.
class MandatoryGate {
 public:
  /// `running` is the version of this program.
  MandatoryGate(const fs::path& data_folder, std::string running)
      : file_(data_folder / state_file_name), running_(std::move(running)) {}

  /// `work` is what is about to begin. The error is a sentence for the user.
  Task<Result<void>> check_mandatory_update_gate(std::string work) const;

 private:
  fs::path file_;
  std::string running_;
};

}  // namespace vostel::update
