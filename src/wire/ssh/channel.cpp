/*
 * Implements SSH channels in two layers. Channel is the public handle, callable from any executor;
 * it encodes requests and moves the work to the connection's strand, where State keeps the flags,
 * windows and pending requests without locks. Reading is the exception: it takes events straight
 * from the inbox, and the window is then enlarged on the strand. Whatever ends a channel goes
 * through State::end(), which records the reason and wakes all who wait.
 */
#include "wire/ssh/channel.h"

#include "wire/ssh/channel_state.h"

namespace vostel::wire::ssh {
namespace {

// Streams know fewer kinds of errors, so closed and disconnected become one and the rest become
// other; the text keeps the causes.
StreamError stream_error(const Error& error) {
  using Kind = StreamError::Kind;
  Kind kind = Kind::other;
  if (error.kind == Error::Kind::timed_out) kind = Kind::timed_out;
  if (error.kind == Error::Kind::reset) kind = Kind::reset;
  if (error.kind == Error::Kind::closed || error.kind == Error::Kind::disconnected) kind = Kind::closed;
  return {kind, error.with_causes()};
}

template <class T>
Result<T, StreamError> for_stream(Result<T> result) {
  return with_error(std::move(result), stream_error);
}

}  // namespace

// The public interface

Channel::~Channel() { close(); }

template <class T>
Task<T> Channel::on_strand(Task<T> task) {
  // state_ goes along because the task is a member coroutine of State, which refers to it by a
  // bare pointer.
  return run_on(state_->connection->strand, state_, std::move(task));
}

Task<Result<>> Channel::request(std::string name, bool wants_reply, Bytes details) {
  return on_strand(state_->request(std::move(name), wants_reply, std::move(details)));
}

Task<Result<>> Channel::request_pty(Pty pty) {
  constexpr uint8_t end_of_modes = 0;
  Bytes modes, details;
  BlobWriter mode_writer(modes);
  for (auto [mode, value] : pty.modes) mode_writer.u8(mode).u32(value);
  // The modes are one string inside the request: an opcode and a 32-bit value for each, then a
  // zero byte. A single mode thus takes 5 + 1 = 6 bytes.
  mode_writer.u8(end_of_modes);
  BlobWriter(details)
      .string(pty.terminal)
      .u32(pty.columns)
      .u32(pty.rows)
      .u32(pty.width)
      .u32(pty.height)
      .string(modes);
  return request("pty-req", true, std::move(details));
}

Task<Result<>> Channel::request_shell() { return request("shell", true, {}); }

Task<Result<>> Channel::request_exec(std::string command) {
  Bytes details;
  BlobWriter(details).string(command);
  return request("exec", true, std::move(details));
}

Task<Result<>> Channel::request_subsystem(std::string name) {
  Bytes details;
  BlobWriter(details).string(name);
  return request("subsystem", true, std::move(details));
}

Task<Result<>> Channel::request_environment(std::string name, std::string value) {
  Bytes details;
  BlobWriter(details).string(name).string(value);
  // Without a wanted reply the name isn't queued in unanswered, so answered() doesn't wait for it.
  return request("env", false, std::move(details));
}

Task<Result<>> Channel::resize(uint32_t columns, uint32_t rows, uint32_t width, uint32_t height) {
  Bytes details;
  BlobWriter(details).u32(columns).u32(rows).u32(width).u32(height);
  return request("window-change", false, std::move(details));
}

Task<Result<>> Channel::signal(std::string name) {
  Bytes details;
  BlobWriter(details).string(name);
  return request("signal", false, std::move(details));
}

Task<Result<>> Channel::answered() { return on_strand(state_->answered()); }

rt::Executor Channel::executor() const { return state_->connection->strand; }

Task<Result<ChannelEvent>> Channel::next() {
  // The state is a parameter, not a capture: the lambda is gone once this returns, while
  // parameters live in the coroutine. The State thus outlasts a Channel dropped during the wait.
  return [](std::shared_ptr<State> state) -> Task<Result<ChannelEvent>> {
    for (;;) {
      if (auto event = state->inbox.take()) co_return std::move(*event);
      co_await state->inbox.wait();
    }
  }(state_);
}

Task<Result<size_t, StreamError>> Channel::read_some(std::span<uint8_t> into) {
  return [](std::shared_ptr<State> state, std::span<uint8_t> into) -> Task<Result<size_t, StreamError>> {
    co_return for_stream(co_await state->inbox.read(into));
  }(state_, into);
}

Task<Result<void, StreamError>> Channel::write(ByteView bytes) {
  return on_strand(state_->write_to_stream(bytes));
}

Task<> Channel::finish_writing() { return on_strand(state_->finish_writing()); }

void Channel::close() {
  // Ends the inbox at once, so a waiting reader needn't wait for the strand. The rest is posted
  // with its own reference to the State, since the destructor calls this too.
  state_->inbox.end(Error(Error::Kind::cancelled, "The channel was closed"));
  state_->inbox.ring();
  rt::asio::post(state_->connection->strand, [state = state_] { state->close(); });
}

// On the connection's strand

Channel::State::State(std::shared_ptr<ConnectionState> owner, uint32_t id)
    : connection(std::move(owner)),
      id(id),
      inbox([this] {
        // The reader may be on any executor, hence the post. shared_from_this() is called only
        // when the inbox calls back; within the constructor no shared_ptr owns the State yet.
        rt::asio::post(connection->strand, [self = shared_from_this()] { self->give_window(); });
      }),
      changed(connection->strand) {}

Task<Result<>> Channel::State::opened() {
  while (!open && !ended) co_await changed.wait();
  if (ended) co_return std::unexpected(*ended);
  co_return Result<>();
}

Task<Result<void, StreamError>> Channel::State::write_to_stream(ByteView bytes) {
  co_return for_stream(co_await write(bytes));
}

Task<Result<>> Channel::State::write(ByteView bytes) {
  // Held until the last byte is sent, even across waits, so that other writes can't come in
  // between.
  auto turn = co_await writing.lock();
  while (!bytes.empty()) {
    if (ended) co_return std::unexpected(*ended);
    if (end_of_data_sent) co_return fail(Error::Kind::invalid, "The channel is already closed for writing");
    // After either wait the loop starts again from the checks, since the channel may have ended
    // meanwhile. With a window of 65536 and packets of up to 32768, a write of 100000 sends two
    // packets, then waits with 34464 bytes left.
    if (window == 0) {
      co_await changed.wait();
    } else if (connection->congested()) {
      CO_TRY(co_await connection->writable());
    } else {
      size_t size = std::min<uint64_t>({bytes.size(), window, largest});
      connection->send_data(peer, bytes.first(size));
      window -= size;
      bytes = bytes.subspan(size);
    }
  }
  co_return Result<>();
}

Task<> Channel::State::finish_writing() {
  // Waits for the writes that hold or await the lock before it, so that the end of data follows
  // their bytes. A second call sends nothing.
  auto turn = co_await writing.lock();
  if (ended || std::exchange(end_of_data_sent, true)) co_return;
  connection->send(ChannelEof{peer});
}

Task<Result<>> Channel::State::request(std::string name, bool wants_reply, Bytes details) {
  if (ended) co_return std::unexpected(*ended);
  connection->send(ChannelRequest{peer, name, wants_reply}, details);
  // SSH responses don't name their request and come in order, so names must be queued in the order
  // of sending. Nothing may suspend between the send and this line.
  if (wants_reply) unanswered.push_back(std::move(name));
  co_return Result<>();
}

Task<Result<>> Channel::State::answered() {
  while (!unanswered.empty() && !ended) co_await changed.wait();
  // Checked before ended, so a refusal is reported even if the channel has ended since. The
  // exchange clears it, so each is reported once.
  if (refused)
    co_return fail(Error::Kind::refused_request,
                   "The server refused the request \"" + *std::exchange(refused, {}) + "\"");
  if (!unanswered.empty()) co_return std::unexpected(*ended);
  co_return Result<>();
}

void Channel::State::close() {
  end(Error(Error::Kind::cancelled, "The channel was closed"));
  abandoned = true;
  // Before the server confirms the channel, its number in peer isn't known, so there is nothing to
  // address a close to.
  if (open && !std::exchange(close_sent, true)) connection->send(ChannelClose{peer});
}

void Channel::State::end(Error reason) {
  // The first reason stays: a close() after a lost connection doesn't hide why it was lost.
  if (!ended) ended = reason;
  inbox.end(std::move(reason));
  inbox.ring();
  changed.notify_all();
}

void Channel::State::give_window() {
  uint32_t bytes = ended ? 0 : inbox.taken();
  if (bytes == 0) return;
  // Must grow by exactly what the server is told: with 1000000 left and 40000 taken, both sides go
  // to 1040000.
  peer_window += bytes;
  connection->send(ChannelWindowAdjust{peer, bytes});
}

}  // namespace vostel::wire::ssh
