#pragma once

#include "sessions/files/file_session.h"

namespace vostel::sessions {

enum class RunAs {
  login,    ///< whoever is signed in
  session,  ///< the same, or root while the session shows root's view
};

/// What a command printed, errors included, and how it ended.
struct HostAnswer {
  std::string output;  ///< without the line feeds at its end
  int32_t status;
};

/// Has the shell of a session's host run a command. It may take an hour and print 16 MiB. `label` names it in
/// errors.
Task<SftpResult<HostAnswer>> run_on_host(std::shared_ptr<FileSession> session, std::string command,
                                         std::string label, RunAs as = RunAs::session);

/// The same for commands that say on their output what went wrong: fails with that unless the status is 0.
Task<SftpResult<std::string>> run_checked_on_host(std::shared_ptr<FileSession> session, std::string command,
                                                  std::string label, RunAs as = RunAs::session);

}  // namespace vostel::sessions
