/*
 * Generates SSH keys on a simulated security key and signs in with them, following the PIN and
 * touch prompts that a page would show. Events pass through `to_page` to `hear`, which records
 * them, lets the test react, and answers a PIN prompt in a task of its own. Requests to the device
 * go through `worker`, and the tests steer the same device through `device`. Further tests cancel
 * a prompt, end the program while one is open, and feed damaged signatures to
 * `convert_sk_signature`.
 */
#include "connect/security_key.h"

#include "connect/fido2_commands.h"
#include "connect/security_key_prompts.h"
#include "rt/threads.h"
#include "support/backend.h"
#include "support/road.h"
#include "support/software_key.h"

namespace vostel::connect {
namespace {

class SecurityKey : public Road {
 protected:
  SecurityKey() {
    // Connections sign through the same worker and prompts as the commands, so the prompts of both
    // reach `hear`. They are passed by reference and must outlive their use.
    sign = std::bind_front(webauthn_sign_challenge, std::ref(worker), std::ref(prompts));
    commands.share(worker);
    commands.share(prompts);
    add_fido2_commands(commands);
  }

  json::object generate(json::object options) {
    return call("fido2_generate_key", {{"options", std::move(options)}}).as_object();
  }

  /// Adds a host, named after the key's type, that accepts only this key. `options` precede the key in the
  /// server's list.
  std::unique_ptr<Sshd> serve(const json::object& key, std::string options = {}) {
    auto text = [&](auto name) { return std::string(key.at(name).as_string()); };
    // The options are put directly before the key, so they need a space at their end.
    auto server = std::make_unique<Sshd>(test::SshdOptions{.authorized_keys = options + text("publicKey")});
    auto id = text("keyType");
    add_key(id, vault::SshKeyPayload{.key_type = text("keyType"),
                                     .public_key = text("publicKey"),
                                     .key_handle = text("keyHandle"),
                                     .verify_required = key.at("verifyRequired").as_bool()});
    auto host = this->host(id, server->port());
    host.authType = SshHostAuthType::fido2Key;
    host.fido2KeyId = id;
    add(host);
    // Accepts questions such as the one about the host key, which isn't the subject here.
    answer = [](auto&) { return true; };
    return server;
  }

  Task<> cancel_soon() {
    // Leaves time for the prompt to stand before it is cancelled, and checks that it still does.
    co_await rt::sleep_for(100ms);
    EXPECT_FALSE(touch.expired()) << "a page that shows the tab from now on doesn't ask for the touch";
    must(attempts().cancel_connection("c1"));
  }

  /// Plays the page: answers like a user.
  void hear(bridge::Event event) {
    heard.push_back(event.name);
    if (event.name == "fido2-pin-required") {
      auto question = json::parse(std::get<std::string>(event.payload));
      EXPECT_EQ(question.at("deviceName"), "Software Key");
      // Runs before the answer is sent, so a test can change `pin` for this very prompt.
      when_asked_for_pin(question);
      // The answer is sent from a task of its own, not from within the delivery of the event. The
      // id is passed by value because the event is gone by then.
      rt::spawn(back_end, [](SecurityKey& test, std::string id) -> Task<> {
        must(test.prompts.answer_pin(id, SecureString::copy_of(test.pin)));
        co_return;
      }(*this, std::string(question.at("promptId").as_string())));
    }
    // Compares the whole name, so "fido2-touch-required-s1", meant for one tab, doesn't count as a
    // second request.
    if (event.name != "fido2-touch-required") return;
    // Held weakly, so the fixture doesn't prolong the request and a test can see when it ends.
    touch = event.stands.value();
    when_asked_to_touch();
  }

