#pragma once

#include "crypto/hash.h"
#include "rt/signal.h"
#include "sessions/files/progress.h"
#include "wire/sftp/file.h"

namespace vostel::sessions {

/// The checksum of an upload for a host that can't compute it: what has arrived is read back while the rest
/// is still on its way, so that both directions of the line are in use. Used on one strand.
class ReadBack {
 public:
  /// `file` was opened with Write::create.
  ReadBack(const rt::Executor& strand, wire::sftp::FileWriter file);
  ~ReadBack();

  /// Says how many bytes of it have been sent.
  void grown(uint64_t size);

  /// The checksum of what is there, once every write has been answered; nothing when it can't be read.
  Task<std::optional<crypto::Digest>> finish(Progress& progress);

 private:
  struct State;
  static Task<> follow(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};

}  // namespace vostel::sessions
