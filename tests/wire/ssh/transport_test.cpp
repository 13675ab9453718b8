#include "wire/ssh/transport.h"

#include <gmock/gmock.h>

#include "rt/threads.h"
#include "support/sshd.h"
#include "wire/ssh/messages.h"
#include "wire/ssh/tcp_stream.h"

namespace vostel::wire::ssh {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

Task<Result<std::unique_ptr<Transport>>> connect(uint16_t port, TransportOptions options = {}) {
  auto stream = CO_TRY(co_await connect_tcp("127.0.0.1", port));
  co_return co_await Transport::open(std::move(stream), std::move(options));
}

/// Asks for the sign-in service, which any server has: the answer shows that both directions have sound keys.
Task<Result<std::string>> ask_for_service(Transport& transport) {
  transport.send([](BlobWriter& out) { write(out, ServiceRequest{"ssh-userauth"}); });
  co_return to_bytes(CO_TRY(co_await transport.receive())) == Bytes{} ? "" : "accepted";
}

struct Case {
  const char* what;
  std::vector<std::string> Algorithms::* list;
  std::string name;
};

std::vector<Case> every_algorithm() {
  std::vector<Case> cases;
  auto add = [&](const char* what, std::vector<std::string> Algorithms::* list) {
    for (const std::string& name : Algorithms().*list) cases.push_back({what, list, name});
  };
  add("key exchange", &Algorithms::key_exchanges);
  add("host key", &Algorithms::host_keys);
  add("cipher", &Algorithms::ciphers);
  add("MAC", &Algorithms::macs);
  add("compression", &Algorithms::compressions);
  return cases;
}

TEST(Transport, SpeaksEveryAlgorithmWithOpenSsh) {
  test::Sshd server({.config = "HostKeyAlgorithms +ssh-rsa\nCompression yes",
                     .host_keys = {"ed25519", "rsa-3072", "ecdsa-256", "ecdsa-384", "ecdsa-521"}});
  for (const auto& [what, list, name] : every_algorithm()) {
    SCOPED_TRACE(fmt::format("{} {}", what, name));
    TransportOptions options;
    options.algorithms.*list = {name};
    if (list == &Algorithms::macs) options.algorithms.ciphers = {"aes256-ctr"};
    rt::run([](uint16_t port, TransportOptions options) -> Task<> {
      auto transport = co_await connect(port, options);
      if (!transport) {
        ADD_FAILURE() << transport.error().with_causes();
        co_return;
      }
      auto answer = co_await ask_for_service(**transport);
      EXPECT_TRUE(answer) << answer.error().with_causes();
      EXPECT_THAT((*transport)->server_signature_algorithms(), Not(IsEmpty()));
    }(server.port(), options));
  }
}

}  // namespace
}  // namespace vostel::wire::ssh
