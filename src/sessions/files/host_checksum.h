#pragma once

#include <atomic>

#include "crypto/hash.h"
#include "rt/signal.h"
#include "wire/ssh/connection.h"

namespace vostel::sessions {

/// The connection on which a host runs programs for checksums. Any thread may use it.
struct ChecksumShell {
  std::shared_ptr<wire::ssh::Connection> host;
  std::atomic<bool> is_useless = false;  ///< a program didn't start in time, so later files don't try
};

/// The checksum of a file, computed on the host while the file is being uploaded: a large upload can be
/// checked without reading it back. Used on one strand. Destroying it ends the program on the host.
class HostChecksum {
 public:
  /// The file must exist.
  HostChecksum(const rt::Executor& strand, std::shared_ptr<ChecksumShell> shell, const std::string& path);
  ~HostChecksum();

  /// Call this with the number of bytes sent so far.
  Task<> grown(uint64_t size);

  /// Returns the checksum once everything has been written, or nothing if the host can't compute it.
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
