#pragma once

#include "connect/credential.h"
#include "connect/security_key.h"
#include "desk/events.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// Whom to tell that a sign-in takes its time.
struct SignInContext {
  const desk::Events* events;  ///< null when nobody watches
  std::string session_id;      ///< named in the events
  SignWithSecurityKey sign;
};

/// Signs in with whatever of the credential the server wants, one method after the other, each at most once.
/// A server may want several. Gives the private key when it had to be read for this. The connection outlives
/// the task.
Task<wire::ssh::Result<std::optional<wire::PrivateKey>>> authenticate_user(wire::ssh::Connection& connection,
                                                                           const Credential& credential,
                                                                           const SignInContext& context);

}  // namespace vostel::connect
