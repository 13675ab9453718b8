/*
 * Runs an SSH connection after its transport is set up. receive_all() takes messages from the
 * transport and passes each to handle(), whose table leads to the on() for its type; that updates
 * the connection or a channel and wakes whoever waits. Waiting calls test their condition again
 * after each wake-up of changed_, and also stop when end_ is set. The state belongs to one strand
 * and needs no lock there; end_ has one because end_reason() reads it from other threads. An error
 * from a handler ends the whole connection.
 */
#include "wire/ssh/connection_state.h"

#include <openssl/crypto.h>

#include "rt/race.h"
#include "wire/ssh/channel_state.h"

namespace vostel::wire::ssh {
namespace {

constexpr int keep_alive_attempts = 3;  // as in OpenSSH
constexpr std::chrono::seconds disconnect_limit{5};

Error silent() { return {Error::Kind::timed_out, "The server stopped responding"}; }

// Connections run on threads that are still alive while the process exits: OpenSSL must not clean up while
// they use it.
[[maybe_unused]] const int openssl_stays = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

}  // namespace

// Members are initialised in the order of their declaration, so those read from `transport` must
// be declared before transport_, which takes it over.
ConnectionState::ConnectionState(rt::Executor strand, ConnectionOptions options,
                                 std::unique_ptr<Transport> transport)
    : strand(strand),
      options(std::move(options)),
      host_key(transport->host_key()),
      session_id(to_bytes(transport->session_id())),
      server_identification(transport->server_identification()),
      transport_(std::move(transport)),
      changed_(strand),
      keep_alive_timer_(strand) {}

Task<Result<std::shared_ptr<ConnectionState>>> ConnectionState::open(
    Task<Result<std::unique_ptr<ByteStream>>> stream, ConnectionOptions options) {
  auto strand = co_await rt::asio::this_coro::executor;
  // Uses options.transport before `options` is moved into the connection below.
  auto transport = CO_TRY(co_await Transport::open(CO_TRY(co_await std::move(stream)), options.transport));

  // The last reference may be dropped on any thread, but the destructor must run on the connection's own
  // strand.
  std::shared_ptr<ConnectionState> connection(
      new ConnectionState(strand, std::move(options), std::move(transport)), [](ConnectionState* connection) {
        rt::asio::post(connection->strand, [connection] { delete connection; });
      });
  // The loop holds a reference of its own, so the connection exists until end_ is set, even if all
  // other owners are gone.
  rt::spawn(strand, receive_all(connection));
  co_return connection;
}

void ConnectionState::close() {
  // Posting makes this callable from any thread, and the captured reference keeps the connection
  // until the job has run.
  rt::asio::post(strand, [connection = shared_from_this()] {
    connection->end(Error(Error::Kind::cancelled, "The connection was closed"));
  });
}

// Waits for input with receive(), then works through what is already there with next() until that
// gives an empty message. The channels concerned are rung once after the whole batch instead of
// once per message.
Task<> ConnectionState::receive_all(std::shared_ptr<ConnectionState> self) {
  while (!self->end_) {
    auto message = co_await self->transport_->receive();
    while (message && !message->empty()) {
      if (auto handled = self->handle(*message); !handled) {
        // A handler's error takes the same way out as a network error: it stops the batch and ends
        // the connection below.
        message = std::unexpected(std::move(handled).error());
      } else {
        message = self->transport_->next();
      }
    }
    // Comes before end(), so that readers are told of output that arrived ahead of an error. The
    // flag is cleared first, so that the channel can be listed again.
    for (auto& channel : std::exchange(self->to_ring_, {})) {
      channel->to_ring = false;
      channel->inbox.ring();
      channel->give_window();
    }
    if (!message) self->end(std::move(message).error());
  }
}

// Asks for a response after each silent interval. With an interval of 10 seconds and nothing heard
// since 0, it asks at 10, 20 and 30 and ends the connection at 40. Whatever arrives after a
// request resets the count. Needs options.keep_alive to have a value, which signed_in() checks.
Task<> ConnectionState::keep_alive(std::shared_ptr<ConnectionState> self) {
  using Clock = std::chrono::steady_clock;
  Clock::time_point asked{};
  int unanswered = 0;
  while (!self->end_) {
    auto heard = self->transport_->last_heard();
    if (heard > asked) unanswered = 0;
    // Counts from the later of the two, so that an unanswered request also gets a full interval.
    auto due = std::max(heard, asked) + *self->options.keep_alive;
    if (Clock::now() < due) {
      self->keep_alive_timer_.expires_at(due);
      // end() cancels the timer; the loop then sees end_ and stops.
      co_await self->keep_alive_timer_.async_wait(rt::as_result);
    } else if (unanswered == keep_alive_attempts) {
      self->end(silent());
    } else {
      self->ask_for_response();
      asked = Clock::now();
      ++unanswered;
    }
  }
}

// The end

void ConnectionState::end(Error reason) {
  // The first reason stays; later calls change nothing.
  if (end_) return;
  {
    std::lock_guard lock(end_guard_);
    // Once disconnect() has begun, a network error is to be expected and is reported as this
    // side's own closing.
    end_ = leaving_ ? Error(Error::Kind::cancelled, "The connection was closed") : std::move(reason);
  }
  transport_->close();
  // end_ is already set here, so whoever is woken finds the reason. The map is emptied before the
  // channels are told.
  for (auto& [id, channel] : std::exchange(channels_, {})) channel->end(*end_);
  changed_.notify_all();
  // Without this, keep_alive() would hold its reference to the connection until the timer ran out.
  keep_alive_timer_.cancel();
}

std::optional<Error> ConnectionState::end_reason() const {
  std::lock_guard lock(end_guard_);
  return end_;
}

Task<> ConnectionState::ended() {
  while (!end_) co_await changed_.wait();
}

Task<bool> ConnectionState::responds(std::chrono::milliseconds limit) {
  if (end_) co_return false;
  auto asked = std::chrono::steady_clock::now();
  ask_for_response();
  co_await rt::within(limit, [](ConnectionState& state, auto asked) -> Task<> {
    while (!state.end_ && state.transport_->last_heard() < asked) co_await state.changed_.wait();
  }(*this, asked));
  // Judges by last_heard() and not by how the wait ended, so other traffic from the server counts
  // as a response too.
  co_return !end_ && transport_->last_heard() >= asked;
}

// Replies to global requests come in the order of the requests, so the reply to this one shows
// that the server has got everything sent before it. With 4 requests asked and 2 answered, this
// becomes the fifth, and the wait lasts until responses_ is 5.
Task<> ConnectionState::catch_up(std::chrono::milliseconds limit) {
  ask_for_response();
  co_await rt::within(limit, [](ConnectionState& state, uint64_t request) -> Task<> {
    while (!state.end_ && state.responses_ < request) co_await state.changed_.wait();
  }(*this, asked_));
}

void ConnectionState::ask_for_response() {
  // A server that doesn't know this name must still reply, with a failure, and that is response
  // enough.
  send(GlobalRequest{"keepalive@openssh.com", true});
  ++asked_;
}

Result<> ConnectionState::on_response() {
  ++responses_;
  changed_.notify_all();
  return {};
}

Task<> ConnectionState::probe(std::chrono::milliseconds limit) {
  if (!co_await responds(limit)) end(silent());
}

Task<Result<>> ConnectionState::disconnect(uint32_t reason, std::string text, std::string language) {
  if (end_) co_return std::unexpected(*end_);
  // Set before sending, because the server may drop the connection as soon as it reads the
  // message.
  leaving_ = true;
  auto done = co_await rt::within(disconnect_limit,
                                  transport_->disconnect(reason, std::move(text), std::move(language)));
  // Ends the connection whether or not the message went out; `done` is empty if the time ran out.
  end(Error(Error::Kind::cancelled, "The connection was closed"));
  if (!done)
    co_return fail(Error::Kind::timed_out, "The server did not accept the disconnect message in time");
  co_return std::move(*done);
}

// Sign-in

Task<Result<>> ConnectionState::begin_sign_in() {
  // The service is requested once per connection; later steps of sign-in skip this.
  if (service_accepted_) co_return Result<>();
  Bytes answer = CO_TRY(co_await ask([](BlobWriter& out) { write(out, ServiceRequest{"ssh-userauth"}); }));
  // handle() also stores authentication replies as answers, so the type must be checked. The first
  // byte exists because receive_all() passes on no empty message.
  if (answer[0] != ServiceAccept::number)
    co_return fail(Error::Kind::protocol,
                   "The server sent an authentication reply before authentication started");
  service_accepted_ = true;
  co_return Result<>();
}

void ConnectionState::signed_in() {
  if (options.keep_alive) rt::spawn(strand, keep_alive(shared_from_this()));
}

// Waits for the single reply to a step of sign-in, which handle() puts into answer_.
Task<Result<Bytes>> ConnectionState::answer() {
  struct Expecting {
    ConnectionState& connection;
    // Runs on every way out, cancellation included. If no answer has come, the connection must
    // end: a late one would otherwise be taken for the reply to the next step. After a timeout,
    // end() has already run and this call changes nothing.
    ~Expecting() {
      connection.awaits_answer_ = false;
      if (!std::exchange(connection.answer_, {}))
        connection.end(Error(Error::Kind::cancelled, "Sign-in was cancelled"));
    }
  } expecting{*this};
  awaits_answer_ = true;
  auto wait = [](ConnectionState& connection) -> Task<> {
    while (!connection.answer_ && !connection.end_) co_await connection.changed_.wait();
  };
  if (!co_await rt::within(options.sign_in_limit, wait(*this)))
    end(Error(Error::Kind::timed_out, "The server did not respond in time"));
  // Without an answer the wait stopped because of end_, or the timeout has just set it, so there
  // is a reason to return.
  if (!answer_) co_return std::unexpected(*end_);
  // Copied into the result before the destructor of `expecting` clears answer_.
  co_return *answer_;
}

std::string ConnectionState::signature_algorithm(const PublicKey& key) const {
  // The key's order decides, not the server's. If none matches, as when the server has named none,
  // the key's own algorithm is used.
  auto& taken = transport_->server_signature_algorithms();
  for (auto algorithm : key.signature_algorithms())
    if (std::ranges::find(taken, algorithm) != taken.end()) return std::string(algorithm);
  return std::string(key.algorithm());
}

Result<> ConnectionState::on(const SignInBanner& banner, BlobReader&) {
  // banner_left_ is one allowance for all banners together: with 10 bytes left, a text of 25 is
  // cut to 10, and later ones are dropped as empty.
  std::string text(banner.text.substr(0, banner_left_));
  banner_left_ -= text.size();
  if (options.on_banner && !text.empty()) options.on_banner(std::move(text));
  return {};
}

// Channels

Task<Result<std::unique_ptr<Channel>>> ConnectionState::open_channel(std::string type, Bytes details) {
  if (end_) co_return std::unexpected(*end_);
  using State = Channel::State;
  auto state = std::make_shared<State>(shared_from_this(), next_channel_++);
  // Entered before the request is sent, because the reply is matched by this number.
  channels_.emplace(state->id, state);
  // Exists before the wait, so that a refusal, a timeout or a cancellation destroys it on the way
  // out.
  std::unique_ptr<Channel> channel(new Channel(state));
  send(ChannelOpen{type, state->id, State::window_size, State::largest_data}, details);

  auto opened = co_await rt::within(options.channel_limit, state->opened());
  // The entry isn't erased here: a late confirmation must still find it, or it would count as a
  // protocol error and end the connection.
  if (!opened) co_return fail(Error::Kind::timed_out, "The server did not open the channel in time");
  CO_TRY(std::move(*opened));
  co_return channel;
}

void ConnectionState::send_data(uint32_t channel, ByteView data) {
  // Checks neither the window nor the largest packet size; the caller must keep to both.
  transport_->send(
      [&](BlobWriter& out) { out.u8(ChannelData::number).u32(channel).u32(uint32_t(data.size())); }, data);
}

// Finds a channel only if it is in the state that the message requires: `open` is false for
// replies to an opening, which may come once.
Result<std::shared_ptr<Channel::State>> ConnectionState::channel(uint32_t id, bool open) {
  auto found = channels_.find(id);
  if (found == channels_.end() || found->second->open != open)
    return fail(Error::Kind::protocol, "The server referred to a channel that does not exist");
  return found->second;
}

// Channels that the server wants to open are all refused.
Result<> ConnectionState::on(const ChannelOpen& open, BlobReader&) {
  send(ChannelOpenFailure{open.sender, ChannelOpenFailure::unknown_channel_type, "not offered", ""});
  return {};
}

Result<> ConnectionState::on(const ChannelOpenConfirmation& message, BlobReader&) {
  auto state = TRY(channel(message.channel, false));
  // With a limit of zero, no data could ever be sent.
  if (message.largest_packet == 0)
    return fail(Error::Kind::protocol, "The server opened a channel with a packet size of zero");
  state->open = true;
  state->peer = message.sender;
  state->window = message.window;
  state->largest = std::min(message.largest_packet, Channel::State::largest_data);
  // A channel given up during the opening can be closed only now, since a close message must carry
  // the server's number for it.
  if (state->abandoned) state->close();
  state->changed.notify_all();
  return {};
}

Result<> ConnectionState::on(const ChannelOpenFailure& message, BlobReader&) {
  auto state = TRY(channel(message.channel, false));
  channels_.erase(message.channel);
  // The readable message gets the printable form of the server's text; the raw text goes along
  // separately.
  state->end(Error(Error::Kind::refused_channel,
                   "The server refused to open the channel: " + printable(message.description), nullptr,
                   message.reason, std::string(message.description)));
  return {};
}

Result<> ConnectionState::on(const ChannelWindowAdjust& message, BlobReader&) {
  auto state = TRY(channel(message.channel));
  state->window = std::min<uint64_t>(state->window + message.more, UINT32_MAX);
  state->changed.notify_all();
  return {};
}

Result<> ConnectionState::take_output(uint32_t id, uint32_t source, ByteView data) {
  auto state = TRY(channel(id));
  // Keeps the subtraction below from going under zero. With 1000 bytes left, 600 are accepted and
  // leave 400; another 600 without new window end the connection.
  if (data.size() > state->peer_window)
    return fail(Error::Kind::protocol, "The server sent more data than the channel window allows");
  state->peer_window -= uint32_t(data.size());
  // Output for an abandoned channel is charged to the window like other output, then dropped.
  if (state->abandoned) return {};
  state->inbox.put_output(source, data);
  ring_later(state);
  return {};
}

void ConnectionState::ring_later(const std::shared_ptr<Channel::State>& state) {
  // The flag keeps a channel from being listed twice: ten messages in a batch lead to one ring.
  if (!std::exchange(state->to_ring, true)) to_ring_.push_back(state);
}

Result<> ConnectionState::on(const ChannelData& message, BlobReader&) {
  return take_output(message.channel, Output::standard, message.data);
}

Result<> ConnectionState::on(const ChannelExtendedData& message, BlobReader&) {
  return take_output(message.channel, message.type, message.data);
}

Result<> ConnectionState::on(const ChannelEof& message, BlobReader&) {
  auto state = TRY(channel(message.channel));
  // A repeated end of output is ignored, so the reader gets the event once.
  if (std::exchange(state->output_ended, true)) return {};
  state->inbox.put(EndOfOutput{});
  ring_later(state);
  return {};
}

Result<> ConnectionState::on(const ChannelClose& message, BlobReader&) {
  auto state = TRY(channel(message.channel));
  channels_.erase(message.channel);
  // Each side sends one close; this answers the server's unless ours has gone out already.
  if (!std::exchange(state->close_sent, true)) send(ChannelClose{state->peer});
  // Put in before end(), so the event follows the output that is already in the inbox.
  state->inbox.put(ChannelClosed{});
  state->end(Error(Error::Kind::closed, "The server closed the channel"));
  return {};
}

Result<> ConnectionState::on(const ChannelRequest& message, BlobReader& details) {
  auto state = TRY(channel(message.channel));
  // The first exit report counts and later ones are ignored.
  if (message.name.starts_with("exit-") && std::exchange(state->exited, true)) return {};
  if (message.name == "exit-status") {
    state->inbox.put(ExitStatus{details.u32()});
  } else if (message.name == "exit-signal") {
    ExitSignal event;
    event.name = details.text();
    event.core_dumped = details.boolean();
    event.message = details.text();
    state->inbox.put(std::move(event));
  } else if (message.wants_reply) {
    // Other requests are unsupported, and the server is told so only if it asked for a reply.
    send(ChannelFailure{state->peer});
  }
  ring_later(state);
  return {};
}

Result<> ConnectionState::on_answer(uint32_t id, bool success) {
  auto state = TRY(channel(id));
  // Replies carry no request number. They come in the order of the requests, so each belongs to
  // the front of the queue, and with an empty queue there is nothing it could answer.
  if (state->unanswered.empty()) return fail(Error::Kind::protocol, "The server sent an unexpected reply");
  auto request = std::move(state->unanswered.front());
  state->unanswered.pop_front();
  if (!success) {
    // Keeps the first refusal. The copy must be made before `request` is moved into the event
    // below.
    if (!state->refused) state->refused = request;
    state->inbox.put(RequestRefused{std::move(request)});
    ring_later(state);
  }
  state->changed.notify_all();
  return {};
}

Result<> ConnectionState::on(const ChannelSuccess& message, BlobReader&) {
  return on_answer(message.channel, true);
}
Result<> ConnectionState::on(const ChannelFailure& message, BlobReader&) {
  return on_answer(message.channel, false);
}

Result<> ConnectionState::on(const GlobalRequest& message, BlobReader&) {
  if (message.wants_reply) send(RequestFailure{});
  return {};
}

// Every message

template <class Message>
Result<> ConnectionState::handle_as(ConnectionState& connection, BlobReader& in) {
  // Reads the fixed fields and leaves `in` behind them, so that on() can read what follows, as
  // ChannelRequest does for the exit status.
  auto message = read<Message>(in);
  if (!message) return fail(Error::Kind::protocol, "The server sent an incomplete message");
  return connection.on(*message, in);
}

// Builds a table at compile time with a place for each value of the type byte; places without a
// handler stay null.
template <class... Messages>
constexpr auto ConnectionState::handlers_for() {
  std::array<Result<> (*)(ConnectionState&, BlobReader&), 256> handlers{};
  ((handlers[Messages::number] = &handle_as<Messages>), ...);
  return handlers;
}

Result<> ConnectionState::handle(ByteView message) {
  static constexpr auto handlers =
      handlers_for<SignInBanner, GlobalRequest, RequestSuccess, RequestFailure, ChannelOpen,
                   ChannelOpenConfirmation, ChannelOpenFailure, ChannelWindowAdjust, ChannelData,
                   ChannelExtendedData, ChannelEof, ChannelClose, ChannelRequest, ChannelSuccess,
                   ChannelFailure>();
  BlobReader in(message);
  uint8_t number = in.u8();
  if (handlers[number]) return handlers[number](*this, in);

  // Replies to sign-in have no handler and go to answer(). Banners lie in the same range of
  // numbers but have one, so they were dealt with above.
  bool of_sign_in =
      number == ServiceAccept::number || (number >= SignInRequest::number && number < GlobalRequest::number);
  if (!of_sign_in) {
    // An unknown message is rejected without ending the connection.
    transport_->reject_message();
    return {};
  }
  // One reply per step: one that nobody waits for, or a second before the first is taken, is a
  // protocol error.
  if (!awaits_answer_ || answer_) return fail(Error::Kind::protocol, "The server sent an unexpected reply");
  answer_ = to_bytes(message);
  changed_.notify_all();
  return {};
}

}  // namespace vostel::wire::ssh
