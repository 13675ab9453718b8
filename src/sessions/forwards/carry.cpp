#include "sessions/forwards/carry.h"

#include <boost/asio/write.hpp>

#include "rt/race.h"

namespace vostel::sessions {
namespace {

namespace asio = rt::asio;
using asio::ip::tcp;
using wire::ssh::Channel;

// Idle connections need little memory. The buffer doubles whenever it is filled.
constexpr size_t first_buffer = 16 * 1024, largest_buffer = 256 * 1024;

/// Returns only after a failure: the server may still send data when the program has finished.
Task<> carry_out(tcp::socket& local, Channel& remote) {
  Bytes buffer(first_buffer);
  for (;;) {
    auto [error, count] = co_await local.async_read_some(asio::buffer(buffer), rt::as_result);
    if (error == asio::error::eof) break;
    if (error || !co_await remote.write(ByteView(buffer).first(count))) co_return;
    if (count == buffer.size() && count < largest_buffer) buffer = Bytes(2 * count);
  }
  co_await remote.finish_writing();
  co_await rt::Signal(local.get_executor()).wait();
}

Task<> carry_in(tcp::socket& local, Channel& remote) {
  while (auto event = co_await remote.next()) {
    if (auto* output = std::get_if<wire::ssh::Output>(&*event)) {
      auto [error, count] = co_await asio::async_write(local, asio::buffer(output->bytes), rt::as_result);
      if (error) break;
    } else if (std::holds_alternative<wire::ssh::EndOfOutput>(*event)) {
      boost::system::error_code ignored;
      local.shutdown(tcp::socket::shutdown_send, ignored);
    } else {
      break;
    }
  }
}

}  // namespace

Task<> carry(tcp::socket local, std::unique_ptr<Channel> remote) {
  boost::system::error_code ignored;
  local.set_option(tcp::no_delay(true), ignored);
  co_await rt::unless(carry_out(local, *remote), carry_in(local, *remote));
}

}  // namespace vostel::sessions
