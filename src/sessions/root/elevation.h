#pragma once

#include "sessions/files/file_session.h"

namespace vostel::sessions {

/// What came of the wish to see a host's files as root.
struct Elevated {
  static constexpr const char* tag = "elevated";
  SftpSessionState session;
};
BOOST_DESCRIBE_STRUCT(Elevated, (), (session))
struct PasswordRequired {
  static constexpr const char* tag = "passwordRequired";
};
BOOST_DESCRIBE_STRUCT(PasswordRequired, (), ())
struct WrongPassword {
  static constexpr const char* tag = "wrongPassword";
};
BOOST_DESCRIBE_STRUCT(WrongPassword, (), ())
using ElevationOutcome = record::Tagged<"status", Elevated, PasswordRequired, WrongPassword>;

/// Has a session show root's view of its host, through sudo or doas. The password is sudo's; it stays with
/// the session for as long as the view does, since commands on the host need it too.
Task<Result<ElevationOutcome>> enable_elevation(std::shared_ptr<FileSession> session,
                                                std::optional<SecureString> password);

/// Goes back to the user's own view. What root has begun still ends.
Task<SftpSessionState> disable_elevation(std::shared_ptr<FileSession> session);

}  // namespace vostel::sessions
