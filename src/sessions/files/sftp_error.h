#pragma once

#include "sessions/files/files.h"

namespace vostel::sessions {

/// What pages are told about a failure. transferTally.ts says how serious it is for a transfer.
constexpr ErrorKind told_about(FileFailure::Kind kind) {
  using enum FileFailure::Kind;
  switch (kind) {
    case refused:
      return ErrorKind::noPermission;
    case other_disk:
      return ErrorKind::otherDisk;
    case no_space:
      return ErrorKind::noSpace;
    case password:
      return ErrorKind::wrongPassword;
    case absent:
    case unsupported:
    case too_large:
    case timed_out:
    case lost:
    case unexplained:
    case changed:
    case other:
      return ErrorKind::other;
  }
  std::unreachable();
}

/// An error of a file command: its kind, which begins the text, and a message. The message may have file
/// names as raw bytes; converting it to Error makes them text for pages.
struct SftpError {
  enum class Kind { io, ssh, invalid_input, not_found, internal };
  Kind kind;
  std::string message;
  ErrorKind told = ErrorKind::other;

  std::string text() const;  ///< for example "Invalid input: Delete requires a remote path."
  operator Error() const;

  SftpError(Kind kind, std::string message, ErrorKind told = ErrorKind::other)
      : kind(kind), message(std::move(message)), told(told) {}
  SftpError(const FileFailure& failure)
      : kind(Kind::io), message(failure.reason), told(told_about(failure.kind)) {}
};
template <class T>
using SftpResult = std::expected<T, SftpError>;

inline std::unexpected<SftpError> io_error(std::string message) {
  return std::unexpected(SftpError(SftpError::Kind::io, std::move(message)));
}
/// `io_error("Failed to open file: ", failure)`
inline std::unexpected<SftpError> io_error(std::string_view step, const FileFailure& failure) {
  SftpError error(failure);
  error.message.insert(0, step);
  return std::unexpected(std::move(error));
}
inline std::unexpected<SftpError> invalid_input(std::string message, ErrorKind told = ErrorKind::other) {
  return std::unexpected(SftpError(SftpError::Kind::invalid_input, std::move(message), told));
}
inline std::unexpected<SftpError> not_found(std::string what) {
  return std::unexpected(SftpError(SftpError::Kind::not_found, std::move(what)));
}

}  // namespace vostel::sessions
