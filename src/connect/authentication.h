#pragma once

#include "connect/asker.h"
#include "connect/credential.h"
#include "connect/security_key.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// What a server tells the user during sign-in: about maintenance, an expired account, or a link to open.
class HostMessages {
 public:
  /// `show` gets each message, ready for display.
  explicit HostMessages(std::function<void(std::string)> show) : show_(std::move(show)) {}

  void add(std::string text);
  /// Called before a password or a key is sent. What follows is the response to it. The question is what the
  /// server asked for, if that wasn't the password by name.
  void begin_response(std::string_view question = {});
  /// Called before the user signs in: what came until then has nothing to do with the password.
  void end_banner();
  std::string response() const;
  /// What came just before, such as that the account is locked.
  std::string notice() const;
  /// Adds the messages to the reason why sign-in has failed. For the server's refusal, its response is the
  /// better reason.
  std::string explain(std::string reason, bool is_refusal) const;

 private:
  std::function<void(std::string)> show_;
  std::string before_, notice_, response_;
};

/// The password that isn't sent to a server as a one-time code: it was known before the server asked for one,
/// or it has been used. What the user types then is another object, even if the text is the same. Has no
/// value until the server first asks.
using SpentCode = std::optional<std::shared_ptr<const SecureString>>;

/// What a sign-in needs apart from the credential.
struct SignInContext {
  Asker::Listener listener;
  vault::VaultManagerState& vault;  ///< reads and caches private keys
  const SignWithSecurityKey& sign;
  HostMessages& messages;
  SpentCode& spent;
  /// See Asker::lacks(). The id is that of the locked key, or empty.
  std::function<void(SecretKind, const std::string& key_id)> lacks;
  std::function<Task<bool>(std::string message)> sends_enter;  ///< see Asker::sends_enter()
  /// Gets the id of the credential's key that the server accepts.
  std::function<void(const std::string& key_id)> found_key = [](auto&) {};
};

/// Signs in with the parts of the credential that the server accepts: one method after the other, each at
/// most once. A server may require several. Everything that the arguments refer to must outlive the task.
Task<wire::ssh::Result<void>> authenticate_user(wire::ssh::Connection& connection,
                                                const Credential& credential, const SignInContext& context);

}  // namespace vostel::connect
