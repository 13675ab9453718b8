#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

namespace vostel::test {

/// A loopback port that the system gives to no other program. The test's own can listen on it, and again
/// after a restart, if it reuses addresses. Until then, connections to it are refused.
class ReservedPort {
 public:
  ReservedPort() {
    using boost::asio::ip::tcp;
    socket_.open(tcp::v4());
    socket_.set_option(tcp::socket::reuse_address(true));
    socket_.bind({boost::asio::ip::address_v4::loopback(), 0});
  }
  operator uint16_t() const { return socket_.local_endpoint().port(); }

 private:
  boost::asio::io_context context_;
  boost::asio::ip::tcp::socket socket_{context_};
};

}  // namespace vostel::test
