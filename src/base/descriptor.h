#pragma once

#include <unistd.h>

#include <utility>

#include "base/bytes.h"

namespace vostel {

/// A file descriptor, or a negative number for none. Closes it when dropped.
class Descriptor {
 public:
  explicit Descriptor(int fd) : fd_(fd) {}
  Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Descriptor() {
    if (fd_ >= 0) ::close(fd_);
  }
  operator int() const { return fd_; }
  /// Returns the descriptor; the caller must close it.
  int release() { return std::exchange(fd_, -1); }
  /// Closes it now, for callers that must check whether that worked.
  int close() { return ::close(std::exchange(fd_, -1)); }

 private:
  int fd_;
};

/// Writes everything, or fails and sets errno.
bool write_all(int fd, ByteView bytes);

}  // namespace vostel
