#pragma once

#include "wire/sftp/pace.h"
#include "wire/sftp/session.h"

namespace vostel::wire::sftp {

/// Sends the pieces of a file without waiting for each answer. Used only by the writer's task, except for the
/// answers, which arrive on the strand.
class WriteBehind : public std::enable_shared_from_this<WriteBehind> {
 public:
  /// `in_turn` sends each piece only after the answer to the one before, so that appended pieces keep their
  /// order even if the server handles several requests at once.
  WriteBehind(std::shared_ptr<Handle> handle, bool in_turn);

  /// Before the first write.
  void begin_at(uint64_t offset) { offset_ = offset; }

  static Task<Result<void, Failure>> write(std::shared_ptr<WriteBehind> self, ByteView bytes);

  /// How many bytes write() has accepted.
  uint64_t written() const { return offset_; }

  /// Waits for all answers, or for the first failure.
  static Task<Result<void, Failure>> settle(std::shared_ptr<WriteBehind> self);

 private:
  /// How many of these bytes may go out as the next piece; 0 while too many are unanswered.
  Result<size_t, Failure> reserve(size_t bytes);
  void answered(size_t size, std::chrono::steady_clock::time_point sent, Result<Packet, Failure> answer);

  std::shared_ptr<Handle> handle_;
  uint64_t offset_ = 0;
  bool in_turn_;
  std::shared_ptr<Buffers> buffers_ = std::make_shared<Buffers>();

  std::mutex guard_;  // guards the next four
  Pace pace_;
  uint64_t window_;  ///< the most bytes that may be unanswered
  size_t unanswered_ = 0;
  std::optional<Failure> failure_;
  rt::Bell answer_;
};

}  // namespace vostel::wire::sftp
