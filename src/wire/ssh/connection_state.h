#pragma once

#include <map>
#include <mutex>

#include "rt/signal.h"
#include "rt/threads.h"
#include "wire/ssh/connection.h"
#include "wire/ssh/inbox.h"
#include "wire/ssh/messages.h"

namespace vostel::wire::ssh {

/// Runs a task on an executor, which may be this one, and keeps `owner`, to which the task refers, alive
/// until it ends.
template <class T>
Task<T> run_on(rt::Executor executor, [[maybe_unused]] std::shared_ptr<const void> owner, Task<T> task) {
  if (co_await rt::asio::this_coro::executor == executor) co_return co_await std::move(task);
  co_return co_await rt::on(executor, std::move(task));
}

/// What a Connection and its channels share. It runs on a strand of its own: unless a comment says otherwise,
/// call everything there.
class ConnectionState : public std::enable_shared_from_this<ConnectionState> {
 public:
  /// `stream` makes the byte stream, on the new strand.
  static Task<Result<std::shared_ptr<ConnectionState>>> open(Task<Result<std::unique_ptr<ByteStream>>> stream,
                                                             ConnectionOptions options);

  // From any thread.
  void close();
  std::optional<Error> end_reason() const;

  const rt::Executor strand;
  const ConnectionOptions options;
  const PublicKey host_key;
  const Bytes session_id;
  const std::string server_identification;

  // Sign-in

  /// Sends one message of the sign-in protocol and waits for its answer, which is never a banner. Without an
  /// answer the connection ends, because a late one would be taken for the answer to the next message.
  template <class Write>
  Task<Result<Bytes>> ask(Write write, ByteView secret = {}) {
    if (end_) co_return std::unexpected(*end_);
    if (awaits_answer_)
      co_return fail(Error::Kind::invalid, "Another authentication step is already in progress");
    transport_->send(write, secret);
    co_return co_await answer();
  }
  /// Requests the sign-in service, once per connection.
  Task<Result<>> begin_sign_in();
  void signed_in();
  /// The best algorithm for a key's signatures that the server accepts.
  std::string signature_algorithm(const PublicKey& key) const;

  // Channels

  /// `details` is the part of the opening message that depends on the type.
  Task<Result<std::unique_ptr<Channel>>> open_channel(std::string type, Bytes details);
  template <class Message>
  void send(const Message& message, ByteView data = {}) {
    transport_->send([&](BlobWriter& out) { ssh::write(out, message); }, data);
  }
  /// Sends the data of one packet.
  void send_data(uint32_t channel, ByteView data);
  bool congested() const { return transport_->congested(); }
  Task<Result<>> writable() { return transport_->writable(); }

  // The end

  Task<> ended();
  Task<bool> responds(std::chrono::milliseconds limit);
  Task<> catch_up(std::chrono::milliseconds limit);
  Task<> probe(std::chrono::milliseconds limit);
  Task<Result<>> disconnect(uint32_t reason, std::string text, std::string language);

 private:
  ConnectionState(rt::Executor strand, ConnectionOptions options, std::unique_ptr<Transport> transport);
  static Task<> receive_all(std::shared_ptr<ConnectionState> self);
  static Task<> keep_alive(std::shared_ptr<ConnectionState> self);
  Task<Result<Bytes>> answer();
  void ask_for_response();
  void end(Error reason);

  Result<> handle(ByteView message);
  template <class Message>
  static Result<> handle_as(ConnectionState& connection, BlobReader& in);
  template <class... Messages>
  static constexpr auto handlers_for();
  Result<std::shared_ptr<Channel::State>> channel(uint32_t id, bool open = true);

  Result<> on(const SignInBanner&, BlobReader&);
  Result<> on(const GlobalRequest&, BlobReader&);
  Result<> on(const RequestSuccess&, BlobReader&) { return on_response(); }
  Result<> on(const RequestFailure&, BlobReader&) { return on_response(); }
  Result<> on_response();
  Result<> on(const ChannelOpen&, BlobReader&);
  Result<> on(const ChannelOpenConfirmation&, BlobReader&);
  Result<> on(const ChannelOpenFailure&, BlobReader&);
  Result<> on(const ChannelWindowAdjust&, BlobReader&);
  Result<> on(const ChannelData&, BlobReader&);
  Result<> on(const ChannelExtendedData&, BlobReader&);
  Result<> on(const ChannelEof&, BlobReader&);
  Result<> on(const ChannelClose&, BlobReader&);
  Result<> on(const ChannelRequest&, BlobReader&);
  Result<> on(const ChannelSuccess&, BlobReader&);
  Result<> on(const ChannelFailure&, BlobReader&);
  Result<> on_answer(uint32_t channel, bool success);
  Result<> take_output(uint32_t channel, uint32_t source, ByteView data);
  void ring_later(const std::shared_ptr<Channel::State>& channel);

  std::unique_ptr<Transport> transport_;
  mutable std::mutex end_guard_;  ///< for reading the reason on other threads
  std::optional<Error> end_;
  bool leaving_ = false;  ///< we sent a disconnect message: ignore errors from now on
  rt::Signal changed_;    ///< an answer has arrived, or the connection has ended

  uint64_t asked_ = 0, responses_ = 0;  ///< to ask_for_response(); the server keeps their order

  bool awaits_answer_ = false;
  bool service_accepted_ = false;
  std::optional<Bytes> answer_;
  size_t banner_left_ = 64 * 1024;  ///< how much the server may still tell the user

  std::map<uint32_t, std::shared_ptr<Channel::State>> channels_;
  uint32_t next_channel_ = 0;
  std::vector<std::shared_ptr<Channel::State>> to_ring_;  ///< readers to wake, once for several packets

  rt::asio::steady_timer keep_alive_timer_;
};

}  // namespace vostel::wire::ssh
