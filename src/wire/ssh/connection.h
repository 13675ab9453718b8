#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "wire/ssh/channel.h"
#include "wire/ssh/sign_in.h"
#include "wire/ssh/transport.h"

namespace vostel::wire::ssh {

class ConnectionState;

struct ConnectionOptions {
  TransportOptions transport;
  std::chrono::seconds connect_limit{30};  ///< for each address of a name

  /// After the server has been silent for this long, it is asked for a response; without a value, never.
  /// After three requests without a response the connection ends as `timed_out`.
  std::optional<std::chrono::seconds> keep_alive = {};

  /// How long the server may take to respond to a step of sign-in (some call the user's phone first), and to
  /// open a channel.
  std::chrono::seconds sign_in_limit{120};
  std::chrono::seconds channel_limit{60};

  /// Gets each message that the server sends to the user while they sign in: clean it before you show it.
  /// Called on the executor on which the connection was opened; before the answer to the same step.
  std::function<void(std::string)> on_banner = {};
};

/// An SSH connection.
///
///     auto connection = CO_TRY(co_await Connection::connect("example.org", 22));
///     if (!trusted(connection->host_key())) co_return …;
///     auto answer = CO_TRY(co_await connection->sign_in("alice", Key{key}));
///     if (!answer.signed_in) co_return …;
///     auto session = CO_TRY(co_await connection->open_session());
///     CO_TRY(co_await session->request_exec("uname -a"));
///     auto event = CO_TRY(co_await session->next());
///
/// All calls may be awaited from any executor, also at the same time, and resume there. Cancelling a call
/// undoes what it started. Dropping the connection ends it and all its channels.
class Connection {
 public:
  /// Connects over TCP: tries each address of the name in turn until one accepts.
  static Task<Result<std::unique_ptr<Connection>>> connect(std::string host, uint16_t port,
                                                           ConnectionOptions options = {});

  /// Connects over any stream of bytes, such as a channel of another connection.
  static Task<Result<std::unique_ptr<Connection>>> over(std::unique_ptr<ByteStream> stream,
                                                        ConnectionOptions options = {});

  ~Connection();

  /// The key that the server has proved to own; its line() is "type base64". The caller must decide whether
  /// it is the right one before it signs in.
  const PublicKey& host_key() const;
  const std::string& server_identification() const;  ///< as "SSH-2.0-OpenSSH_9.2p1"

  /// One step of signing in; see sign_in.h. A refusal is an answer, not an error. Only one step may run at a
  /// time. If it is cancelled or exceeds its limit while the server's response is pending, the connection
  /// ends.
  Task<Result<SignInAnswer>> sign_in(std::string user, NoProof proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, Password proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, KeyboardInteractive proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, Key proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, ForeignKey proof);

  /// Opens a channel for a program that the server will run. If the server refuses, it fails with
  /// `refused_channel`.
  Task<Result<std::unique_ptr<Channel>>> open_session();

  /// Asks the server to connect to `host`, whose name the server looks up, and returns that connection as a
  /// channel. The originator is the address that the server is told the connection comes from.
  Task<Result<std::unique_ptr<Channel>>> open_tcp(std::string host, uint16_t port,
                                                  std::string originator = "127.0.0.1",
                                                  uint16_t originator_port = 0);

  /// Whether the connection is open, as far as this side knows.
  bool is_open() const { return !end_reason(); }

  /// Why the connection has ended: `disconnected` with the server's code and text, `cancelled` if this side
  /// ended it, or a network error. Of several reasons it is the first one. Empty while the connection is
  /// open.
  std::optional<Error> end_reason() const;

  /// Waits until the connection has ended.
  Task<> ended();

  /// Asks the server for a response now, and returns whether it has sent anything within `limit`.
  Task<bool> responds(std::chrono::milliseconds limit);
  /// Waits until the server has received everything that was sent before this call, at most for `limit`.
  Task<> catch_up(std::chrono::milliseconds limit);
  /// Like responds(), but ends the connection as `timed_out` if nothing came.
  Task<> probe(std::chrono::milliseconds limit);

  /// Sends a disconnect message and ends the connection. Fails with `timed_out` if the message couldn't be
  /// sent within 5 seconds; the connection is closed in any case.
  Task<Result<>> disconnect(std::string text = {}, std::string language = {},
                            uint32_t reason = by_application);
  static constexpr uint32_t by_application = 11;

  /// Closes the connection immediately; may be called more than once.
  void close();

 private:
  explicit Connection(std::shared_ptr<ConnectionState> state) : state_(std::move(state)) {}
  static Task<Result<std::unique_ptr<Connection>>> open(Task<Result<std::unique_ptr<ByteStream>>> stream,
                                                        ConnectionOptions options);

  std::shared_ptr<ConnectionState> state_;
};

}  // namespace vostel::wire::ssh
