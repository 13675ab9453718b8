#pragma once

#include <string>

#include "base/result.h"

namespace vostel::wire::sftp {

/// What a server says to a request, with the numbers of the protocol.
enum class Status : uint32_t {
  ok,
  eof,
  no_such_file,
  permission_denied,
  failure,
  bad_message,
  no_connection,
  connection_lost,
  unsupported,
};

/// Why a call to the SFTP client failed.
struct Failure {
  enum class Kind {
    status,      ///< the server refused; `status` and `message` are its own
    timed_out,   ///< the server stayed silent for too long; the client can still be used
    unexpected,  ///< the server's answer makes no sense for this request
    limit,       ///< more than the server allows, so nothing was sent
    bad_path,    ///< no path can have a NUL, and servers end the session at one, so nothing was sent
    no_file,     ///< the answer holds no name where there should be one
    channel,     ///< the channel itself is gone, and the client with it
  };
  Kind kind;
  std::string message;
  Status status = Status::failure;  ///< only for Kind::status

  bool is(Status which) const { return kind == Kind::status && status == which; }

  /// For people: "No such file: No such file" is the status and then the server's own words.
  std::string text() const;
  operator Error() const { return {text(), {}}; }
};

}  // namespace vostel::wire::sftp
