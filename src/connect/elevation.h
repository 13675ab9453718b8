#pragma once

#include "connect/remote_command.h"
#include "wire/sftp/client.h"

namespace vostel::connect {

/// What a host has for working as root, each as an absolute path.
struct RootTools {
  std::optional<std::string> sudo, doas, sftp_server;
};

/// Reads what the probe's script prints. Of a host's own output only plain paths are taken.
RootTools parse_root_tools(std::string_view output);

/// Why nothing runs as root.
struct ElevationError {
  enum class Kind {
    password_required,  ///< sudo wants the user's password, and there was none
    wrong_password,
    other,
  };
  Kind kind;
  std::string text;      ///< a sentence for the user
  bool no_room = false;  ///< the server runs no more programs on this connection
  operator Error() const { return {text, {}}; }
};

/// Looks for these tools as the login user. The connection outlives the task.
Task<Result<RootTools, ElevationError>> find_root_tools(wire::ssh::Connection& connection);

/// What let us in as root. It lets scripts in too, see launcher().
struct RootAccess {
  std::string_view tool;  ///< "sudo" or "doas"
  std::string path;
  std::optional<SecureString> password = {};  ///< only sudo's, when it was given

  RootAccess clone() const;
  /// For run_script().
  Launcher launcher() const;
};

struct RootFiles {
  std::shared_ptr<wire::sftp::Client> client;
  RootAccess access;
};

/// Starts an SFTP server as root: through sudo or doas without a password, where the host allows that, and
/// else through sudo with the one given. The connection outlives the task.
Task<Result<RootFiles, ElevationError>> open_root_files(wire::ssh::Connection& connection,
                                                        const RootTools& tools, const SecureString* password);

}  // namespace vostel::connect
