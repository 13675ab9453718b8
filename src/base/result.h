#pragma once

#include <boost/describe/enum.hpp>
#include <expected>
#include <string>
#include <utility>

namespace vostel {

/// The kinds of errors that pages treat differently. All others are `other`, and are only shown to the user.
enum class ErrorKind {
  other,
  cancelled,        ///< the user has cancelled
  secretMissing,    ///< the vault has no password for the host, so no connection was attempted
  identityNeeded,   ///< the user must choose an identity to connect to this host
  keyMissing,       ///< the vault no longer has the SSH key
  vaultKeyLost,     ///< the desktop's keyring no longer has the key to the vaults
  entryUnreadable,  ///< an entry can't be backed up; the sentence contains its id
  wrongPassword,    ///< for the vault, or for sudo on a host
  tooManyVaults,    ///< the limit for this computer is reached
  noPermission,     ///< the user may not read or change a file
  notText,          ///< the file can't be edited as text
  updateUnusable,   ///< damaged, changed or withdrawn, so it must be downloaded again
  diskFull,         ///< so the vault can't be changed
  notStarted,       ///< the program that the user has chosen for a file
  linkNotCopied,    ///< a symbolic link in a folder that is copied
  otherDisk,        ///< a file can't be moved, probably because the folder is on another disk
  noSpace,          ///< on the disk that a file is written to
  notAFile,         ///< a pipe, socket or device in a folder that is copied
};
BOOST_DESCRIBE_ENUM(ErrorKind, other, cancelled, secretMissing, identityNeeded, keyMissing, vaultKeyLost,
                    entryUnreadable, wrongPassword, tooManyVaults, noPermission, notText, updateUnusable,
                    diskFull, notStarted, linkNotCopied, otherDisk, noSpace, notAFile)

/// An error with a text for the user and one for the log. Neither ever contains a secret.
struct Error {
  std::string text;    ///< a complete sentence for the user
  std::string detail;  ///< more information for the log; often empty
  ErrorKind kind = ErrorKind::other;
};

/// A layer whose callers must distinguish kinds of failure has an error type of its own, with a conversion to
/// Error.
template <class T, class E = Error>
using Result = std::expected<T, E>;

inline std::unexpected<Error> fail(std::string text, std::string detail = {}) {
  return std::unexpected(Error{std::move(text), std::move(detail)});
}
inline std::unexpected<Error> fail(ErrorKind kind, std::string text) {
  return std::unexpected(Error{std::move(text), {}, kind});
}

/// Returns the same error with another text for the user.
inline std::unexpected<Error> fail_with(std::string text, const Error& cause) {
  return std::unexpected(Error{std::move(text), cause.detail, cause.kind});
}

/// Returns the result with its error replaced by `change(error)`.
template <class T, class E, class Change>
auto with_error(std::expected<T, E> result, Change change)
    -> std::expected<T, std::invoke_result_t<Change, E>> {
  if (!result) return std::unexpected(change(std::move(result.error())));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*result);
}

}  // namespace vostel

/// `auto value = TRY(expression);` takes the value of a Result, or returns its error from this function. The
/// error converts to the function's own error type where there is a conversion.
#define TRY(...) VOSTEL_TRY_(return, __VA_ARGS__)
/// The same inside a coroutine; the expression may contain a co_await.
#define CO_TRY(...) VOSTEL_TRY_(co_return, __VA_ARGS__)

#define VOSTEL_TRY_(leave, ...)                                    \
  ({                                                               \
    auto&& tried_ = (__VA_ARGS__);                                 \
    if (!tried_) leave std::unexpected(std::move(tried_).error()); \
    ::vostel::detail::value_of(std::move(tried_));                 \
  })

namespace vostel::detail {
template <class T, class E>
T value_of(std::expected<T, E>&& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace vostel::detail