  // Must be declared before `device`, which takes it as its PIN. Later changes affect only what
  // the user types.
  std::string pin = "2468";  ///< the PIN that the user types
  std::function<void(const json::value& question)> when_asked_for_pin = [](auto&) {};
  std::function<void()> when_asked_to_touch = [] {};
  std::vector<std::string> heard;
  std::weak_ptr<void> touch;  ///< the request for it, while it stands
  test::SoftwareKey device{{.pin = pin}};
  bridge::Events to_page{[this](bridge::Event event) { hear(std::move(event)); }};
  // The port gets a copy of `device`, through which the tests still control the key.
  platform::HidWorker worker{std::make_shared<test::SoftwareKeyPort>(std::vector{device})};
  SecurityKeyPrompts prompts{to_page, worker, back_end};
};

struct GeneratedKey {
  json::object options;
  // Options for the server's list of keys. With "verify-required", the server accepts only
  // signatures made after the user was verified.
  const char* server_wants;
  std::vector<std::string> heard;  ///< events that the page got during sign-in
};

TEST_F(SecurityKey, GeneratesKeysThatWorkHereAndInOpenSsh) {
  for (auto& [options, server_wants, expected] : {
           GeneratedKey{{{"keyType", "sk-ed25519"}, {"comment", "a key"}},
                        "",
                        {"fido2-touch-required-s1", "fido2-touch-required"}},
           GeneratedKey{{{"keyType", "sk-ecdsa"}, {"verifyRequired", true}, {"applicationId", "ssh:work"}},
                        "verify-required ",
                        {"fido2-pin-required", "fido2-touch-required-s1", "fido2-touch-required"}},
       }) {
    SCOPED_TRACE(json::serialize(options));
    auto key = generate(options);
    auto file = folder / "key";
    must(write_file(file, as_bytes(std::string_view(key.at("privateKey").as_string()))));
    // ssh-keygen refuses a private key that others may read.
    fs::permissions(file, fs::perms::owner_read);
    // Derives the public key from the private one, comment included, so equal text shows that
    // OpenSSH reads the file as it was meant.
    auto public_key = test::run_program({"ssh-keygen", "-y", "-f", file});
    EXPECT_EQ(public_key, std::string(key.at("publicKey").as_string()) + "\n");
    EXPECT_THAT(test::run_program({"ssh-keygen", "-l", "-f", file}),
                HasSubstr(std::string(key.at("fingerprint").as_string())));
    // The file is read-only and would be in the way of the next round.
    fs::remove(file);

    auto server = serve(key, server_wants);
    // Generating the key has caused events as well, and just those of the sign-in are compared.
    heard.clear();
    EXPECT_EQ(error_of(to(std::string(options.at("keyType").as_string()))), "") << server->log();
    EXPECT_EQ(heard, expected);
  }
}

/// Sign-in fails, and the device is ready for the next one.
TEST_F(SecurityKey, EndsItsPromptWhenSignInIsCancelledOrTheServerCloses) {
  auto server = serve(generate({{"keyType", "sk-ed25519"}}));
  // From now on the key waits for a touch, so a prompt stays open long enough to be ended.
  device.touch_by_hand();
  when_asked_to_touch = [&] { rt::spawn(back_end, cancel_soon()); };
  EXPECT_EQ(error_of(to("sk-ed25519")), "Connection cancelled");
  // The device may stop a moment after the error is returned. If it went on blinking, the next
  // sign-in would find it busy.
  EXPECT_TRUE(device.wait_until_blinking(false));
  EXPECT_TRUE(touch.expired());

  when_asked_to_touch = [&] { server->drop_connections(); };
  EXPECT_THAT(error_of(to("sk-ed25519")), HasSubstr("The server closed the connection"));
  EXPECT_TRUE(device.wait_until_blinking(false));

  std::thread user;
  when_asked_to_touch = [&] {
    // Waiting for the blinking blocks, so it needs a thread of its own: the event handler has to
    // return before the request can proceed.
    user = std::thread([&] {
      EXPECT_TRUE(device.wait_until_blinking());
      device.touch();
    });
  };
  EXPECT_EQ(error_of(to("sk-ed25519")), "");
  // A thread must be joined before its object is destroyed, or the program is terminated.
  user.join();
}

TEST_F(SecurityKey, AsksAgainAfterAWrongPin) {
  std::vector<json::value> attempts_left;
  when_asked_for_pin = [&](auto& question) {
    attempts_left.push_back(question.at("attemptsRemaining"));
    // The first answer is wrong and the second right. The first prompt knows no number of attempts
    // and has null, the second says 7.
    pin = attempts_left.size() == 1 ? "1357" : "2468";
  };
  generate({{"keyType", "sk-ed25519"}});
  EXPECT_THAT(attempts_left, ElementsAre(nullptr, 7));

  // The right PIN has reset the counter, so one wrong attempt leaves 7 again and not 6.
  EXPECT_EQ(error_of("fido2_verify_pin", {{"devicePath", "software:0"}, {"pin", "1357"}}),
            "Wrong PIN. Attempts left: 7.");
  // The prompts above have been answered, so an answer that arrives now has none to go to.
  EXPECT_EQ(error_of("fido2_answer_pin_prompt", {{"promptId", "1"}, {"pin", "1357"}}),
            "This PIN prompt is no longer open.");
}

TEST_F(SecurityKey, RejectsApplicationsOtherThanSsh) {
  EXPECT_EQ(error_of("fido2_generate_key",
                     {{"options", {{"keyType", "sk-ed25519"}, {"applicationId", "example.com"}}}}),
            "The application of a security key must begin with \"ssh:\".");
  // Signing checks the application too, so a key that was stored with another one can't be used
  // either.
  EXPECT_FALSE(run(sign({.key_handle = "AAAA", .application = "example.com"})));
}

TEST(SecurityKeyAtTheEnd, DoesntDelayTheProgramsExitByAnOpenPrompt) {
  test::Backend program;
  program.security_key().touch_by_hand();
  // Doesn't wait for the result, which would never come without a touch.
  program.begin("fido2_generate_key", {{"options", {{"keyType", "sk-ed25519"}}}});
  ASSERT_TRUE(program.security_key().wait_until_blinking());
  auto begun = std::chrono::steady_clock::now();
  // Ending the program must cancel the open request. Otherwise it would wait for a touch or for
  // the key's own timeout.
  program.restart();
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 10s);
  EXPECT_TRUE(program.security_key().wait_until_blinking(false));
}

// Encodes two numbers as a DER sequence, so r = 1 and s = 1 give 30 06 02 01 01 02 01 01. Lengths
// take one byte, which suffices below 128. The numbers are not adjusted, so a test can pass
// invalid ones.
Bytes der(Bytes r, Bytes s) {
  Bytes numbers{0x02, uint8_t(r.size())};
  append(numbers, r);
  append(numbers, Bytes{0x02, uint8_t(s.size())});
  append(numbers, s);
  Bytes out{0x30, uint8_t(numbers.size())};
  append(out, numbers);
  return out;
}

TEST(SecurityKeySignature, IsRejectedWhenItIsDamaged) {
  constexpr std::string_view ed25519 = "sk-ssh-ed25519@openssh.com",
                             ecdsa = "sk-ecdsa-sha2-nistp256@openssh.com";
  struct Case {
    std::string_view algorithm;
    Bytes signature;
    const char* reason;
  };
  auto trailing = der({1}, {1});
  trailing.push_back(0);
  // The ECDSA rows fail one step further each: a sequence without a length, a byte after it, an r
  // that claims 9 bytes but has none, a missing s, and a wrong tag. Then come numbers out of
  // range: 33 bytes where P-256 allows 32 significant ones, 0x80, which is negative in DER, and
  // zero.
  for (auto& [algorithm, signature, reason] : {
           Case{ed25519, Bytes(63), "an Ed25519 signature is 64 bytes, the key returned 63"},
           Case{ecdsa, {0x30}, "unreadable sequence"},
           Case{ecdsa, trailing, "not a single SEQUENCE"},
           Case{ecdsa, {0x30, 2, 0x02, 9}, "unreadable r"},
           Case{ecdsa, {0x30, 3, 0x02, 1, 1}, "unreadable s"},
           Case{ecdsa, {0x30, 6, 0x02, 1, 1, 0x03, 1, 1}, "not two INTEGERs"},
           Case{ecdsa, der(Bytes(33, 1), {1}), "integer out of range"},
           Case{ecdsa, der({0x80}, {1}), "integer out of range"},
           Case{ecdsa, der({1}, Bytes(4)), "integer out of range"},
           Case{"ssh-rsa", Bytes(64), "UnsupportedAlgorithm"},
       }) {
    auto blob = convert_sk_signature(algorithm, {signature, 1, 2});
    // Stops here if a damaged signature was accepted, since there would be no error to read below.
    ASSERT_FALSE(blob) << reason;
    EXPECT_THAT(blob.error().detail, HasSubstr(reason));
  }
}

}  // namespace
}  // namespace vostel::connect
