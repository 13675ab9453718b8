/*
 * Checks when a connection asks the user about the server's host key, what it saves after the
 * answer, and which error a refusal gives. The fixture records each question in `questions` and
 * replies with `accept`, while `connect` adds the host "box" again and opens it against `server`.
 * A key can be known from two places, the fingerprint in the host's entry and the account's
 * known-hosts store, so a test that wants a fresh start has to reset both. Later tests damage,
 * replace or move the store's file and sign in again to see what survives. The last one works on
 * `KnownHosts` alone, without a server.
 */
#include "base/clock.h"
#include "connect/commands.h"
#include "connect/unattended_asker.h"
#include "support/road.h"

namespace vostel::connect {
namespace {

class HostKeys : public Road {
 protected:
  // The handler reads `accept` when a question arrives, so a test can change the reply between two
  // connections. It records the question first, so rejected and unanswered ones can be inspected
  // too.
  HostKeys() {
    answer = [this](const json::object& question) {
      questions.push_back(question);
      return accept;
    };
  }

  // The text is written as it is, which lets a test store a policy that doesn't exist.
  void set_policy(std::string_view policy) {
    must(run(settings_file.change({{"sshHostKeyPolicy", policy}})));
  }

  /// Connects with a key or a password, records the questions in `questions`, and returns the error.
  std::string connect(bool with_password, std::optional<std::string> stored = {},
                      std::optional<std::string> identity = {}) {
    // Without this, `kind_asked` would also report the questions of the previous connection.
    questions.clear();
    auto target = host("box", server.port());
    // The tests forget and look up "localhost", so the mixed case shows that addresses are
    // compared without regard to case.
    target.host = "LocalHost";
    // Without `stored`, the entry is added with no fingerprint, so a later call that isn't asked
    // anything relies on the known-hosts store.
    target.serverFingerprint = std::move(stored);
    target.createdAt = created_at;
    if (with_password) {
      target.authType = SshHostAuthType::password;
      target.password = std::make_shared<SecureString>("secret");
    }
    add(std::move(target));
    auto input = to("box");
    input.overrideIdentityId = std::move(identity);
    return error_of(std::move(input));
  }
  // Joins the kinds in the order in which they were asked, so "firstUse, credential" would mean
  // two questions, and an empty string means none. The question about a changed key has no "kind"
  // and is recognized by that.
  std::string kind_asked() {
    std::string kinds;
    for (auto& question : questions)
      kinds += (kinds.empty() ? "" : ", ") +
               std::string(question.contains("kind") ? question.at("kind").as_string() : "changed");
    return kinds;
  }

