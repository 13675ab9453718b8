#pragma once

#include "base/random.h"
#include "desk/events.h"
#include "rt/race.h"
#include "vault/host_manager.h"
#include "wire/keys/public_key.h"

namespace vostel::connect {

/// Where a jump host stands on the way, counted from 1.
struct HopPosition {
  uint64_t index, count;
};
BOOST_DESCRIBE_STRUCT(HopPosition, (), (index, count))

/// A server on the way to a host, or the host itself, as the check of its key sees it.
struct HostKeyTarget {
  record::Nullable<HopPosition> hop;  ///< none for the host itself
  std::string host_id;
  vault::SharedHost host;
  std::string username;      ///< who signs in there: the host's own, or that of an identity
  bool has_stored_password;  ///< whether a stored password will go to it
};

enum class JumpStage { connecting, verified, signedIn };
BOOST_DESCRIBE_ENUM(JumpStage, connecting, verified, signedIn)

enum class SecretKind { password, passphrase };
BOOST_DESCRIBE_ENUM(SecretKind, password, passphrase)

/// What the user could type to be let in to a host.
struct WantedSecret {
  std::string hostId;
  SecretKind secret;
  record::Nullable<std::string> keyId = {};  ///< of the key that is locked
};
BOOST_DESCRIBE_STRUCT(WantedSecret, (), (hostId, secret, keyId))

/// Decides what must be decided while a connection is made. It is a rule, not only a voice: a page asks its
/// user, and what connects by itself goes by what is known.
///
/// It is made before anything else happens and lives until the shell or the file session runs, so what it
/// stands for can be cancelled from its first moment:
///
///     auto connection = CO_TRY(co_await connections.open(wish, asker));
///     auto shell = co_await asker.run(open_pty_shell(connection->ssh()));
///     if (!shell) co_return cancelled;
class Asker {
 public:
  explicit Asker(const rt::Executor& back_end) : cancel_(back_end) {}
  virtual ~Asker() = default;

  /// Returns the fingerprint by which trust() knows a server; none for a new one. The target outlives the
  /// task.
  virtual Task<std::optional<std::string>> known_key(const HostKeyTarget& target) = 0;

  /// Decides about a server's key before anything secret goes there. A refusal is a sentence for the user.
  /// The target outlives the task.
  virtual Task<Result<void>> trust(const HostKeyTarget& target, const wire::PublicKey& key) = 0;

  /// Who is told that a sign-in takes its time or wants a touch.
  struct Listener {
    const desk::Events* events = nullptr;  ///< null when nobody watches
    std::string session_id = new_id();     ///< named in the events
  };
  virtual Listener listener(const HostKeyTarget&) const { return {}; }

  /// Told of every step on a way with jump hosts.
  virtual void progress(const HostKeyTarget&, JumpStage) {}

  /// Told when nobody gets into a host for want of a secret, or for a wrong one. The failure itself follows.
  virtual void lacks(WantedSecret) {}

  /// Runs a task until it ends or all is cancelled; then nothing comes back.
  template <class T>
  Task<std::optional<T>> run(Task<T> task) const {
    auto result = co_await cancel_.run(std::move(task));
    if (cancel_.cancelled()) co_return std::nullopt;  // though the task was quicker
    co_return result;
  }
  void cancel() { cancel_.cancel(); }

 private:
  rt::Cancel cancel_;
};

}  // namespace vostel::connect
