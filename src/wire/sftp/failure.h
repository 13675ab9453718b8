#pragma once

#include <string>

#include "base/result.h"

namespace vostel::wire::sftp {

/// The status of a request, with the protocol's numbers.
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
    status,      ///< the server refused the request with `status` and `message`
    timed_out,   ///< the server stayed silent for too long; the client can still be used
    unexpected,  ///< the answer doesn't fit the request
    limit,       ///< exceeds the server's limits, so nothing was sent
    bad_path,    ///< the path contains a NUL, for which servers end the session, so nothing was sent
    no_file,     ///< the answer contains no name where one is required
    channel,     ///< the channel has ended, and the client with it
    printed,     ///< no server started: its output began with other text, which is the message, unchanged
  };
  Kind kind;
  std::string message;
  Status status = Status::failure;  ///< only for Kind::status

  bool is(Status which) const { return kind == Kind::status && status == which; }

  /// For the user: the status, then the server's message unless it says the same, as in "Failure: disk full".
  std::string text() const;
  operator Error() const { return {text(), {}}; }
};

}  // namespace vostel::wire::sftp
