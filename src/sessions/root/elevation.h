#pragma once

#include "sessions/files/file_session.h"

namespace vostel::sessions {

/// The outcomes of switching to root.
struct Elevated {
  static constexpr const char* tag = "elevated";
  SftpSessionState session;
};
BOOST_DESCRIBE_STRUCT(Elevated, (), (session))
struct UnconfirmedKey {
  std::string hostname;
  uint16_t port;
  std::string fingerprint, hostKeyType;
};
BOOST_DESCRIBE_STRUCT(UnconfirmedKey, (), (hostname, port, fingerprint, hostKeyType))
struct PasswordRequired {
  static constexpr const char* tag = "passwordRequired";
  /// The host's key, if the user hasn't confirmed it on this device. Until then, no password is sent: the
  /// page must ask about it and call `sftp.confirm_host_key`.
  std::optional<UnconfirmedKey> hostKey = {};
  /// The account whose password sudo requires, if it isn't the user's own, which then wasn't sent. The next
  /// call must name it.
  std::optional<std::string> account = {};
};
BOOST_DESCRIBE_STRUCT(PasswordRequired, (), (hostKey, account))
struct WrongPassword {
  static constexpr const char* tag = "wrongPassword";
};
BOOST_DESCRIBE_STRUCT(WrongPassword, (), ())
using ElevationOutcome = record::Tagged<"status", Elevated, PasswordRequired, WrongPassword>;

/// Switches a session to root's view of its host, through sudo or doas. `password` is for sudo. The session
/// keeps it until it leaves root's view or sudo rejects it, since commands on the host need it too. Then this
/// can be called again.
Task<Result<ElevationOutcome>> enable_elevation(const FileSessions& sessions,
                                                std::shared_ptr<FileSession> session,
                                                connect::KnownHostsStore& known_hosts,
                                                std::optional<connect::SudoPassword> password);

/// Returns to the user's own view. Operations that root has begun still complete.
Task<SftpSessionState> disable_elevation(std::shared_ptr<FileSession> session);

}  // namespace vostel::sessions
