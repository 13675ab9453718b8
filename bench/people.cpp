// needs: people/transparency test_key_log
//
// How long it takes to verify other users' keys.

#include <spdlog/spdlog.h>

#include "account/device_keys.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "peer.h"
#include "people/transparency/key_transparency.h"
#include "support/key_log.h"
#include "support/must.h"

namespace vostel::bench {
namespace {

using test::must;

Task<> measure(std::string_view name, Task<> work) {
  auto begun = std::chrono::steady_clock::now();
  co_await std::move(work);
  auto time = std::chrono::duration<double>(std::chrono::steady_clock::now() - begun).count();
  fmt::print("{} vostel {:.4f} s\n", name, time);
}

/// A signed-in account on a device with its database.
struct Device {
  test::TempFolder folder;
  platform::MemorySecretStore secrets;
  account::Keychain keychain{secrets, "vault"};
  account::CachedDeviceKeys device_keys{keychain, folder.path()};
  cache::Cache cache{folder.path(), account::device_of(device_keys, keychain)};
};

/// Looks up one person, and then the members of a team. Their keys are in a log with many others, and each
/// answer contains the certificate of its epoch.
Task<> measure_lookups(Device& device) {
  constexpr int accounts = 1000, members = 200;
  const std::string server = "https://api.example.org";
  must(device.keychain.change([&](account::UnifiedVault& vault) -> Result<void> {
    vault.servers[server]["me"].token = SecureString("token");
    return {};
  }));
  test::KeyLog log(static_cast<uint64_t>(now_ms()) / 1000, "log.example.org");
  std::vector<test::Person> people;
  for (int i = 0; i < accounts; ++i) {
    auto& person = people.emplace_back(fmt::format("person-{}", i));
    log.publish(person.id, person.list(1));
  }
  people::KeyTransparency transparency(device.cache, device.keychain, {{server, log.known()}},
                                       log.authority().trust());
  must(co_await device.cache.init());

  std::vector<people::ServedPerson> team;
  for (int i = 0; i <= members; ++i) team.push_back(log.served(people[i].id, people[i].list(1)));
  auto confirm = [&](int first, int end) -> Task<> {
    for (int i = first; i < end; ++i) {
      people::ServedKey key{people::ServedKey::Kind::x25519, to_base64(people[i].exchange.public_key())};
      auto result = must(co_await transparency.confirm_person_keys("me", team[i], key));
      if (result.kind != people::KeyConfirmation::Kind::kept) throw std::runtime_error("not in the log");
    }
  };
  co_await measure("confirm-lookup", confirm(0, 1));
  co_await measure("confirm-200-members", confirm(1, members + 1));
}

Task<> measure_all() {
  Device device;
  co_await measure_lookups(device);
}

}  // namespace
}  // namespace vostel::bench

int main() {
  spdlog::set_level(spdlog::level::warn);
  vostel::rt::run(vostel::bench::measure_all());
}
