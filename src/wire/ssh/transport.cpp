/*
 * Runs an SSH client connection over a byte stream, from the greeting through the first key
 * exchange to encrypted messages both ways. Transport is a thin handle on a shared State, which
 * the writing task and waiting calls keep alive. Outgoing messages enter a queue that the writing
 * task empties in batches, while receive() reads incoming ones and also runs the later key
 * exchanges. open() must come first: it starts the writing task, then greets, then exchanges keys.
 * Whatever fails, end() records the first error for the others to find.
 */
#include "wire/ssh/transport.h"

#include "rt/race.h"
#include "wire/ssh/transport_state.h"

namespace vostel::wire::ssh {
namespace {

using namespace std::chrono_literals;

/// Bulk data must wait while this much is queued for sending.
constexpr size_t most_waiting = 256 * 1024;
/// The connection ends when this much is queued: the server causes responses but doesn't read them.
constexpr size_t most_unread = 1024 * 1024;
/// The same for messages that the server sends during a key exchange. Enough for the windows of many
/// channels.
constexpr size_t most_early = 64 * 1024 * 1024;
/// A connection that is idle for this long frees its buffers.
constexpr auto rest = 1s;

/// Servers may send other lines before their version (RFC 4253). OpenSSH accepts as many.
constexpr size_t longest_greeting = 8192;
constexpr int most_greetings = 1024;
/// How long the next line may take. Other servers, for example for mail, greet and then wait.
constexpr auto greeting_pause = 10s;

Error too_slow(std::chrono::seconds limit, std::string_view what) {
  return {Error::Kind::timed_out,
          fmt::format("The server took more than {} seconds to {}", limit.count(), what)};
}

// An empty outer result means that the limit passed; otherwise it holds the task's own result,
// which may itself be an error and keeps its own text.
Task<Result<>> limited(std::chrono::seconds limit, Task<Result<>> task, std::string_view what) {
  auto result = co_await rt::within(limit, std::move(task));
  if (result) co_return std::move(*result);
  co_return std::unexpected(too_slow(limit, what));
}

}  // namespace

// offer_ reads options_, as the parameter has been moved from by then. This relies on options_
// being declared before offer_ in the class.
Transport::State::State(rt::Executor executor, std::unique_ptr<ByteStream> stream, TransportOptions options)
    : stream_(std::move(stream)),
      options_(std::move(options)),
      something_to_write_(executor),
      progress_(executor),
      offer_(KeyExchangeInit::offering(options_.algorithms)) {}

Task<> Transport::State::write(std::shared_ptr<State> self) {
  State& state = *self;
  PacketWriter::Buffer batch;
  // Yields an error code: set if the timer was cancelled because there may be work, clear if the
  // time ran out.
  auto wait = [&](auto until) {
    state.something_to_write_.expires_at(until);
    return state.something_to_write_.async_wait(rt::as_result);
  };
  while (!state.ended_) {
    if (state.writer_.size() == 0) {
      auto [woken] = co_await wait(Clock::now() + rest);
      if (woken || state.writer_.size() > 0) continue;  // a message was queued just after the timeout
      batch = {};
      state.writer_.take();
      // While we have an exchange under way, the deadline is 60 seconds (by default) after we
      // asked for keys; otherwise it is 3600 seconds after the last keys were made.
      bool asked = state.exchanging_keys();
      auto limit = state.options_.key_exchange_limit;
      auto [woken_later] =
          co_await wait(asked ? state.keys_asked_for_ + limit : state.keys_made_ + state.options_.rekey_time);
      if (woken_later) continue;
      if (!asked)
        state.renew_keys();
      else if (state.server_init_.empty())  // otherwise receive() checks the time limit
        state.end(too_slow(limit, "exchange keys"));
      continue;
    }
    batch = state.writer_.take(std::move(batch));
    // The queue is empty now although this batch isn't sent yet, so disconnect() checks this flag
    // as well as the queue's size.
    state.writing_ = true;
    state.progress_.notify_all();
    auto written = co_await state.stream_->write(batch);
    state.writing_ = false;
    state.progress_.notify_all();
    // If end() closed the stream during this write, its earlier error stays.
    if (!written) state.end(std::move(written).error());
  }
}

Task<Result<>> Transport::State::greet() {
  writer_.add_raw(as_bytes(options_.identification + "\r\n"));
  begin_key_exchange();
  for (int i = 0; i < most_greetings; ++i) {
    auto line = CO_TRY(reader_.next_line(longest_greeting));
    while (!line) {
      // Until a first line has come, just the limit in open() applies. Afterwards the 10 seconds
      // count anew for each read, not for the whole line.
      CO_TRY(greeting_.empty() ? co_await fill()
                               : co_await limited(greeting_pause, fill(), "identify itself"));
      line = CO_TRY(reader_.next_line(longest_greeting));
    }
    if (!line->starts_with("SSH-")) {
      if (greeting_.empty()) greeting_ = std::move(*line);
      continue;
    }
    // open() takes a leftover greeting as a sign that this isn't an SSH server, and would replace
    // the version error below with that one.
    greeting_.clear();
    server_identification = std::move(*line);
    // A server that speaks version 2 and older ones says 1.99. "SSH-1.5-x" fails here.
    if (server_identification.starts_with("SSH-2.0-") || server_identification.starts_with("SSH-1.99-"))
      co_return Result<>();
    co_return fail(Error::Kind::protocol, "The server does not support SSH protocol version 2");
  }
  co_return fail(Error::Kind::protocol, "This is not an SSH server");
}

Task<Result<>> Transport::State::fill() {
  size_t count = CO_TRY(co_await stream_->read_some(reader_.room()));
  if (count == 0) co_return fail(Error::Kind::closed, "The server closed the connection");
  reader_.filled(count);
  last_heard = Clock::now();
  co_return Result<>();
}

Task<Result<ByteView>> Transport::State::receive() {
  auto self = shared_from_this();
  for (;;) {
    // An empty view means either that no complete message has arrived or that the server has
    // started a key exchange; server_init_ tells them apart. After an exchange, next() first hands
    // out the messages set aside meanwhile.
    ByteView message = CO_TRY(next());
    if (!message.empty()) co_return message;
    auto done = server_init_.empty()
                    ? co_await fill()
                    : co_await limited(options_.key_exchange_limit, exchange_keys(), "exchange keys");
    if (!done) co_return end(std::move(done).error());
  }
}

Result<ByteView> Transport::State::next() {
  for (;;) {
    if (ended_) return std::unexpected(*ended_);
    // The packets that follow belong to the exchange and must be left to receive_own().
    if (!server_init_.empty()) return ByteView();
    if (early_read_ < early_.size()) {
      BlobReader in(ByteView(early_).subspan(early_read_));
      ByteView message = in.string();
      // The view points into early_, so the buffer is freed one call after the last message. Two
      // messages of 3 bytes take 7 each with their lengths: early_read_ becomes 7, then 14, and
      // the third call frees the buffer.
      early_read_ = early_.size() - in.left();
      return message;
    }
    if (!early_.empty()) {
      early_ = {};
      early_read_ = 0;
    }
    auto message = reader_.next();
    if (!message) return end(std::move(message).error());
    if (!*message) return ByteView();

    ByteView bytes = **message;
    uint8_t number = bytes[0];
    if (number > last_key_exchange_number) {
      if (number == SignInSuccess::number) signed_in();
      if (reader_.bytes_under_these_keys() >= options_.rekey_bytes) renew_keys();
      return bytes;
    }
    switch (number) {
      case Disconnect::number:
        return end(disconnected(bytes));
      case ExtensionInfo::number:
        learn_extensions(bytes);
        break;
      case KeyExchangeInit::number:
        // A copy, since the exchange hash needs these bytes after the reader has moved on. The
        // loop's next turn returns an empty view, which sends receive() into exchange_keys().
        server_init_ = to_bytes(bytes);
        break;
      case ignore_number:
      case debug_number:
      case Unimplemented::number:
        break;
      case ServiceAccept::number:
        return bytes;
      default:
        return end(
            {Error::Kind::protocol, fmt::format("The server sent an unexpected message ({})", number)});
    }
  }
}

Task<Result<ByteView>> Transport::State::receive_own(std::optional<uint8_t> expected) {
  for (;;) {
    auto message = CO_TRY(reader_.next());
    if (!message) {
      CO_TRY(co_await fill());
      continue;
    }
    uint8_t number = (*message)[0];
    // Without an expected number, any from 22 to 49 will do. exchange_keys() uses this to drop a
    // message that the server sent on a wrong guess.
    if (expected ? number == *expected : number > new_keys_number && number <= last_key_exchange_number)
      co_return *message;
    if (number == Disconnect::number) co_return std::unexpected(disconnected(*message));
    bool is_first = keys_made_ == Clock::time_point();
    if (!is_first && number > last_key_exchange_number) {
      // next() doesn't look at the numbers of these messages again, so a sign-in must be noticed
      // here. Above 64 MiB the message falls through to the failure below.
      BlobWriter(early_).string(*message);
      if (number == SignInSuccess::number) signed_in();
      if (early_.size() <= most_early) continue;
    }
    bool meaningless = number == ignore_number || number == debug_number || number == Unimplemented::number;
    if (!meaningless || (strict_ && is_first))
      co_return fail(Error::Kind::protocol,
                     fmt::format("The server sent message {} during a key exchange", number));
  }
}

Error Transport::State::disconnected(ByteView message) const {
  BlobReader in(message.subspan(1));
  auto [reason, description, language] = read_members<Disconnect>(in);
  return {Error::Kind::disconnected,
          description.empty() ? "The server closed the connection"
                              : "The server closed the connection: " + printable(description),
          nullptr, reason, std::string(description)};
}

void Transport::State::learn_extensions(ByteView message) {
  BlobReader in(message.subspan(1));
  // The count comes from the server, so ok() ends the loop if the message holds fewer pairs than
  // it claims.
  for (uint32_t left = in.u32(); left > 0 && in.ok(); --left) {
    std::string_view name = in.text(), value = in.text();
    if (name == "server-sig-algs") signature_algorithms = split_names(value);
  }
}

void Transport::State::signed_in() {
  // Starting again would free the buffer that holds the server's message.
  if (std::exchange(signed_in_, true)) return;
  // change_keys() set these flags for compression that waits for the sign-in. In later exchanges
  // it starts such compression itself, as signed_in_ is then set.
  if (compress_after_sign_in_) writer_.start_compression();
  if (decompress_after_sign_in_) reader_.start_compression();
}

BlobWriter Transport::State::begin_message() {
  // All messages sent by callers are built in this one buffer. send() doesn't suspend before
  // finish_message(), so tasks can't mix their messages, but a `write` that itself calls send()
  // would wipe what it has written.
  message_.clear();
  return BlobWriter(message_);
}

void Transport::State::finish_message(ByteView data) {
  if (ended_) return;
  if (exchanging_keys()) {
    // One length covers both parts, so release_held_messages() reads them as one string: 9 bytes
    // of head and 1000 of data are stored with the length 1009.
    BlobWriter(held_).u32(uint32_t(message_.size() + data.size())).bytes(message_).bytes(data);
  } else {
    writer_.add(message_, data);
    if (writer_.bytes_under_these_keys() >= options_.rekey_bytes) renew_keys();
  }
  wake_writer();
}

void Transport::State::send_own(ByteView message) {
  if (ended_) return;
  writer_.add(message);
  wake_writer();
}

void Transport::State::wake_writer() {
  if (writer_.size() + held_.size() > most_unread)
    end({Error::Kind::protocol, "The server keeps sending requests without reading the replies"});
  // Ends the wait in write() at once. If that task is busy sending instead, nothing is lost, as it
  // checks the queue's size before it waits again.
  something_to_write_.cancel();
}

void Transport::State::reject_message() { send_own(Unimplemented{reader_.sequence() - 1}); }

bool Transport::State::congested() const { return writer_.size() + held_.size() >= most_waiting; }

Task<Result<>> Transport::State::writable() {
  // Keeps the state alive if the Transport is destroyed during the wait. The condition is tested
  // again after each signal, since another woken task may have filled the queue.
  auto self = shared_from_this();
  while (!ended_ && congested()) co_await progress_.wait();
  if (ended_) co_return std::unexpected(*ended_);
  co_return Result<>();
}

Task<Result<>> Transport::State::disconnect(uint32_t reason, std::string text, std::string language) {
  auto self = shared_from_this();
  if (ended_) co_return std::unexpected(*ended_);
  send_own(Disconnect{reason, text, language});
  // After the disconnect message the server may close the stream before our write returns, which isn't an
  // error.
  while (!ended_ && (writing_ || writer_.size() > 0)) co_await progress_.wait();
  // If the transport ended during the wait, the earlier error stays, and the caller gets success
  // all the same.
  end({Error::Kind::cancelled, "This side closed the connection"});
  co_return Result<>();
}

std::unexpected<Error> Transport::State::end(Error error) {
  if (!ended_) {
    // Set before the waiting tasks are woken, as they look here for the reason.
    ended_ = std::move(error);
    stream_->close();
    something_to_write_.cancel();
    progress_.notify_all();
  }
  return std::unexpected(*ended_);
}

Transport::Transport(std::shared_ptr<State> state) : state_(std::move(state)) {}

// The writing task shares the state, so dropping our pointer alone would neither stop it nor close
// the stream.
Transport::~Transport() { close(); }

Task<Result<std::unique_ptr<Transport>>> Transport::open(std::unique_ptr<ByteStream> stream,
                                                         TransportOptions options) {
  CO_TRY(options.algorithms.check());
  auto greeting_limit = options.identification_limit, exchange_limit = options.key_exchange_limit;
  auto executor = co_await rt::asio::this_coro::executor;
  auto state = std::make_shared<State>(executor, std::move(stream), std::move(options));
  // From here on, leaving early destroys this object, and its destructor ends the writing task
  // too.
  std::unique_ptr<Transport> transport(new Transport(state));
  rt::spawn(executor, State::write(state));
  auto done = co_await limited(greeting_limit, state->greet(), "identify itself");
  if (!done && !state->greeting().empty())
    done =
        fail(Error::Kind::protocol, fmt::format("The server did not respond as an SSH server. It sent \"{}\"",
                                                printable(state->greeting())));
  if (done) done = co_await limited(exchange_limit, state->first_key_exchange(), "exchange keys");
  // end() returns the first error: if a failed write closed the stream, the caller learns that
  // cause, not the failed read that followed.
  if (!done) co_return state->end(std::move(done).error());
  co_return transport;
}

// The first exchange has set the key before open() returns a transport.
const PublicKey& Transport::host_key() const { return *state_->host_key; }
ByteView Transport::session_id() const { return state_->session_id; }
const std::string& Transport::server_identification() const { return state_->server_identification; }
const std::vector<std::string>& Transport::server_signature_algorithms() const {
  return state_->signature_algorithms;
}
std::chrono::steady_clock::time_point Transport::last_heard() const { return state_->last_heard; }

Task<Result<ByteView>> Transport::receive() { return state_->receive(); }
Result<ByteView> Transport::next() { return state_->next(); }
void Transport::reject_message() { state_->reject_message(); }
BlobWriter Transport::begin_message() { return state_->begin_message(); }
void Transport::finish_message(ByteView data) { state_->finish_message(data); }
bool Transport::congested() const { return state_->congested(); }
Task<Result<>> Transport::writable() { return state_->writable(); }
Task<Result<>> Transport::disconnect(uint32_t reason, std::string text, std::string language) {
  return state_->disconnect(reason, std::move(text), std::move(language));
}
void Transport::close() { state_->end({Error::Kind::cancelled, "This side closed the connection"}); }

}  // namespace vostel::wire::ssh
