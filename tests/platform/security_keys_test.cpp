/*
 * Drives SecurityKeys, and the HidWorker that runs it for coroutines, against software devices
 * instead of real hardware. A SoftwareKeyPort offers its devices under the paths "software:0",
 * "software:1" and so on, in the order of the vector. The tests keep a SoftwareKey outside the
 * port and control it there, which relies on its copies sharing one state.
 */
#include "platform/security_keys.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/random.h"
#include "platform/hid_worker.h"
#include "rt/race.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/software_key.h"

namespace vostel::platform {
namespace {

using namespace std::chrono_literals;
using test::must, test::SoftwareKey, test::SoftwareKeyPort;
using Kind = Fido2Error::Kind;
using Algorithm = SecurityKeys::Algorithm;

const std::string first = "software:0", second = "software:1";

SecurityKeys::Pin pin(std::string text) { return std::make_shared<SecureString>(std::move(text)); }

// Success becomes Kind(-1), so that a call which unexpectedly succeeds fails the comparison
// instead of being asked for an error it doesn't have.
Kind kind_of(auto result) { return result ? Kind(-1) : result.error().kind; }

TEST(SecurityKeys, FindsTheDeviceOfAKeyWithoutATouch) {
  SoftwareKey other, owner;
  SecurityKeys keys(std::make_shared<SoftwareKeyPort>(std::vector{other, owner}));
  auto made = must(keys.make_key(second, {Algorithm::ed25519, "ssh:", false, false}, {}, {}));
  // Set only after make_key, which would otherwise wait for a touch. Nobody touches the device
  // from here on, so find() can't depend on it.
  owner.touch_by_hand();
  SecurityKeys::Key key{"ssh:", made.handle, false};
  auto holders = must(keys.find(key));
  ASSERT_EQ(holders.size(), 1);
  EXPECT_EQ(holders[0].device.path, second);
  EXPECT_FALSE(holders[0].needs_pin);

  // A handle belongs to its application: the same one under another name counts as unknown.
  key.application = "ssh:other";
  EXPECT_EQ(kind_of(keys.find(key)), Kind::credential_not_found);
}

/// A key that requires user verification can't be found without the PIN, and only signs with it.
TEST(SecurityKeys, RequiresThePinForAProtectedKey) {
  SecurityKeys keys(std::make_shared<SoftwareKeyPort>(std::vector{SoftwareKey({.pin = "2468"})}));
  SecurityKeys::KeyWish wish{Algorithm::ecdsa_p256, "ssh:", true, true};
  EXPECT_TRUE(must(keys.has_pin(first)));
  EXPECT_EQ(kind_of(keys.make_key(first, wish, {}, {})), Kind::key_format_error);
  auto made = must(keys.make_key(first, wish, pin("2468"), {}));
  EXPECT_TRUE(made.verification_forced);

  SecurityKeys::Key key{"ssh:", made.handle, true};
  EXPECT_TRUE(must(keys.find(key)).at(0).needs_pin);
  auto signature = must(keys.sign(first, key, as_bytes("data"), pin("2468"), {}));
  EXPECT_EQ(signature.flags, 0x05);
}

TEST(SecurityKeys, StopsTryingPinsBeforeTheDeviceLocks) {
  SoftwareKey device({.pin = "2468", .pin_tries = 3});
  SecurityKeys keys(std::make_shared<SoftwareKeyPort>(std::vector{device}));
  EXPECT_TRUE(keys.verify_pin(first, SecureString("2468")));
  // With 3 tries, the first wrong PIN leaves 2 and the second leaves 1. Then even the right PIN is
  // refused, so that the last try is never used up here.
  for (int left = 2; left > 0; --left) {
    auto wrong = keys.verify_pin(first, SecureString("1357"));
    ASSERT_FALSE(wrong);
    EXPECT_EQ(wrong.error().describe(), fmt::format("InvalidPin {{ attempts_remaining: {} }}", left));
    // The right PIN is refused too if it follows a wrong one at once; hence the pause of a second
    // before the next round.
    EXPECT_EQ(kind_of(keys.verify_pin(first, SecureString("2468"))), Kind::pin_attempt_too_soon);
    std::this_thread::sleep_for(1s);
  }
  EXPECT_EQ(kind_of(keys.verify_pin(first, SecureString("2468"))), Kind::pin_retries_kept);
}

TEST(SecurityKeys, OpensOnlyConnectedSecurityKeys) {
  SecurityKeys keys(usb_security_keys());
  EXPECT_EQ(kind_of(keys.has_pin("/dev/null")), Kind::no_device_found);
}

/// A prompt of a cancelled task must not block the next one.
TEST(HidWorker, EndsThePromptOfACancelledTask) {
  SoftwareKey device;
  device.touch_by_hand();
  rt::run([](SoftwareKey device) -> Task<> {
    HidWorker worker(std::make_shared<SoftwareKeyPort>(std::vector{device}));
    auto make = [&] {
      return worker.run([](SecurityKeys& keys, std::stop_token stop) {
        return keys.make_key(first, {Algorithm::ed25519, "ssh:", false, false}, {}, stop);
      });
    };
    EXPECT_FALSE(co_await rt::within(200ms, make()));
    // The time limit only cancels the task; the device must also stop waiting for a touch, or the
    // next make() would find it busy.
    EXPECT_TRUE(device.wait_until_blinking(false));

    // The user acts on a thread of their own, as wait_until_blinking() blocks and would otherwise
    // keep this coroutine from starting the prompt it waits for.
    std::thread user([&] {
      EXPECT_TRUE(device.wait_until_blinking());
      device.touch();
    });
    auto made = co_await make();
    user.join();
    EXPECT_TRUE(made);
  }(device));
}

}  // namespace
}  // namespace vostel::platform
