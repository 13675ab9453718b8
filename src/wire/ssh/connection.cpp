/*
 * Forwards the public calls to a shared ConnectionState, which works on a strand of its own.
 * connect() and over() each turn their stream into a task for open(), which starts the state on a
 * new strand. Later operations go there through run_on(), while close() and end_reason() call the
 * state directly, since it handles other threads itself.
 */
#include "wire/ssh/connection.h"

#include "wire/ssh/connection_state.h"
#include "wire/ssh/tcp_stream.h"

namespace vostel::wire::ssh {
namespace {

Task<Result<std::unique_ptr<ByteStream>>> dial(std::string host, uint16_t port, std::chrono::seconds limit) {
  co_return CO_TRY(co_await connect_tcp(std::move(host), port, limit));
}

Task<Result<std::unique_ptr<ByteStream>>> ready(std::unique_ptr<ByteStream> stream) {
  co_return std::move(stream);
}

}  // namespace

// The state is ended by a job posted to its strand, so the destructor doesn't wait for that.
Connection::~Connection() { close(); }

Task<Result<std::unique_ptr<Connection>>> Connection::open(Task<Result<std::unique_ptr<ByteStream>>> stream,
                                                           ConnectionOptions options) {
  // Taken before the work moves to the strand, because banners are delivered where the caller
  // runs.
  rt::Executor caller = co_await rt::asio::this_coro::executor;
  if (options.on_banner)
    options.on_banner = [caller, hear = std::move(options.on_banner)](std::string text) {
      // The posted job has its own copy of the handler, so it doesn't need the connection to exist
      // still.
      rt::asio::post(caller, std::bind_front(hear, std::move(text)));
    };
  // ConnectionState::open() adopts the executor on which it runs as the connection's strand, so it
  // must be started on the new one.
  auto state = CO_TRY(
      co_await rt::on(rt::new_wire_strand(), ConnectionState::open(std::move(stream), std::move(options))));
  co_return std::unique_ptr<Connection>(new Connection(std::move(state)));
}

Task<Result<std::unique_ptr<Connection>>> Connection::connect(std::string host, uint16_t port,
                                                              ConnectionOptions options) {
  // Read first: `options` is moved in the call below, and the order in which arguments are
  // evaluated is unspecified.
  auto limit = options.connect_limit;
  return open(dial(std::move(host), port, limit), std::move(options));
}

Task<Result<std::unique_ptr<Connection>>> Connection::over(std::unique_ptr<ByteStream> stream,
                                                           ConnectionOptions options) {
  return open(ready(std::move(stream)), std::move(options));
}

const PublicKey& Connection::host_key() const { return state_->host_key; }
const std::string& Connection::server_identification() const { return state_->server_identification; }
std::optional<Error> Connection::end_reason() const { return state_->end_reason(); }
void Connection::close() { state_->close(); }

Task<Result<std::unique_ptr<Channel>>> Connection::open_session() {
  return run_on(state_->strand, state_, state_->open_channel("session", {}));
}

Task<Result<std::unique_ptr<Channel>>> Connection::open_tcp(std::string host, uint16_t port,
                                                            std::string originator,
                                                            uint16_t originator_port) {
  Bytes details;
  // The protocol fixes this order, the target before the originator, and gives each port 32 bits.
  BlobWriter(details).string(host).u32(port).string(originator).u32(originator_port);
  return run_on(state_->strand, state_, state_->open_channel("direct-tcpip", std::move(details)));
}

Task<> Connection::ended() { return run_on(state_->strand, state_, state_->ended()); }

Task<bool> Connection::responds(std::chrono::milliseconds limit) {
  return run_on(state_->strand, state_, state_->responds(limit));
}

Task<> Connection::catch_up(std::chrono::milliseconds limit) {
  return run_on(state_->strand, state_, state_->catch_up(limit));
}

Task<> Connection::probe(std::chrono::milliseconds limit) {
  return run_on(state_->strand, state_, state_->probe(limit));
}

Task<Result<>> Connection::disconnect(std::string text, std::string language, uint32_t reason) {
  return run_on(state_->strand, state_, state_->disconnect(reason, std::move(text), std::move(language)));
}

}  // namespace vostel::wire::ssh
