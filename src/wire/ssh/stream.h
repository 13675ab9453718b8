#pragma once

#include <memory>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "rt/task.h"

namespace vostel::wire {

/// Why a stream of bytes ended or could not begin.
struct StreamError {
  enum class Kind { refused, unreachable, timed_out, reset, closed, name_not_found, other };
  Kind kind;
  std::string reason;  ///< the system's own words
  operator Error() const { return {reason, reason}; }
};

/// Bytes in both directions: a TCP socket, a channel of an SSH connection, the pipes of a process. One task
/// may read while another writes; each awaits from any executor and comes back there.
class ByteStream {
 public:
  virtual ~ByteStream() = default;

  /// Waits for bytes and gives how many came; 0 once the other side has said its last.
  virtual Task<Result<size_t, StreamError>> read_some(std::span<uint8_t> into) = 0;

  /// Ends when all bytes have been taken over. The caller keeps them alive until then.
  virtual Task<Result<void, StreamError>> write(ByteView bytes) = 0;

  /// Says that no more will be written. Reading goes on.
  virtual Task<> finish_writing() = 0;

  /// Ends everything at once, waits included; may be called from any thread, and again.
  virtual void close() = 0;
};

}  // namespace vostel::wire
