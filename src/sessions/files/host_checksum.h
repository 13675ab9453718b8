#pragma once

#include <atomic>

#include "crypto/hash.h"
#include "rt/signal.h"
#include "wire/ssh/connection.h"

namespace vostel::sessions {

/// Where a host runs programs for checksums. Any thread may use it.
struct ChecksumShell {
  std::shared_ptr<wire::ssh::Connection> host;
  std::atomic<bool> hangs = false;  ///< it didn't start one in time, so the next files don't wait for it
};

/// The checksum of a file that a host computes itself while the file grows there: the check of a large upload
/// costs no second way through the line. Used on one strand; dropping it ends the program on the host.
class HostChecksum {
 public:
  /// The file exists already.
  HostChecksum(const rt::Executor& strand, std::shared_ptr<ChecksumShell> shell, const std::string& path);
  ~HostChecksum();

  /// Says how many bytes of it have been sent.
  Task<> grown(uint64_t size);

  /// The checksum of what is there, once all has been written; nothing when the host can't tell.
  Task<std::optional<crypto::Digest>> finish();

 private:
  struct Program;
  static Task<> start(std::shared_ptr<wire::ssh::Connection> host, std::string command,
                      std::shared_ptr<Program> program);

  std::shared_ptr<ChecksumShell> shell_;
  std::shared_ptr<Program> program_;
  uint64_t told_ = 0;
};

}  // namespace vostel::sessions
