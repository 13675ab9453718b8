#pragma once

#include <ctime>

#include "base/descriptor.h"
#include "base/file.h"

namespace vostel::sessions {

/// Describes a system error for the user, in terms of the session log. The detail is the system's own text.
Error log_io_error(int error_number);

/// Returns the name for a log without its extension, such as "web_01_prod_2025-03-04_050607" for the label
/// "web 01/prod".
std::string log_file_stem(std::string_view label, const std::tm& local_time);

struct OwnerOnlyFile {
  Descriptor file;
  bool is_private;  ///< false on a file system without permissions
};

struct OwnerOnlyError {
  int error_number;  ///< 0 if the folder can't keep the file private
  operator Error() const;
};

/// Creates a file that only the owner can read. Fails with EEXIST if it exists, and on a file system without
/// permissions unless `allow_unprotected` is true.
Result<OwnerOnlyFile, OwnerOnlyError> create_owner_only_file(const fs::path& path, bool allow_unprotected);

struct LogLimits {
  uint64_t part_size = 50'000'000;
  uint64_t free_space = 1 << 30;  ///< no part is started with less than this
};

/// A log on disk, which has exactly the bytes of the session's output. When a file reaches its maximum size,
/// or is deleted, the log continues in another one, the next part. Errors are sentences for the user.
class LogFile {
 public:
  /// Creates the first part. If its name is taken, adds a number.
  static Result<LogFile> create(fs::path folder, const std::string& stem, bool allow_unprotected,
                                LogLimits limits = {});

  /// Writes a piece, and never splits it over two parts. Small pieces may stay in memory until flush().
  Result<void> write(ByteView bytes);
  Result<void> flush();
  /// Closes the current part. Call flush() first. A network disk may report only here that it is full.
  Result<void> close();

  const fs::path& path() const { return path_; }  ///< of the current part
  void remove_if_empty();

 private:
  LogFile(fs::path folder, bool allow_unprotected, LogLimits limits)
      : folder_(std::move(folder)), allow_unprotected_(allow_unprotected), limits_(limits) {}
  Result<std::string> begin_part(const std::string& stem);
  Result<void> begin_next_part();
  Result<void> write_out(ByteView bytes);

  fs::path folder_;
  bool allow_unprotected_;
  LogLimits limits_;

  std::string name_;  ///< of the first part
  int part_ = 1;
  fs::path path_;
  Descriptor file_{-1};
  uint64_t size_ = 0;  ///< of this part, without the buffer
  Bytes buffer_;
};

}  // namespace vostel::sessions
