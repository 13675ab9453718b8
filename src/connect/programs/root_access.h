#pragma once

#include "connect/programs/remote_command.h"
#include "rt/mutex.h"
#include "wire/sftp/client.h"

namespace vostel::connect {

/// The programs on a host for working as root, as absolute paths.
struct RootTools {
  std::optional<std::string> sudo, doas, sftp_server;
  std::string user = {};  ///< the login user's name as sudo prints it, if the host told it
};

/// Reads the output of the probe script. Accepts only plain paths, because the host may print anything.
RootTools parse_root_tools(std::string_view output);

/// Why root access failed.
struct ElevationError {
  enum class Kind {
    other,
    password_required,  ///< sudo requires a password that wasn't given: the user's, or that of `account`
    wrong_password,
  };
  Kind kind;
  std::string text;      ///< a sentence for the user
  bool no_room = false;  ///< the server's limit of programs on this connection is reached
  std::string account = {};
  operator Error() const { return {text, {}}; }
};

/// Searches for these tools as the login user. The connection must outlive the task.
Task<Result<RootTools, ElevationError>> find_root_tools(wire::ssh::Connection& connection);

/// A password for sudo.
struct SudoPassword {
  SecureString text;
  std::string account = {};  ///< whose it is, if not the login user's: see ElevationError
  SudoPassword clone() const { return {text.clone(), account}; }
};

/// How root access was gained. Copies share the password.
struct RootAccess {
  std::string_view tool;  ///< "sudo" or "doas"
  std::string path;
  struct Kept {
    SudoPassword password;  ///< empty once sudo has rejected it
    size_t accepted = 0;    ///< how many scripts sudo has started with it
    rt::Mutex turn;
  };
  std::shared_ptr<Kept> kept = {};  ///< for sudo, if it got a password
  bool is_rejected() const { return kept && kept->password.text.empty(); }
  /// If another session on the host has the same password, a rejection counts for both.
  void share_password(const RootAccess& other) {
    if (kept && other.kept && kept->password.text == other.kept->password.text) kept = other.kept;
  }

  /// Does the same as run_script(), as root. The password may have changed on the host, and some hosts lock
  /// the account after three failures. So only one sudo at a time tries it, while others wait for the result.
  Task<Result<ScriptResult, RemoteFailure>> run(wire::ssh::Connection& connection, Task<std::string> script,
                                                ScriptLimits limits) const;
};

struct RootFiles {
  std::shared_ptr<wire::sftp::Client> client;
  RootAccess access;
};

/// Starts an SFTP server as root, with sudo or doas. Only sudo gets the password. The connection must outlive
/// the task.
Task<Result<RootFiles, ElevationError>> open_root_files(wire::ssh::Connection& connection,
                                                        const RootTools& tools, const SudoPassword* password);

}  // namespace vostel::connect
