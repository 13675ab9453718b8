#pragma once

#include "crypto/hash.h"
#include "rt/signal.h"
#include "sessions/files/progress.h"
#include "wire/sftp/file.h"

namespace vostel::sessions {

/// The checksum of an upload to a host that can't compute it. Reads back the first parts while the rest is
/// still being sent, so that both directions of the connection are in use. Used on one strand.
class ReadBack {
 public:
  /// `file` must have been opened with Write::create.
  ReadBack(const rt::Executor& strand, wire::sftp::FileWriter file);
  ~ReadBack();

  /// Call this with the number of bytes sent so far.
  void grown(uint64_t size);

  /// Returns the checksum once every write has been confirmed, or nothing if the file can't be read.
  Task<std::optional<crypto::Digest>> finish(Progress& progress);

 private:
  struct State;
  static Task<> follow(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};

}  // namespace vostel::sessions
