#pragma once

#include "sessions/files/file_session.h"

namespace vostel::sessions {

enum class RunAs {
  login,    ///< the user who is signed in
  session,  ///< root while the session shows root's view, otherwise the user
};

/// A command's output, including standard error, and its exit status.
struct HostAnswer {
  std::string output;  ///< without line feeds at its end
  int32_t status;
};

/// Runs a shell command on a session's host, for at most an hour and with at most 16 MiB of output. `label`
/// names it in errors.
Task<SftpResult<HostAnswer>> run_on_host(std::shared_ptr<FileSession> session, std::string command,
                                         std::string label, RunAs as = RunAs::session);

/// Does the same, and fails with the output as the error unless the exit status is 0.
Task<SftpResult<std::string>> run_checked_on_host(std::shared_ptr<FileSession> session, std::string command,
                                                  std::string label, RunAs as = RunAs::session);

}  // namespace vostel::sessions
