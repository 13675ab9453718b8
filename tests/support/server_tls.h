#pragma once

#include <boost/asio/ssl/context.hpp>
#include <string>

namespace vostel::test {

/// The TLS of a server called localhost, with a new certificate that clients must be told to trust.
struct ServerTls {
  ServerTls();

  boost::asio::ssl::context context{boost::asio::ssl::context::tls_server};
  std::string certificate, key;  ///< PEM
};

}  // namespace vostel::test