  Sshd server{{.password = "secret", .authorized_keys = user_key()}};
  // Must stay below `server`, since members are initialized in the order of their declaration and
  // this one reads the server's key.
  std::string fingerprint = must(wire::PublicKey::from_line(server.host_key())).fingerprint();
  // True accepts, false rejects, and an empty value leaves the question without an answer until it
  // times out.
  std::optional<bool> accept = true;
  // Zero makes the host older than any file of known hosts. The test of damaged files depends on
  // that.
  int64_t created_at = 0;
  std::vector<json::object> questions;
};

TEST_F(HostKeys, AreConfirmedAsThePolicyRequires) {
  struct Case {
    const char* policy;
    bool with_password, stored;
    const char* asked;
    bool refused = false;
  };
  // Under "password", a new key is asked about if a password would be sent to the server, but not
  // for a sign-in with a key. A matching fingerprint in the host's entry doesn't replace the
  // confirmation: "always" and "password" with a password ask all the same. It does lift "refuse",
  // which then asks instead of failing.
  for (auto& [policy, with_password, stored, asked, refused] : std::initializer_list<Case>{
           {"password", false, false, ""},
           {"password", true, false, "firstUse"},
           {"password", false, true, ""},
           {"password", true, true, "firstUse"},
           {"Always", false, false, "firstUse"},  // an invalid policy
           {"always", false, false, "firstUse"},
           {"always", false, true, "firstUse"},
           {"refuse", true, false, "", true},
           {"refuse", false, true, "firstUse"},
       }) {
    // The previous row has left its key in the store, which would suppress the question of this
    // one.
    forget_host_key("localhost", server.port());
    set_policy(policy);
    auto error = connect(with_password, stored ? std::optional(fingerprint) : std::nullopt);
    EXPECT_EQ(error,
              refused
                  ? "Failed to connect: Not connected: vostel does not know the host key of \"box\" yet, and "
                    "Settings › SSH › New host keys refuses unknown keys. Its fingerprint is " +
                        fingerprint + ". To trust it, choose another option there and connect again."
                  : "")
        << server.log();
    EXPECT_EQ(kind_asked(), asked) << policy;
    // A refused connection has saved nothing, so the checks of the saved key don't apply.
    if (refused) continue;
    // `wasStored` tells whether the host's entry already had a fingerprint before this connection.
    EXPECT_EQ(take("ssh-fingerprint-saved-box").back().at("wasStored"), stored);
    // A confirmed key must not cause another question.
    EXPECT_EQ(hosts().find("box")->serverFingerprint, fingerprint);
    EXPECT_EQ(connect(with_password), "");
    EXPECT_EQ(kind_asked(), "");
  }
}

// "refuse" is about unknown keys only. If the entry has a different fingerprint, the user is asked
// instead of being refused, and can accept the new key.
TEST_F(HostKeys, MustBeConfirmedAfterAChangeUnderAnyPolicy) {
  set_policy("refuse");
  EXPECT_EQ(connect(false, "SHA256:old"), "");
  ASSERT_EQ(kind_asked(), "changed");
  auto& question = questions[0];
  // The objects are compared as whole texts, and the expected one has no id.
  question.erase("questionId");
  // The question shows the address as the entry spells it, "LocalHost", and not the form used for
  // comparing. `hop` is null here, where the host is reached without jump hosts.
  EXPECT_EQ(json::serialize(question), json::serialize(json::object{{"connectionId", "c1"},
                                                                    {"hostId", "box"},
                                                                    {"hostname", "LocalHost"},
                                                                    {"hostName", "box"},
                                                                    {"port", server.port()},
                                                                    {"storedFingerprint", "SHA256:old"},
                                                                    {"actualFingerprint", fingerprint},
                                                                    {"actualHostKeyType", "ssh-ed25519"},
                                                                    {"hop", nullptr}}));
  // A replaced key is announced by another event than the first one saved for a host, which is
  // "ssh-fingerprint-saved-box".
  EXPECT_EQ(take("ssh-fingerprint-updated-box").size(), 1);

  accept = false;
  // The connection above has pinned the accepted key, so it must be forgotten before the change
  // can be asked about again.
  forget_host_key("localhost", server.port());
  EXPECT_EQ(connect(false, "SHA256:old"),
            "Failed to connect: Fingerprint verification failed: User rejected the new fingerprint");
  // A rejected key must not overwrite the stored fingerprint.
  EXPECT_EQ(hosts().find("box")->serverFingerprint, "SHA256:old");
  // No reply at all is reported as a timeout, with a text that differs from that of a rejection.
  accept = {};
  EXPECT_EQ(connect(false, "SHA256:old"),
            "Failed to connect: Fingerprint verification timeout: No user response within 2 seconds");
  EXPECT_THAT(server.log(), HasSubstr("Fingerprint verification failed"));
}

TEST_F(HostKeys, AreRecognizedWhenTheHostHasAnAdditionalKey) {
  // The server has three keys, and the host's entry holds just the fingerprint of the RSA one. A
  // server with another preferred key must not look like one whose key has changed.
  Sshd richer{{.host_keys = {"rsa-2048", "ecdsa-256", "ed25519"}, .authorized_keys = user_key()}};
  auto known = must(wire::PublicKey::from_line(richer.host_key("rsa-2048")));
  auto box = host("box", richer.port());
  box.serverFingerprint = known.fingerprint();
  add(box);
  // Counts the connections that the server has logged since the previous call. `before` keeps the
  // length of the log at that time, and `++at` steps past a match so that the search doesn't find
  // it again.
  auto count_connections = [&, before = size_t()] mutable {
    size_t made = 0;
    auto log = richer.log();
    for (size_t at = before; (at = log.find("Connection from", at)) != log.npos; ++at) ++made;
    before = log.size();
    return made;
  };
  // Sets the starting point, so that connections made before the loop aren't counted.
  count_connections();
  // A fingerprint doesn't tell the type of its key, so the first attempt takes three connections,
  // as many as the server has keys. After that the type is known, and one is enough.
  for (size_t expected : {3, 1}) {  // the second time, the algorithm of the known key is requested first
    auto connected = must(run(Road::connect(to("box"))));
    EXPECT_EQ(connected->ssh().host_key(), known);
    EXPECT_EQ(count_connections(), expected);
  }
  EXPECT_EQ(kind_asked(), "");
  EXPECT_EQ(hosts().find("box")->serverFingerprint, known.fingerprint());

  // This entry has another address, for which nothing is pinned, so the fingerprint in the entry
  // is all there is to go by. The connection must find the matching key without a user to ask.
  auto unwatched = box;
  unwatched.name = unwatched.host = "localhost";
  add(unwatched);
  UnattendedAsker asker(back_end, known_hosts(), settings::Settings(settings_file), {});
  auto connected = run(connector().open(to("localhost"), Purpose::tunnel, asker));
  EXPECT_TRUE(connected) << connected.error().reason;

  // Now none of the three keys matches the stored fingerprint, so this is a changed key after all.
  box.serverFingerprint = "SHA256:old";
  forget_host_key(box.host, box.port);
  add(box);
  EXPECT_EQ(error_of(to("box")), "");
  EXPECT_EQ(kind_asked(), "changed");

  // A key of the same type has replaced the known one, so the host's other keys don't matter.
  must(run(known_hosts().change([&](KnownHosts& pins) {
    // The pin names the RSA type with a fingerprint that the server's RSA key doesn't have. The
    // first connection already proves the change, and trying the other types would only add
    // connections.
    Server server(box.host, box.port, "SHA256:old");
    server.key_type = known.algorithm();
    return pins.pin_confirmed(server);
  })));
  count_connections();
  EXPECT_EQ(error_of(to("box")), "");
  EXPECT_EQ(count_connections(), 1u);
}

/// Private addresses exist in many networks.
TEST_F(HostKeys, BelongToTheAddressBehindItsJumpHosts) {
  // Provides "host_forget_host_key", which the test calls below.
  add_connection_commands(commands);
  set_policy("always");
  std::map<std::string, Sshd> gates;
  // Connecting to both gates now confirms their keys. Later questions can then only be about
  // "box".
  for (auto* name : {"one", "two"}) {
    auto port = gates.emplace(name, test::SshdOptions{.authorized_keys = user_key()}).first->second.port();
    add(host(name, port));
    EXPECT_EQ(error_of(to(name)), "");
  }
  // `pinned_behind` is the gate through which the old key was seen, or empty for a pin without a
  // way. `stored` is the fingerprint in the entry of "box", and `type` the key type in the pin.
  struct Case {
    std::string pinned_behind, stored, asked, type = {};
  };
  // Has no way, so its place is the address alone.
  Server direct("localhost", server.port(), fingerprint);

  // An earlier version saved keys by address alone. The server's is still trusted, also if its user has
  // accepted it for another host's entry.
  for (auto& stored : {fingerprint, std::string("SHA256:old")}) {
    must(run(known_hosts().change([&](KnownHosts& known) { return known.pin_confirmed(direct); })));
    auto confirmed = host("box", server.port());
    confirmed.host = "localhost";
    confirmed.jumpHostIds = {"two"};
    // In the second round the entry disagrees with the server, but the pinned key is right, so
    // there is still no question.
    confirmed.serverFingerprint = stored;
    add(confirmed);
    questions.clear();
    EXPECT_EQ(error_of(to("box")), "");
    EXPECT_EQ(kind_asked(), "");
    call("host_forget_host_key", {{"hostname", "localhost"}, {"port", server.port()}, {"hostId", "box"}});
    // Once the host has been used and forgotten, no pin by address alone may remain that would
    // vouch for the server again.
    EXPECT_FALSE(must(run(known_hosts().load())).pins.contains(direct.place()));
  }

  // "box" is reached through "two". A pin from behind "one" therefore says nothing about it and
  // leads to "firstUse", while a pin from behind "two" makes the same key a changed one. Of the
  // pins without a way, the one that agrees with the entry counts as a change, unless it has a key
  // type, as in the last row.
  for (auto& [pinned_behind, stored, asked, type] : std::initializer_list<Case>{
           {"one", "", "firstUse"},
           {"two", "", "changed"},
           {"", "", "firstUse"},  // from an earlier version, and maybe another server's
           {"", "SHA256:old", "changed"},
           // The user has chosen another way, so the key in the host's entry is that of another server.
           {"one", "SHA256:old", "firstUse"},
           {"", "SHA256:old", "firstUse", "ssh-ed25519"},
       }) {
    // With a stored fingerprint the question must come even under "password", which doesn't ask
    // about a new host if the sign-in uses a key. The other rows need "always" to be asked at all.
    set_policy(stored.empty() ? "always" : "password");
    // Restored at the end of the round, so that the rows don't influence each other.
    KnownHosts before = must(run(known_hosts().load()));
    auto old = direct;
    old.key = "SHA256:old";
    old.key_type = type;
    // A way is written as the address and port of the jump host, not as the name of its entry.
    if (!pinned_behind.empty()) old.way = fmt::format("127.0.0.1:{}", gates.at(pinned_behind).port());
    must(run(known_hosts().change([&](KnownHosts& known) { return known.pin_confirmed(old); })));
    auto target = host("box", server.port());
    target.host = "localhost";
    target.jumpHostIds = {"two"};
    if (!stored.empty()) target.serverFingerprint = stored;
    add(target);
    // The second connection must find the key that the first one had confirmed.
    for (auto& expected : {asked, std::string()}) {
      questions.clear();
      EXPECT_EQ(error_of(to("box")), "");
      EXPECT_EQ(kind_asked(), expected) << pinned_behind << ", " << stored;
    }
    // Nobody can answer here, so this succeeds only if the confirmed key was pinned for the way
    // through "two".
    UnattendedAsker asker(back_end, known_hosts(), settings::Settings(settings_file), {}, KnownKeys::pinned);
    EXPECT_TRUE(run(connector().open(to("box"), Purpose::agent, asker)));

    // Forgetting the key leaves that of the same address elsewhere.
    call("host_forget_host_key", {{"hostname", "localhost"}, {"port", server.port()}, {"hostId", "box"}});
    auto known = must(run(known_hosts().load()));
    // Behind "two", the old pin has the same place as the key of "box", so forgetting that key
    // removes it. Pins from behind "one" or without a way have other places and stay.
    EXPECT_EQ(known.pins.contains(old.place()), pinned_behind != "two") << pinned_behind;
    // Changes the loaded copy only. With the old pin taken out, it must equal the state before the
    // round, which shows that the connection has left no other pin behind.
    known.forget(old);
    EXPECT_EQ(known.pins, before.pins);
    // The comma makes the callback return true, as `pin_confirmed` does after a change.
    must(run(known_hosts().change([&](KnownHosts& now) { return now = before, true; })));
  }
}

/// As for a host from a backup, whose jump hosts were changed before its first connection on this device.
TEST_F(HostKeys, AreNewOnAnotherWayThanTheStoredOne) {
  auto box = host("box", server.port());
  box.serverFingerprint = "SHA256:old";
  // The host is reached directly. A fingerprint seen behind "gate:22" is thus no evidence and the
  // key counts as new, while one with an empty way was seen on this same way and makes it a
  // changed key.
  for (auto& [way, asked] : {std::pair("gate:22", "firstUse"), std::pair("", "changed")}) {
    // The first round ends with the server's key pinned, which would hide the question of the
    // second.
    forget_host_key(box.host, box.port);
    box.fingerprintWay = way;
    add(box);
    questions.clear();
    EXPECT_EQ(error_of(to("box")), "");
    EXPECT_EQ(kind_asked(), asked) << way;
  }
}

TEST_F(HostKeys, WithdrawATypedPasswordWhenTheyAreReplaced) {
  auto box = host("box", server.port());
  box.authType = SshHostAuthType::password;
  add(box);
  // The password is kept apart from the host's entry, which has none.
  must(hosts().type_password("box", "", std::make_shared<SecureString>("secret")));
  EXPECT_EQ(error_of(to("box")), "");

  // Replaces the pin that the first connection made, so the server now seems to have a new key.
  Server before(box.host, box.port, "SHA256:old");
  must(run(known_hosts().change([&](KnownHosts& known) { return known.pin_confirmed(before); })));
  questions.clear();
  // Although the user accepts the new key, the connection fails: the password was typed for the
  // former machine and must not go to this one without being typed again.
  EXPECT_THAT(error_of(to("box")), HasSubstr("Another machine answers now."));
  EXPECT_EQ(kind_asked(), "changed");
  EXPECT_FALSE(hosts().typed_password("box", ""));

  // Another connection may just have saved it.
  must(hosts().type_password("box", "", std::make_shared<SecureString>("secret")));
  forget_host_key(box.host, box.port);
  // Passes null in place of the typed password while the question is open, and the connection must
  // still succeed. `has_value` turns the result into an acceptance if that call succeeded.
  answer = [&](const json::object&) { return hosts().type_password("box", "", nullptr).has_value(); };
  EXPECT_EQ(error_of(to("box")), "");
}

/// A jump host may be reached through others that its own entry doesn't name.
TEST_F(HostKeys, AreSavedWithTheWayOnWhichTheyWereSeen) {
  Sshd gate({.authorized_keys = user_key()});
  add(host("gate", gate.port()));
  add(host("box", server.port()));
  auto inside = host("inside", gate.port());
  // The route leads through the gate and then "box", whose own entry names no jump host. The key
  // of "box" must be saved with the gate as its way, since it was seen from there.
  inside.jumpHostIds = {"gate", "box"};
  add(inside);
  EXPECT_EQ(error_of(to("inside")), "");
  EXPECT_EQ(take("ssh-fingerprint-saved-box").back().at("way").as_string(),
            fmt::format("127.0.0.1:{}", gate.port()));
}

/// If a host's address is changed while the question is open, the old server's key must not be saved for it,
/// and nobody expects to be connected to the old server.
TEST_F(HostKeys, ArentSavedWhenTheHostsAddressHasChanged) {
  // Makes sure that a question is asked, since the address is changed by its answer.
  set_policy("always");
  answer = [&](auto&) {
    // Copies the entry and adds it again under the same name with another port, then accepts the
    // key of the old server.
    auto moved = *hosts().find("box");
    moved.port = 1;
    add(std::move(moved));
    return true;
  };
  EXPECT_EQ(connect(false), "Failed to connect: The host now leads to another server or account. Reconnect.");
  EXPECT_EQ(hosts().find("box")->serverFingerprint, std::nullopt);
  EXPECT_EQ(take("ssh-fingerprint-saved-box").size(), 0);
}

TEST_F(HostKeys, RequireApprovalBeforeAnIdentityIsSent) {
  // Asking for approval is a separate step from confirming the key. Under the default policy a
  // sign-in with a key causes no question about the host key, so "credential" is the only kind
  // here.
  add_identity("i", {.username = Sshd::user, .ssh_key_id = "user"});
  accept = false;
  EXPECT_EQ(connect(false, {}, "i"),
            "Failed to connect: Not connected: you did not approve sending your identity's credentials to "
            "this host");
  EXPECT_EQ(questions[0].at("reason"), "notYetApproved");
  accept = true;
  EXPECT_EQ(connect(false, {}, "i"), "");
  EXPECT_EQ(kind_asked(), "credential");
  // The approval is remembered for this host, identity and key.
  EXPECT_EQ(connect(false, {}, "i"), "");
  EXPECT_EQ(kind_asked(), "");

  // Accepting the changed key also approves the identity.
  must(run(known_hosts().change([&](KnownHosts& known) {
    // Both the approval and the pin refer to an old key, as if the server had been replaced since.
    // One question about the changed key must cover both, without a second one of the kind
    // "credential".
    known.record_approval("box", "i", {"localhost", server.port(), "SHA256:old"});
    return known.pin_seen({"localhost", server.port(), "SHA256:old"});
  })));
  EXPECT_EQ(connect(false, {}, "i"), "");
  EXPECT_EQ(kind_asked(), "changed");
  EXPECT_EQ(connect(false, {}, "i"), "");
  EXPECT_EQ(kind_asked(), "");
}

TEST_F(HostKeys, SurviveADamagedFileAndAnotherAccount) {
  set_policy("always");
  EXPECT_EQ(connect(false), "");
  EXPECT_EQ(kind_asked(), "firstUse");

  fs::path file = fs::directory_iterator(folder / "known-hosts")->path();
  auto good = must(read_file(file));
  // The store has already loaded its data, so damage to the file goes unnoticed by the running
  // program.
  must(write_file(file, as_bytes("damaged")));
  EXPECT_EQ(connect(false), "");
  EXPECT_EQ(kind_asked(), "");
  // This change writes the store anew, including the key that was confirmed before the damage.
  must(
      run(known_hosts().change([](KnownHosts& known) { return known.pin_seen({"other", 22, "SHA256:x"}); })));

  // Also after a restart.
  KnownHostsStore again(*keys.scope(), folder.path(), device_keys);
  auto known = must(run(again.load()));
  EXPECT_TRUE(known.is_confirmed({"localhost", server.port(), fingerprint}));
  EXPECT_TRUE(known.pin({"other", 22}, {}));

  // Keeps the scope of the first account beyond its session, to show that its store can't be
  // loaded any more once another account has signed in.
  auto former = keys.scope();
  sign_in("u2");
  EXPECT_FALSE(run(former->get<KnownHostsStore>().load()));
  // The new account has no keys of its own yet, and signing in to the server needs one.
  add_key("user", folder / "user");
  EXPECT_EQ(connect(false), "");
  EXPECT_EQ(kind_asked(), "firstUse");
}

TEST_F(HostKeys, AreRestoredOnceTheirFileIsReadableAgain) {
  // Confirms a key in the given store. The inner lambda copies its strings, so it doesn't depend
  // on the parameters.
  auto see = [&](KnownHostsStore& store, std::string host, std::string key) {
    must(run(store.change([=](KnownHosts& known) { return known.pin_confirmed({host, 22, key}); })));
  };
  see(known_hosts(), "old", "a");
  see(known_hosts(), "both", "a");
  fs::path file = fs::directory_iterator(folder / "known-hosts")->path();
  // The readable file is put aside and a damaged one takes its place. A new store then starts
  // without the old pins and learns another key for "both".
  fs::rename(file, folder / "away");
  must(write_file(file, as_bytes("damaged")));
  KnownHostsStore without(*keys.scope(), folder.path(), device_keys);
  see(without, "both", "b");
  // The damaged file is expected under this name, with a suffix, once the store has replaced it.
  // Putting the good file there plays the case that it can be read again.
  fs::remove(file.native() + ".broken-1");
  fs::rename(folder / "away", file.native() + ".broken-1");

  // The first start takes "old" back from the file that was set aside, but keeps the newer key "b"
  // of "both" over the former "a". The second start must not read that file again, or the
  // forgotten host would return.
  for (int start = 0; start < 2; ++start) {
    KnownHostsStore again(*keys.scope(), folder.path(), device_keys);
    auto known = must(run(again.load()));
    EXPECT_EQ(known.is_confirmed({"old", 22, "a"}), start == 0);
    EXPECT_TRUE(known.is_confirmed({"both", 22, "b"}));
    // A removed host must not come back.
    must(run(again.change([](KnownHosts& known) { return known.forget({"old", 22}); })));
  }
}

/// A host whose key was known must not become a new host whose key is trusted silently.
TEST_F(HostKeys, AreConfirmedWhileTheirFileCannotBeRead) {
  must(run(known_hosts().change([](KnownHosts& known) { return known.pin_seen({"other", 22, "a"}); })));
  fs::path file = fs::directory_iterator(folder / "known-hosts")->path();
  fs::rename(file, folder / "away");
  // A directory in place of the file makes reading fail without the content being damaged.
  fs::create_directory(file);
  // Switching accounts and back makes the store read its file again instead of using what it has
  // in memory.
  sign_in("u2");
  sign_in("u1");
  add_key("user", folder / "user");
  EXPECT_EQ(connect(false), "");
  // The default policy wouldn't ask about a new key here. It does because the store can't tell
  // whether the key was known.
  EXPECT_EQ(kind_asked(), "firstUse");

  // Removes the empty directory. Once the file is back, its pins must be joined with the key that
  // was confirmed meanwhile, so neither is lost.
  fs::remove(file);
  fs::rename(folder / "away", file);
  EXPECT_EQ(connect(false), "");
  EXPECT_EQ(kind_asked(), "");
  EXPECT_TRUE(must(run(known_hosts().load())).pin({"other", 22}, {}));
}

/// The damaged file may have had the host's key. That stays so when a new file has replaced it.
TEST_F(HostKeys, AreConfirmedAfterTheirFileWasDamaged) {
  must(run(known_hosts().change([](KnownHosts& known) { return known.pin_seen({"other", 22, "a"}); })));
  fs::path file = fs::directory_iterator(folder / "known-hosts")->path();
  // An empty file counts as damaged, not as a store without pins.
  must(write_file(file, {}));
  // In the second round, the connections of the first have already written a new file, and the
  // result must be the same.
  for (bool replaced : {false, true}) {
    sign_in("u2");
    sign_in("u1");
    add_key("user", folder / "user");
    // A host created after the damage can't have been in the file, so it isn't asked about; the
    // added second makes it surely later. The old time is read before the loop changes
    // `created_at`, so the second host is created at 0 and may have been in it.
    for (auto& [time, asked] : {std::pair(now_ms() + 1000, ""), std::pair(created_at, "firstUse")}) {
      created_at = time;
      EXPECT_EQ(connect(false), "");
      EXPECT_EQ(kind_asked(), asked) << replaced;
      forget_host_key("localhost", server.port());
    }
  }
}

TEST_F(HostKeys, AreRemovedForAnAddress) {
  add_connection_commands(commands);
  // Adds a host that has a stored fingerprint, so that a removal can be seen in its entry.
  auto add_known = [&](std::string name, std::string address, std::optional<std::string> team = {}) {
    auto known = host(std::move(name), 22);
    known.host = std::move(address);
    known.teamId = std::move(team);
    known.serverFingerprint = "SHA256:x";
    add(std::move(known));
  };
  add_known("b", "box-7");
  add_known("a", "BOX-7 ");
  add_known("of team", "box-7", "t1");
  add_known("elsewhere", "box-8");
  must(run(known_hosts().change([](KnownHosts& known) { return known.pin_confirmed({"box-7", 22, "x"}); })));

  json::object endpoint{{"hostname", " BOX-7 "}, {"port", 22}};
  // "a" is found despite its capitals and trailing space, and the result is sorted although "b"
  // was added first. The second call finds nothing left to remove.
  EXPECT_EQ(call("host_forget_host_key", endpoint), (json::array{"a", "b"}));
  EXPECT_EQ(call("host_forget_host_key", endpoint), json::array());
  EXPECT_FALSE(must(run(known_hosts().load())).pin({"box-7", 22}, {}));
  // The host of the team keeps its fingerprint in spite of the same address.
  for (auto* kept : {"of team", "elsewhere"}) EXPECT_TRUE(hosts().find(kept)->serverFingerprint) << kept;
  keys.end_session();
  EXPECT_EQ(error_of("host_forget_host_key", endpoint), "Not signed in");
}

TEST(KnownHosts, RemovesAnAddressWithItsApprovals) {
  KnownHosts known;
  // Addresses are trimmed and put in lower case, so the three spellings here mean one place. The
  // result says whether anything changed, hence false for the second call with the same key.
  EXPECT_TRUE(known.pin_confirmed({" Box.example ", 22, "a"}));
  EXPECT_FALSE(known.pin_seen({"box.example", 22, "a"}));
  EXPECT_TRUE(known.is_confirmed({"BOX.EXAMPLE", 22, "a"}));
  EXPECT_TRUE(known.pin_seen({"box.example", 22, "b"}));  // another key, which isn't confirmed
  EXPECT_FALSE(known.is_confirmed({"box.example", 22, "b"}));
  EXPECT_TRUE(known.pin_seen({"box.example", 2222, "a"}));
  EXPECT_TRUE(known.record_approval("h", "i", {"box.example", 22, "b"}));
  EXPECT_TRUE(known.record_approval("h", "j", {"box.example", 2222, "a"}));
  // The approval holds for one key at one address. Another key at the same port and another port
  // with the same key are told apart, so that the user can be given the reason.
  EXPECT_EQ(known.check_approval("h", "i", {"box.example", 22, "b"}), HostKeyCheck::approved);
  EXPECT_EQ(known.check_approval("h", "i", {"box.example", 22, "c"}), HostKeyCheck::hostKeyChanged);
  EXPECT_EQ(known.check_approval("h", "i", {"box.example", 23, "b"}), HostKeyCheck::addressChanged);
  // Pins are keyed by address and port, approvals by host and identity with a line break between
  // them. A key that isn't confirmed has no mark of it in the text.
  EXPECT_EQ(record::to_text(known),
            R"({"pins":{"box.example:22":{"fingerprint":"b"},"box.example:2222":{"fingerprint":"a"}},)"
            R"("approvals":{"h\ni":{"endpoint":"box.example:22","fingerprint":"b"},)"
            R"("h\nj":{"endpoint":"box.example:2222","fingerprint":"a"}}})");

  EXPECT_TRUE(known.forget({"box.example", 22}));
  EXPECT_FALSE(known.forget({"box.example", 22}));
  // Forgetting port 22 also drops the approval that was given for it. The one for port 2222 stays,
  // since it belongs to another endpoint.
  EXPECT_EQ(known.check_approval("h", "i", {"box.example", 22, "b"}), HostKeyCheck::notYetApproved);
  EXPECT_EQ(known.check_approval("h", "j", {"box.example", 2222, "a"}), HostKeyCheck::approved);
}

}  // namespace
}  // namespace vostel::connect
