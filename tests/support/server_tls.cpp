/*
 * Gives a test server a fresh self-signed certificate: openssl writes it and its key to a
 * temporary folder, and both are loaded into `context` and kept as text.
 */
#include "support/server_tls.h"

#include <cstdlib>
#include <stdexcept>

#include "base/file.h"
#include "support/temp_folder.h"

namespace vostel::test {

ServerTls::ServerTls() {
  TempFolder folder;
  auto key_file = folder / "key.pem", pem = folder / "certificate.pem";
  // -nodes leaves the key unencrypted, so that loading it asks for no passphrase.
  std::string make =
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=localhost "
      "-addext subjectAltName=DNS:localhost -keyout " +
      key_file.string() + " -out " + pem.string() + " 2>/dev/null";
  if (std::system(make.c_str()) != 0) throw std::runtime_error("openssl made no certificate");
  context.use_private_key_file(key_file, boost::asio::ssl::context::pem);
  context.use_certificate_file(pem, boost::asio::ssl::context::pem);
  certificate = as_text(read_file(pem).value());
  key = as_text(read_file(key_file).value());
}

}  // namespace vostel::test
