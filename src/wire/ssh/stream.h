#pragma once

#include <memory>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "rt/task.h"

namespace vostel::wire {

/// Why a stream of bytes ended or couldn't be opened.
struct StreamError {
  enum class Kind { refused, unreachable, timed_out, reset, closed, name_not_found, other };
  Kind kind;
  std::string reason;  ///< the system's text for the error
  operator Error() const { return {reason, reason}; }
};

/// Bytes in both directions: a TCP socket, a channel of an SSH connection, the pipes of a process. One task
/// may read while another writes; each may await from any executor and resumes there.
class ByteStream {
 public:
  virtual ~ByteStream() = default;

  /// Waits for bytes and returns their number; 0 once the other side has finished writing.
  virtual Task<Result<size_t, StreamError>> read_some(std::span<uint8_t> into) = 0;

  /// Returns once all bytes have been accepted. The caller must keep them alive until then.
  virtual Task<Result<void, StreamError>> write(ByteView bytes) = 0;

  /// Tells the other side that nothing more will be written. Reading is still possible.
  virtual Task<> finish_writing() = 0;

  /// Closes the stream immediately and ends pending calls. May be called on any thread, and more than once.
  virtual void close() = 0;
};

}  // namespace vostel::wire
