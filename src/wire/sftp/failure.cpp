/*
 * Puts a failure into words for the user. A refusal combines the protocol's name for the status
 * with the server's message; the other kinds give a fixed text, their message, or both.
 */
#include "wire/sftp/failure.h"

namespace vostel::wire::sftp {
namespace {

std::string_view name_of(Status status) {
  // Indexed by the status number, so the order must follow Status.
  static constexpr std::string_view names[] = {
      "Ok",          "Eof",           "No such file",    "Permission denied",     "Failure",
      "Bad message", "No connection", "Connection lost", "Operation unsupported",
  };
  auto number = uint32_t(status);
  return number < std::size(names) ? names[number] : "Failure";  // later versions of the protocol define more
}

}  // namespace

std::string Failure::text() const {
  switch (kind) {
    case Kind::status: {
      auto name = name_of(status);
      // The comparison is exact: status 3 with "Permission denied" gives those words once, with
      // "permission denied" it gives both spellings.
      return message.empty() || message == name ? std::string(name) : fmt::format("{}: {}", name, message);
    }
    case Kind::timed_out:
      return "Timeout";
    case Kind::unexpected:
      return "Unexpected packet";
    case Kind::limit:
      return "Limit exceeded: " + message;
    case Kind::bad_path:
      return "A path cannot contain NUL";
    case Kind::no_file:
      return "no file";
    case Kind::channel:
      return message;
    case Kind::printed:
      return "The host printed text in place of an SFTP packet";
  }
  std::unreachable();
}

}  // namespace vostel::wire::sftp
