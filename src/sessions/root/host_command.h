#pragma once

#include "sessions/files/file_session.h"

namespace vostel::sessions {

struct HostCommand {
  bool as_login_user = false;  ///< also while the session shows root's view
  bool stops = false;          ///< when its caller is cancelled. Otherwise, it continues.
};

/// Runs a shell command on a session's host, for at most an hour and with at most 16 MiB of output. Returns
/// the output, including standard error. Fails with that as the error unless the exit status is 0. `label`
/// names the command in errors.
Task<SftpResult<std::string>> run_on_host(std::shared_ptr<FileSession> session, std::string command,
                                          std::string label, HostCommand how = {});

}  // namespace vostel::sessions
