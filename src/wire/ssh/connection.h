#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "wire/ssh/channel.h"
#include "wire/ssh/sign_in.h"
#include "wire/ssh/transport.h"

namespace vostel::wire::ssh {

class Core;

struct ConnectionOptions {
  TransportOptions transport;
  std::chrono::seconds connect_limit{30};  ///< for each address of a name

  /// After so long a silence the server is asked for a sign of life; nothing switches that off. After three
  /// without an answer the connection ends as `timed_out`.
  std::optional<std::chrono::seconds> keep_alive = {};

  /// How long the server may take to answer a step of sign-in (some ask the user by telephone), and to open a
  /// channel.
  std::chrono::seconds sign_in_limit{120};
  std::chrono::seconds channel_limit{60};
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
/// All calls may be awaited from any executor, and at the same time; they come back there. Cancelling one
/// undoes what it began. Dropping the connection ends it with all its channels.
class Connection {
 public:
  /// Connects over TCP: to each address of the name in turn, until one answers.
  static Task<Result<std::unique_ptr<Connection>>> connect(std::string host, uint16_t port,
                                                           ConnectionOptions options = {});

  /// Connects over any stream of bytes, as a channel of another connection.
  static Task<Result<std::unique_ptr<Connection>>> over(std::unique_ptr<ByteStream> stream,
                                                        ConnectionOptions options = {});

  ~Connection();

  /// The key with which the server proved who it is; its line() is "type base64". Decide whether it is the
  /// right one before you sign in.
  const PublicKey& host_key() const;
  const std::string& server_identification() const;  ///< as "SSH-2.0-OpenSSH_9.2p1"

  /// One step of signing in; see sign_in.h. A refusal is an answer, not an error. One step at a time; one
  /// that is cancelled or outlasts its limit while the server is to answer ends the connection.
  Task<Result<SignInAnswer>> sign_in(std::string user, NoProof proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, Password proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, KeyboardInteractive proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, Key proof);
  Task<Result<SignInAnswer>> sign_in(std::string user, ForeignKey proof);

  /// Opens a channel for a program that the server will run. A refusal is the error `refused_channel`.
  Task<Result<std::unique_ptr<Channel>>> open_session();

  /// Has the server connect to `host`, whose name it looks up itself, and gives that connection as a channel.
  /// The originator tells the server who wants it.
  Task<Result<std::unique_ptr<Channel>>> open_tcp(std::string host, uint16_t port,
                                                  std::string originator = "127.0.0.1",
                                                  uint16_t originator_port = 0);

  /// Whether the connection still stands, as far as this side knows.
  bool is_open() const { return !end_reason(); }

  /// Why it has ended: `disconnected` with the server's code and words, `cancelled` when this side ended it,
  /// or what happened to the network. Of several reasons the first one counts. Nothing while it stands.
  std::optional<Error> end_reason() const;

  /// Waits until the connection has ended.
  Task<> ended();

  /// Asks the server for a sign of life now, and tells after `limit` whether there was any.
  Task<bool> responds(std::chrono::milliseconds limit);
  /// The same, and ends the connection as `timed_out` if there was none.
  Task<> probe(std::chrono::milliseconds limit);

  /// Says goodbye and ends the connection. The error `timed_out` tells that the server didn't take the
  /// message within 5 seconds; the connection is closed all the same.
  Task<Result<>> disconnect(std::string text = {}, std::string language = {},
                            uint32_t reason = by_application);
  static constexpr uint32_t by_application = 11;

  /// Ends everything at once; may be called again.
  void close();

 private:
  explicit Connection(std::shared_ptr<Core> core) : core_(std::move(core)) {}
  static Task<Result<std::unique_ptr<Connection>>> open(Task<Result<std::unique_ptr<ByteStream>>> stream,
                                                        ConnectionOptions options);

  std::shared_ptr<Core> core_;
};

}  // namespace vostel::wire::ssh
