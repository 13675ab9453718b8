#pragma once

#include <ctime>

#include "base/file.h"

namespace vostel::sessions {

/// What an error of the system means for a session's log: a sentence for the user, and the system's own
/// words.
Error log_io_error(int error_number);

/// The name for a log without its ending, as "web_01_prod_2025-03-04_050607" for the label "web 01/prod".
std::string log_file_stem(std::string_view label, const std::tm& local_time);

/// A file that is open for writing, or none.
class LogDescriptor {
 public:
  explicit LogDescriptor(int fd = -1) : fd_(fd) {}
  LogDescriptor(LogDescriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  LogDescriptor& operator=(LogDescriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~LogDescriptor() { close(); }
  int get() const { return fd_; }
  int close();  ///< gives the error's number, or 0

 private:
  int fd_;
};

struct OwnerOnlyFile {
  LogDescriptor file;
  bool is_private;  ///< false on a file system that keeps no permissions
};

struct OwnerOnlyError {
  int error_number;  ///< 0: the folder can't keep the file private
  operator Error() const;
};

/// Makes a new file that only the owner can read; an existing name is the error EEXIST. Where the file system
/// keeps no permissions it fails unless that is allowed.
Result<OwnerOnlyFile, OwnerOnlyError> create_owner_only_file(const fs::path& path, bool allow_unprotected);

struct LogLimits {
  uint64_t part_size = 50'000'000;
  uint64_t free_space = 1 << 30;  ///< less than that on the disk, and no part begins
};

/// A log on disk: the bytes of a session and nothing else. When a file has its size, the log goes on in the
/// next part. Errors are sentences for the user.
class LogFile {
 public:
  /// Makes the first part. When its name is taken, a number tells them apart.
  static Result<LogFile> create(fs::path folder, const std::string& stem, bool allow_unprotected,
                                LogLimits limits = {});

  /// Writes a piece, which is never cut in two. What is small may wait in memory for flush().
  Result<void> write(ByteView bytes);
  Result<void> flush();
  /// The end of the part, after flush(). A disk on the network may tell only now that it is full.
  Result<void> close();

  const fs::path& path() const { return path_; }  ///< of the part that is written now
  void remove_if_empty();

 private:
  LogFile(fs::path folder, bool allow_unprotected, LogLimits limits)
      : folder_(std::move(folder)), allow_unprotected_(allow_unprotected), limits_(limits) {}
  Result<std::string> begin_part(const std::string& stem);

  fs::path folder_;
  bool allow_unprotected_;
  LogLimits limits_;

  std::string name_;  ///< of the first part
  int part_ = 1;
  fs::path path_;
  LogDescriptor file_;
  uint64_t size_ = 0;  ///< of this part, with what is in the buffer
  Bytes buffer_;
};

}  // namespace vostel::sessions
