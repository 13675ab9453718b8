#pragma once

#include "connect/programs/remote_command.h"
#include "wire/sftp/client.h"

namespace vostel::connect {

/// The programs on a host for working as root, as absolute paths.
struct RootTools {
  std::optional<std::string> sudo, doas, sftp_server;
};

/// Reads the output of the probe script. Accepts only plain paths, because the host may print anything.
RootTools parse_root_tools(std::string_view output);

/// Why root access failed.
struct ElevationError {
  enum class Kind {
    password_required,  ///< sudo requires the user's password, and none was given
    wrong_password,
    other,
  };
  Kind kind;
  std::string text;      ///< a sentence for the user
  bool no_room = false;  ///< the server's limit of programs on this connection is reached
  operator Error() const { return {text, {}}; }
};

/// Searches for these tools as the login user. The connection must outlive the task.
Task<Result<RootTools, ElevationError>> find_root_tools(wire::ssh::Connection& connection);

/// How root access was gained. Scripts can use the same way, see launcher().
struct RootAccess {
  std::string_view tool;  ///< "sudo" or "doas"
  std::string path;
  std::optional<SecureString> password = {};  ///< for sudo, if one was needed

  RootAccess clone() const;
  /// For run_script().
  Launcher launcher() const;
};

struct RootFiles {
  std::shared_ptr<wire::sftp::Client> client;
  RootAccess access;
};

/// Starts an SFTP server as root: with sudo or doas without a password if the host allows it, or else with
/// sudo and the given password. The connection must outlive the task.
Task<Result<RootFiles, ElevationError>> open_root_files(wire::ssh::Connection& connection,
                                                        const RootTools& tools, const SecureString* password);

}  // namespace vostel::connect
