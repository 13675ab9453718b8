#pragma once

#include "base/random.h"
#include "bridge/events.h"
#include "connect/known_hosts.h"
#include "rt/race.h"
#include "vault/host_manager.h"
#include "wire/keys/public_key.h"

namespace vostel::connect {

/// The position of a jump host on the route, counted from 1.
struct HopPosition {
  uint64_t index, count;
};
BOOST_DESCRIBE_STRUCT(HopPosition, (), (index, count))

/// A server whose host key is checked: a jump host, or the host itself.
struct HostKeyTarget {
  record::Nullable<HopPosition> hop;  ///< empty for the host itself
  std::string host_id;
  vault::SharedHost host;
  Server server;                      ///< without its key
  bool has_stored_password;           ///< whether a password will be sent to it
  bool sends_saved_password = false;  ///< also if another machine answers, as it wasn't typed for this one

  /// The user name for sign-in: the host's own, or an identity's.
  const std::string& username() const { return server.users.back(); }
};

enum class JumpStage { connecting, verified, signedIn };
BOOST_DESCRIBE_ENUM(JumpStage, connecting, verified, signedIn)

enum class SecretKind {
  password,
  passphrase,
  code,  ///< one that can be used only once
  key,   ///< there is nothing to type: the user must choose one for the host
};
BOOST_DESCRIBE_ENUM(SecretKind, password, passphrase, code, key)

/// A secret with which the user could sign in to a host.
struct WantedSecret {
  std::string hostId;
  SecretKind secret;
  record::Nullable<std::string> keyId = {};  ///< the encrypted key's, for a passphrase
  std::optional<std::string> message = {};   ///< what the host responded to the password, if it said anything
  std::optional<std::string> notice = {};    ///< else what it said before, which may not be the reason
};
BOOST_DESCRIBE_STRUCT(WantedSecret, (), (hostId, secret, keyId, message, notice))

/// Makes the decisions that come up during a connection attempt. For a page it asks the user; for an
/// automatic connection it decides by what is already known.
///
/// It is created first and exists until the shell or the file session is running, so that the whole attempt
/// can be cancelled at any time:
///
///     auto connection = CO_TRY(co_await connector.open(input, Purpose::terminal, asker));
///     auto shell = co_await asker.run(open_pty_shell(connection->ssh(), 80, 24, true));
///     if (!shell) co_return cancelled;
class Asker {
 public:
  explicit Asker(const rt::Executor& back_end) : cancel_(back_end) {}
  virtual ~Asker() = default;

  /// Returns the key that trust() expects from a server; nothing for a new one. The target must outlive the
  /// task.
  virtual Task<std::optional<Pin>> known_key(const HostKeyTarget& target) = 0;

  /// Decides whether to trust a server's key, before any secret is sent there. The error is a sentence for
  /// the user. The target must outlive the task.
  virtual Task<Result<void>> trust(const HostKeyTarget& target, const wire::PublicKey& key) = 0;

  /// Receives events when a sign-in takes longer or requires a touch.
  struct Listener {
    const bridge::Events* events = nullptr;  ///< null if no page shows them
    std::string session_id = new_id();       ///< named in the events
  };
  virtual Listener listener(const HostKeyTarget&) const { return {}; }

  /// Called for each step of a route with jump hosts.
  virtual void progress(const HostKeyTarget&, JumpStage) {}

  /// Called for each message that a server sends to the user during sign-in, ready for display.
  virtual void hears(const HostKeyTarget&, std::string) {}

  /// Asks the user whether to send an empty line to a server that waits for one: in most cases, after a link
  /// that the message contains has been opened. The target must outlive the task.
  virtual Task<bool> sends_enter(const HostKeyTarget&, std::string /*message*/) { co_return false; }

  /// Called if sign-in to a host fails because a secret is missing or wrong. The failure itself follows.
  virtual void lacks(WantedSecret) {}

  /// Runs a task until it ends or the attempt is cancelled. Returns nothing if it was cancelled.
  template <class T>
  Task<rt::IfEnded<T>> run(Task<T> task) const {
    auto result = co_await cancel_.run(std::move(task));
    if (cancel_.cancelled()) co_return rt::IfEnded<T>();  // even if the task ended first
    co_return result;
  }
  void cancel() { cancel_.cancel(); }

 private:
  rt::Cancel cancel_;
};

}  // namespace vostel::connect
