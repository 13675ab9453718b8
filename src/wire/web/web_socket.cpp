/*
 * Carries text messages over a WebSocket on a TLS connection from HttpsClient. After the
 * handshake, open() starts write_queue(), the task that writes messages, while receive() reads in
 * the caller's task. Both work on one State: send() and close() only change it and signal
 * `changed`, which wakes the writer. Once `end` is set, both loops stop and receive() returns that
 * reason.
 */
#include "wire/web/web_socket.h"

#include <boost/beast/core.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "rt/race.h"
#include "rt/signal.h"
#include "wire/web/web_address.h"

namespace vostel::wire::web {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;
using boost::system::error_code;

namespace {

// Only a close frame from the server brings its own code and text. Any other end is reported as
// abnormal.
WebSocket::End why_ended(const error_code& error, const websocket::close_reason& said) {
  if (error == websocket::error::closed) return {said.code, std::string(said.reason.c_str())};
  if (error == beast::error::timeout)
    return {websocket::close_code::abnormal, "The server stopped responding."};
  return {websocket::close_code::abnormal, error.message()};
}

}  // namespace

// Shared by the WebSocket, the writing task and each pending receive(), so it outlives the
// WebSocket until they have finished.
struct WebSocket::State {
  State(TlsStream tls, Limits given, const rt::Executor& executor)
      : stream(std::move(tls)), limits(given), changed(executor) {
    stream.read_message_max(0);  // receive() checks the size
    // Allows 15 seconds for the handshake, then `silence` without traffic. The last value turns on
    // the pings.
    stream.set_option(websocket::stream_base::timeout{std::chrono::seconds(15), limits.silence, true});
    stream.text(true);
  }

  /// Closes the connection immediately and wakes pending calls.
  void drop(End why) {
    // The first reason stays. Closing the socket makes pending reads and writes fail, and those
    // failures or a later drop() must not replace it.
    if (!end) end = std::move(why);
    beast::get_lowest_layer(stream).close();
    changed.notify_all();
  }

  websocket::stream<TlsStream> stream;
  Limits limits;
  beast::flat_buffer buffer;
  std::deque<std::string> queue;
  size_t queued = 0;  ///< bytes
  bool closing = false;
  std::optional<End> end;
  rt::Signal changed;
};

Task<Result<std::unique_ptr<WebSocket>, HttpError>> WebSocket::open(HttpsClient& https, std::string url,
                                                                    HttpHeaders headers, Limits limits) {
  auto address = read_web_address(url);
  if (!address || address->scheme() != "wss")
    co_return std::unexpected(HttpError{{"This is not a WebSocket address."}});
  auto tls = CO_TRY(co_await https.connect(*address));
  auto executor = co_await asio::this_coro::executor;
  auto state = std::make_shared<State>(std::move(*tls), limits, executor);
  // Captures `headers` by reference. They live in this coroutine, which waits for the handshake
  // that uses them.
  state->stream.set_option(websocket::stream_base::decorator([&](websocket::request_type& request) {
    for (auto& [name, value] : headers) request.set(name, value);
  }));

  websocket::response_type response;
  auto [error] =
      co_await state->stream.async_handshake(response, std::string(address->encoded_host_and_port()),
                                             std::string(address->encoded_target()), rt::as_result);
  if (error == websocket::error::upgrade_declined)
    co_return std::unexpected(
        HttpError{{fmt::format("The server answered {}.", response.result_int())}, true});
  if (error)
    co_return std::unexpected(HttpError{{"The server did not open a WebSocket.", error.message()}, true});

  // Started only after the handshake, as nothing may be written before. The task holds its own
  // share of the state.
  rt::spawn(executor, write_queue(state));
  co_return std::unique_ptr<WebSocket>(new WebSocket(std::move(state)));
}

WebSocket::WebSocket(std::shared_ptr<State> state) : state_(std::move(state)) {}

WebSocket::~WebSocket() { drop(); }

// Beast allows only one write at a time, so all messages pass through this loop, in the order of
// send().
Task<> WebSocket::write_queue(std::shared_ptr<State> state) {
  auto& [stream, limits, buffer, queue, queued, closing, end, changed] = *state;
  while (!end) {
    if (!queue.empty()) {
      // The message stays at the front while it is written, because the buffer points into it.
      // Adding to the back of a deque doesn't move it.
      auto [error, size] = co_await stream.async_write(asio::buffer(queue.front()), rt::as_result);
      if (error) co_return;  // receive() gets the same error
      queued -= queue.front().size();
      queue.pop_front();
    } else if (closing) {
      // Reached only with an empty queue, so messages sent before close() go out first.
      co_await stream.async_close(websocket::close_code::normal, rt::as_result);
      co_return;
    } else {
      co_await changed.wait();
    }
  }
}

Task<std::expected<std::string, WebSocket::End>> WebSocket::receive() {
  // A share of its own, since the WebSocket may be destroyed while this call waits.
  auto state = state_;
  auto& [stream, limits, buffer, queue, queued, closing, end, changed] = *state;
  while (!end) {
    auto [error, size] = co_await stream.async_read_some(buffer, limits.largest, rt::as_result);
    if (error) {
      // After close(), a failing read is the expected result, so it is reported as a normal end.
      state->drop(closing ? End{websocket::close_code::normal, ""} : why_ended(error, stream.reason()));
    } else if (buffer.size() > limits.largest) {
      // Checked after each partial read, so an oversized message is refused before it is complete.
      co_await refuse(*state, {websocket::close_code::too_big, "The server's message is too large."});
    } else if (!stream.got_text()) {
      co_await refuse(*state,
                      {websocket::close_code::unknown_data, "The server sent a message that is not text."});
    } else if (stream.is_message_done()) {
      auto message = beast::buffers_to_string(buffer.data());
      buffer.clear();
      co_return message;
    }
  }
  co_return std::unexpected(*end);
}

/// Sends the server the reason for closing, for at most a second.
Task<> WebSocket::refuse(State& state, End why) {
  // Must come before drop(), which closes the socket under the stream. The limit keeps a server
  // that doesn't reply from holding up receive().
  co_await rt::within(std::chrono::seconds(1),
                      state.stream.async_close({websocket::close_code(why.code), why.reason}, rt::as_result));
  state.drop(std::move(why));
}

void WebSocket::send(std::string message) {
  if (state_->end || state_->closing) return;
  // Counts the message being written too. With the default of 16 MiB, 10 MiB waiting and 7 MiB
  // more end the connection, while exactly 16 MiB in total is still accepted.
  state_->queued += message.size();
  if (state_->queued > state_->limits.largest)
    return state_->drop({websocket::close_code::too_big, "The server is not reading messages fast enough."});
  state_->queue.push_back(std::move(message));
  state_->changed.notify_all();
}

void WebSocket::drop() { state_->drop({websocket::close_code::going_away, ""}); }

void WebSocket::close() {
  // From here on send() ignores new messages. The writing task does the actual closing once the
  // queue is empty.
  state_->closing = true;
  state_->changed.notify_all();
}

}  // namespace vostel::wire::web
