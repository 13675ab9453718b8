/*
 * Checks which host keys a connection accepts when no user can be asked, and which error it gives
 * for the rest. Each row of one table sets the policy, the key stored with the host and the pin,
 * then asks an UnattendedAsker about the same generated key. Rows that expect no error go on to
 * the approval of an identity. The rows share one settings file and one list of known hosts.
 */
#include "connect/unattended_asker.h"

#include "support/road.h"

namespace vostel::connect {
namespace {

TEST_F(Road, AcceptsOnlyKnownKeysWithoutAUser) {
  auto key = must(wire::generate_keypair("ed25519", "", "")).public_key;
  auto fingerprint = key.fingerprint();
  const std::string other = "SHA256:another";

  struct Case {
    std::string policy;
    std::optional<std::string> stored;  ///< the key in the host's entry
    std::optional<Pin> pin;
    bool password;
    std::string expected;  ///< a part of the error, or empty
    // With KnownKeys::pinned the host's entry no longer counts: the first row passes on its stored
    // key, the same row with pinned fails.
    KnownKeys accepted = KnownKeys::pinned_or_stored;
  };
  // A pin outranks the stored key: this key pinned and another stored passes, the reverse fails.
  // Passwords and the policy "always" need a confirmed pin.
  for (auto& [policy, stored, pin, password, expected, accepted] : {
           Case{"password", fingerprint, {}, false, ""},
           {"password", other, Pin{fingerprint}, false, ""},
           {"password", fingerprint, Pin{other, true}, false, "presents another host key"},
           {"password", {}, {}, false, "vostel has not seen the host key of \"box\" yet. Connect to it once"},
           {"refuse", {}, {}, false, "refuses unknown keys. Its fingerprint is " + fingerprint},
           {"password", fingerprint, Pin{fingerprint}, true, "A password goes to \"box\" only once"},
           {"password", fingerprint, Pin{fingerprint, true}, true, ""},
           {"always", fingerprint, Pin{fingerprint}, false, "vostel connects to \"box\" only once"},
           {"always", {}, Pin{fingerprint, true}, false, ""},
           {"password", fingerprint, {}, false, "has not seen the host key", KnownKeys::pinned},
           {"refuse", fingerprint, {}, false, "refuses unknown keys", KnownKeys::pinned},
           {"password", {}, Pin{fingerprint}, false, "", KnownKeys::pinned},
       }) {
    must(run(settings_file.change({{"sshHostKeyPolicy", policy}})));
    // Known hosts outlive a row, so the last pin and approval must go, or they would decide the
    // next row.
    forget_host_key("box.example", 22);
    if (pin)
      must(run(known_hosts().change([pin = *pin](KnownHosts& known) {
        // The pins, the host and the server spell the name differently in case and blanks, yet
        // must match.
        return pin.confirmed ? known.pin_confirmed({"Box.example", 22, pin.fingerprint})
                             : known.pin_seen({"box.example ", 22, pin.fingerprint});
      })));
    HostKeyTarget target{.host_id = "box",
                         .host = std::make_shared<vault::SshHost>(vault::SshHost{
                             .name = "box", .host = " BOX.example", .port = 22, .serverFingerprint = stored}),
                         .server = {"box.example", 22},
                         .has_stored_password = password};
    auto trust = [&](PreparedHost chosen) {
      UnattendedAsker asker(back_end, known_hosts(), settings::Settings(settings_file), chosen, accepted);
      auto before = run(known_hosts().load())->pins;
      auto trusted = run(asker.trust(target, key));
      EXPECT_EQ(run(known_hosts().load())->pins, before);  // no key is saved
      return trusted ? "" : trusted.error().text;
    };
    EXPECT_THAT(trust({}), HasSubstr(expected)) << policy;
    // Every text contains the empty one, so the line above can't fail where success is expected;
    // this one can.
    EXPECT_EQ(trust({}).empty(), expected.empty());
    if (!expected.empty()) continue;

    // An identity's credentials are only sent where the user has approved it before.
    PreparedHost chosen{.overrideIdentityId = "me"};
    EXPECT_THAT(trust(chosen), HasSubstr("Your identity for \"box\" is not approved"));
    must(run(known_hosts().change([&](KnownHosts& known) {
      return known.record_approval("box", "me", {"box.example", 22, fingerprint});
    })));
    EXPECT_EQ(trust(chosen), "");
  }
}

}  // namespace
}  // namespace vostel::connect
