/*
 * Runs the client's sign-in against servers started with given sshd settings, and in one test
 * against a scripted server that asks its own questions. Most tests start a server, store a host
 * with its port under an id such as "box", connect with `error_of(to(...))`, and compare the error
 * text, where "" means success. The events sent to pages are the second result: `take` removes
 * those it returns, so a test has to read them before the next attempt if it wants to tell the
 * attempts apart. Keys, identities and hosts stay in the fixture between the attempts of a test,
 * and adding a host again under its id points it at the next server.
 */
#include <fstream>
#include <regex>
#include <sstream>

#include "rt/threads.h"
#include "support/process_stream.h"
#include "support/road.h"
#include "wire/ssh/messages.h"
#include "wire/ssh/scripted_server.h"

namespace vostel::connect {
namespace {

using testing::IsEmpty;

// Adds a certificate authority and a certified key to what Road sets up, with shortcuts to sign in
// once and to read which secret the client found missing.
class SignIn : public Road {
 protected:
  // Road's constructor has run by now and must have left the key pair "user" in the folder, as its
  // public half is signed here. "certified" has the same private key as "user" and differs by the
  // certificate, so a test can tell whether a server took the key or its authority's signature.
  SignIn() {
    test::make_key(folder / "ca");
    // With `-s`, ssh-keygen signs user.pub and writes user-cert.pub beside it, so this must come
    // before the file is read below. `-n` makes the server's user the certificate's principal;
    // without it, a server that trusts the authority would still refuse the user.
    test::run_program(
        {"ssh-keygen", "-q", "-s", folder / "ca", "-I", "id", "-n", Sshd::user, folder / "user.pub"});
    add_key("certified", {.key_type = "ed25519",
                          .private_key = SecureString(read_text(folder / "user")),
                          .certificate = SecureString(read_text(folder / "user-cert.pub"))});
    // Questions that come up while connecting are answered with yes, so that an attempt gets as
    // far as signing in. A test that is about a question replaces this function.
    answer = [](auto&) { return true; };
  }

  /// Adds an identity with the server's user name.
  void add_identity(std::string id, std::string_view password, std::optional<std::string> key = {}) {
    // The qualification is needed: this overload hides the base's, so an unqualified call wouldn't
    // find the one that takes the fields.
    Road::add_identity(std::move(id), {.username = Sshd::user,
                                       .password = SecureString(std::string(password)),
                                       .ssh_key_id = std::move(key)});
  }

  /// Signs in to a server with this configuration. With `knows_key`, it accepts the user's key.
  std::string sign_in(const std::string& config, bool knows_key, SshHostAuthType type,
                      std::string entry = {}) {
    // The server lives until this function returns. The host "box" is therefore added anew in each
    // call, with the port of the current server.
    Sshd server({.config = config, .password = "secret", .authorized_keys = knows_key ? user_key() : ""});
    auto target = host("box", server.port());
    target.authType = type;
    // With an identity, the host gets no password of its own, so what is sent must come from the
    // identity. With a key, the password is there to follow it if the server wants more or refuses
    // the key.
    if (type != SshHostAuthType::identity) target.password = std::make_shared<SecureString>("secret");
    // `entry` is the id of a key or of an identity, depending on `type`, and goes into both
    // fields. The assignment runs from right to left: `identityId` takes the moved string and
    // `sshKeyId` copies it from there.
    target.sshKeyId = target.identityId = std::move(entry);
    add(std::move(target));
    auto error = error_of(to("box"));
    constexpr std::string_view always = "Failed to connect: Authentication failed: ";
    // An error without the usual beginning is returned whole, so a failure of another kind can't
    // be mistaken for the expected one.
    return error.starts_with(always) ? error.substr(always.size()) : error;
  }

  /// The host whose secret is missing or wrong, according to the events to pages.
  std::string wanted_host() {
    // The result is "" for several events as well as for none, so a comparison with an id also
    // checks that there was exactly one. The events are used up: a second call without a new
    // failure returns "".
    auto events = take("ssh-secret-wanted");
    return events.size() == 1 ? std::string(events[0].at("hostId").as_string()) : "";
  }
  /// The secret that, according to the events to pages, the user could type for "box".
  std::string wanted_secret() {
    // Looks at the first event, but removes the others too, so that the next attempt starts with
    // none.
    auto events = take("ssh-secret-wanted");
    if (events.empty()) return {};
    EXPECT_EQ(events.at(0).at("hostId"), "box");
    return std::string(events.at(0).at("secret").as_string());
  }
};

// Each row is one sign-in to a server of its own. For example, "PasswordAuthentication no" alone
// still lets the password in, by keyboard-interactive; with "UsePAM no" as well, both ways are
// closed, the server offers publickey alone, and a key is what the user is asked for.
TEST_F(SignIn, UsesTheMethodsThatEachServerRequires) {
  using enum SshHostAuthType;
  // "wrong" has a password that the servers refuse. The two identities with a key are for servers
  // that require a key and a password in one sign-in.
  add_identity("wrong", "wrong");
  add_identity("password", "secret");
  add_identity("both", "secret", "user");
  add_identity("certified both", "secret", "certified");
  // `ca` ends with a line break, so that another setting can follow it. `key` has the fingerprint
  // of the user's key, which the messages about a refused key contain.
  std::string ca = "TrustedUserCAKeys " + (folder / "ca.pub").string() + "\n",
              not_offered = "Server does not offer a supported authentication method. Offered: ",
              key = "the key " + must(wire::PublicKey::from_line(user_key())).fingerprint();
  struct Case {
    std::string config;
    bool knows_key;
    SshHostAuthType type;
    // Left empty, `error` means that the sign-in succeeds, and `wanted` that no event asks for a
    // secret. Both are checked in each row.
    std::string entry, error = {}, wanted = {};  ///< the secret that would help
  };
  for (auto& [config, knows_key, type, entry, error, wanted] : std::initializer_list<Case>{
           {"", false, password, ""},
           {"PasswordAuthentication no", false, password, ""},
           {"AuthenticationMethods publickey", false, password, "", not_offered + "publickey", "key"},
           {"UsePAM no\nPasswordAuthentication no", false, password, "", not_offered + "publickey", "key"},
           {"UsePAM no\nPasswordAuthentication no", false, publicKey, "user",
            "The server refused " + key + ". Offered: publickey"},
           {"", false, identity, "wrong",
            "The server refused the password. Offered: publickey, password, keyboard-interactive",
            "password"},
           {"UsePAM no\nAuthenticationMethods keyboard-interactive", false, identity, "wrong",
            "Keyboard-interactive authentication failed", "password"},
           {"AuthenticationMethods keyboard-interactive", false, identity, "wrong",
            "Keyboard-interactive authentication failed", "password"},
           {"AuthenticationMethods password", false, identity, "wrong",
            "The server refused the password. Offered: password", "password"},
           {"", true, publicKey, "user"},
           {"", false, publicKey, "user"},  // the password follows, as with ssh
           {"AuthenticationMethods publickey", false, publicKey, "user",
            "The server refused " + key + ". Offered: publickey"},
           {ca, false, publicKey, "certified"},
           {"", true, publicKey, "certified"},  // the server trusts the key, but not the authority
           {"AuthenticationMethods publickey,password", true, identity, "both"},
           {"AuthenticationMethods publickey,password", true, publicKey, "user"},
           {"AuthenticationMethods password,keyboard-interactive,publickey", false, password, "",
            "The server accepted the password but requires another authentication method. Offered: "
            "publickey",
            "key"},
           {"AuthenticationMethods keyboard-interactive,publickey", true, identity, "both"},
           {ca + "AuthenticationMethods publickey,keyboard-interactive", false, identity, "certified both"},
       }) {
    EXPECT_EQ(sign_in(config, knows_key, type, entry), error) << config << " with " << entry;
    // Needed after successful rows too: it removes the events, which would otherwise be counted
    // for the next row.
    EXPECT_EQ(wanted_secret(), wanted) << config << " with " << entry;
  }
}

// Both hosts sign in with the identity "me", whose password "of two" is right for "two" and wrong
// for "one", the jump host on the way to it. What is typed or saved for "one" must therefore be
// used there without being sent to "two".
TEST_F(SignIn, SendsAPasswordThatIsForOneHostToNoOther) {
  Sshd one({.password = "of one"}), two({.password = "of two"});
  add_identity("me", "of two");
  add_identity("other", "of one");
  auto secret = [](std::string_view text) { return std::make_shared<SecureString>(std::string(text)); };
  for (auto& [name, server] : {std::pair("one", &one), std::pair("two", &two)}) {
    auto target = host(name, server->port());
    target.authType = SshHostAuthType::identity;
    target.identityId = "me";
    // From here on, a connection to "two" signs in twice: first to "one", then through it to
    // "two".
    if (server == &two) target.jumpHostIds = {"one"};
    add(std::move(target));
  }
  EXPECT_NE(error_of(to("one")), "");
  EXPECT_EQ(wanted_host(), "one");
  EXPECT_NE(error_of(to("two")), "");
  // The connection to "two" fails on its way, so the event has to name the jump host, whose
  // password is wrong, and not the host that the user opened.
  EXPECT_EQ(wanted_host(), "one");

  // The typed password belongs to the pair of host and identity. "one" now gets "of one", while
  // "two" still gets "of two" from the identity; if either got the other's, the connections below
  // would fail.
  must(hosts().type_password("one", "me", secret("of one")));
  for (auto purpose : {Purpose::terminal, Purpose::sftp, Purpose::tunnel, Purpose::agent})
    EXPECT_EQ(error_of(to("two"), purpose), "");

  // The password that is saved with the host replaces the typed one, and is for the host's own identity only.
  auto save = [&](std::string_view password, std::optional<std::string> identity = "me") {
    // The stored host is copied, changed and put back as a whole. `passwordIdentityId` records
    // which identity the saved password is for; `nullopt` stands for none.
    auto changed = std::make_shared<vault::SshHost>(*hosts().find("one"));
    changed->password = secret(password);
    changed->passwordIdentityId = std::move(identity);
    hosts().replace("one", std::move(changed));
  };
  save("of one");
  EXPECT_EQ(error_of(to("two")), "");
  // It may be left from the user or identity with which the host signed in before.
  for (auto& former : {std::optional<std::string>(), std::optional<std::string>("other")}) {
    // The password would be right, but it's recorded for no identity or for "other", while the
    // host signs in as "me", so it must not be sent. The failure also shows that the password
    // typed earlier is gone, as that one would have worked.
    save("of one", former);
    EXPECT_NE(error_of(to("two")), "");
  }
  // Recorded for "me" again, the saved password is used although it's wrong, in preference to the
  // identity's own.
  save("wrong");
  EXPECT_NE(error_of(to("two")), "");
  auto as_other = to("two");
  // For this connection, "one" is signed in to as "other", whose own password is "of one". It
  // succeeds because the wrong password saved with the host is for "me" and is left out.
  as_other.jumpOverrideIdentityIds = {{"one", "other"}};
  EXPECT_EQ(error_of(as_other), "");

  // At a new address or behind another jump host, it's another server. So is "two", behind it.
  for (bool has_new_address : {false, true}) {
    // Passwords are typed for both hosts and both identities in each round, as the change in the
    // round before has removed them.
    for (auto* name : {"one", "two"})
      for (auto* identity : {"me", "other"}) must(hosts().type_password(name, identity, secret("of one")));
    auto moved = *hosts().find("one");
    // The two branches store the host in different ways, with `add` and with `replace`, and both
    // must make the typed passwords go. Nothing connects here, so it doesn't matter that the hosts
    // end up behind each other.
    if (has_new_address) {
      ++moved.port;
      add(std::move(moved));
    } else {
      moved.jumpHostIds = {"two"};
      hosts().replace("one", std::make_shared<vault::SshHost>(std::move(moved)));
    }
    // "two" itself hasn't changed, but it's reached through "one", so its typed passwords must go
    // as well.
    for (auto* name : {"one", "two"})
      for (auto* identity : {"me", "other"})
        EXPECT_FALSE(hosts().typed_password(name, identity)) << name << ", " << has_new_address;
  }
}

// A typed password that was refused is forgotten. The second attempt then fails for want of a
// password rather than sending the same one again, which could lock an account.
TEST_F(SignIn, SendsARejectedPasswordOnlyOnce) {
  Sshd server({.password = "secret"});
  auto target = host("box", server.port());
  target.authType = SshHostAuthType::password;
  add(std::move(target));
  // The identity is "" because this host signs in with its own user name.
  must(hosts().type_password("box", "", std::make_shared<SecureString>("mistyped")));
  EXPECT_THAT(error_of(to("box")), HasSubstr("The server refused the password"));
  EXPECT_THAT(error_of(to("box")), HasSubstr("requires password field"));  // it isn't even connected to
  // Both attempts ask for the password, the refused one and the one that had none left to send.
  // The events are read once, after both.
  EXPECT_EQ(take("ssh-secret-wanted").size(), 2);
}

// The host has a key and no password. In the first round the server doesn't know the key; in the
// others it accepts the key and requires a second step. The error tells these apart, but the
// remedy is the same: type a password.
TEST_F(SignIn, AsksForAPasswordWhenTheServerDoesntAcceptTheKeyAlone) {
  for (std::string config : {"", "AuthenticationMethods publickey,password",
                             "AuthenticationMethods publickey,keyboard-interactive"}) {
    // An empty configuration stands for the round with the unknown key, so this decides both what
    // the server knows and which message is expected.
    bool accepted = !config.empty();
    Sshd server({.config = config, .password = "secret", .authorized_keys = accepted ? user_key() : ""});
    auto target = host("box", server.port());
    target.sshKeyId = "user";
    add(std::move(target));
    EXPECT_THAT(error_of(to("box")),
                HasSubstr(accepted ? "The server accepted the key" : "The server refused the key"));
    EXPECT_EQ(wanted_secret(), "password");
  }
}

// Text from the host, be it a banner or a message from PAM, must reach the user in three places:
// the error, an event of its own and, where another password could help, the question for it.
TEST_F(SignIn, PassesOnWhatTheHostTellsTheUser) {
  // The file has two lines, which the client is expected to join with a space, as in `says`.
  std::string notice = folder / "notice", says = "The host says: \"Until 18:00. Ask ops@example.com.\"",
              by_prompt = "AuthenticationMethods keyboard-interactive\n";
  std::ofstream(notice) << "Until 18:00.\nAsk ops@example.com.\n";
  // Shows the notice and then refuses. With "auth" that happens while the password is checked,
  // with "account" after it has been accepted. Both modules are `required`, so the stack runs on
  // to pam_deny.so after the message.
  auto echo = [&](std::string_view purpose) {
    return fmt::format("{0} required pam_echo.so file={1}\n{0} required pam_deny.so\n", purpose, notice);
  };
  std::string refused = "The server refused the password. Offered: publickey, password, keyboard-interactive";
  struct Case {
    std::string config, pam, password, error;
    // There are three cases: `nullopt` expects no question at all, "" a question without the
    // host's words, and a name a question that has them in that field and not in the other.
    std::optional<std::string> asks_with = {};  ///< the part of the question for another password, or ""
    std::string pam_first = {};
  };
  for (auto& [config, pam, password, error, asks_with, pam_first] : std::initializer_list<Case>{
           {"", echo("account"), "secret", says, "message"},
           {by_prompt, echo("account"), "secret", says, "message"},
           {by_prompt, echo("auth"), "secret", says, "message"},
           // As for a locked account: the message comes with the question for the password.
           {"", "auth required pam_deny.so\n", "secret", refused + ". " + says, "notice",
            "auth required pam_echo.so file=" + notice + "\n"},
           {"Banner " + notice, "", "wrong", refused + ". " + says, ""},
           {"Banner " + notice, "", "secret", ""},
           {by_prompt, "account required pam_debug.so acct=new_authtok_reqd\n", "secret",
            "vostel cannot answer what the host asks after the password: \"acct=new_authtok_reqd Old "
            "password:\""},
           {"", "auth required pam_userdb.so db=/none\n", "secret",
            "vostel cannot answer what the host asks after the password: \"Password:\""},
       }) {
    SCOPED_TRACE(config + pam + password);
    Sshd server({.config = config, .password = "secret", .pam = pam, .pam_first = pam_first});
    auto target = host("box", server.port());
    target.authType = SshHostAuthType::password;
    target.password = std::make_shared<SecureString>(std::string(password));
    add(std::move(target));
    // An empty error must stay empty, as the beginning belongs to failures alone.
    EXPECT_EQ(error_of(to("box")), error.empty() ? "" : "Failed to connect: Authentication failed: " + error);
    auto shown = take("ssh-host-message"), wanted = take("ssh-secret-wanted");
    // The rows whose error starts with "vostel" have a host that asks a further question and shows
    // no notice. In the others the notice is shown exactly once, also when the sign-in succeeds
    // after a banner.
    EXPECT_EQ(shown.size(), error.contains("vostel") ? 0 : 1);
    for (auto& event : shown) EXPECT_EQ(event.at("message"), "Until 18:00. Ask ops@example.com.");
    EXPECT_EQ(wanted.size(), asks_with ? 1 : 0);
    // With `asks_with` as "", the comparison is false for both names, so neither field may be
    // there. With `nullopt`, the loop has nothing to go through.
    for (auto& event : wanted)
      for (auto* part : {"message", "notice"})
        EXPECT_EQ(event.as_object().contains(part), asks_with == part) << part;
  }
}

// As for a host that sends a link, and waits until the user has signed in there.
TEST_F(SignIn, SendsEnterOnceTheUserAllowsIt) {
  // pam_matrix reads lines of user, password and service from the file `enter`. The password is
  // empty there, so an empty answer, as from the Enter key, signs the user in.
  std::string link = folder / "link", enter = folder / "enter";
  std::ofstream(link) << "Visit https://login.example.com.\n";
  std::ofstream(enter) << Sshd::user << "::sshd\n";
  Sshd server(
      {.config = "AuthenticationMethods publickey,keyboard-interactive",
       .password = "secret",
       .pam_first = fmt::format("auth required pam_echo.so file={}\nauth sufficient {} echo passdb={}\n",
                                link, test::pam_matrix, enter),
       .authorized_keys = user_key()});
  add(host("box", server.port()));
  // What the user does: true allows the empty answer, false declines it, and `nullopt` stands for
  // no answer because the connection ends first.
  std::optional<bool> allows = true;
  answer = [&](auto& question) -> std::optional<bool> {
    // Questions without a message from the host aren't what this test is about and get a yes.
    if (!question.contains("message")) return true;
    EXPECT_EQ(question.at("message"), "Visit https://login.example.com. Password:");
    // This checks whether there is a value, not what it is: false leaves the connection open, and
    // `nullopt` drops it while the question is pending.
    if (!allows) server.drop_connections();
    return allows;
  };
  EXPECT_EQ(error_of(to("box")), "");
  allows = false;
  // The prompt is one whose answer is shown while typing, so the count of hidden answers is 0 and
  // a password doesn't fit.
  EXPECT_THAT(error_of(to("box")), HasSubstr("authentication asks for 0 hidden answers"));
  allows = std::nullopt;
  EXPECT_THAT(error_of(to("box")), HasSubstr("The server closed the connection"));
  // Covers the three attempts above: no password would have helped in them, so none may be asked
  // for.
  EXPECT_EQ(wanted_secret(), "");
}

/// A server that asks for one hidden answer after the other, and then accepts the user. Returns the answers
/// once the client has disconnected.
Task<std::vector<std::string>> ask_for_all(std::unique_ptr<wire::ByteStream> stream,
                                           std::vector<std::string> prompts) {
  using namespace wire::ssh;
  std::vector<std::string> answers;
  ScriptedServer server(std::move(stream));
  // A prompt follows the message as its text and a flag; false means that the answer must not be
  // shown while it's typed. The buffer stays in this coroutine until the server has sent it.
  auto send = [&](auto message, std::string_view prompt = {}) -> Task<> {
    Bytes bytes;
    wire::BlobWriter out(bytes);
    write(out, message);
    if (!prompt.empty()) out.string(prompt).boolean(false);
    co_await server.send(bytes);
  };
  co_await server.open();
  // The order follows the protocol: the client asks for the service, then makes a first attempt,
  // which fails with keyboard-interactive as the only method on offer, and then starts that
  // method. The client's messages are awaited here but not examined.
  co_await server.receive();
  co_await send(ServiceAccept{"ssh-userauth"});
  co_await server.receive();
  co_await send(SignInFailure{"keyboard-interactive", false});
  co_await server.receive();
  // A client that won't answer a prompt disconnects, which ends the wait with an exception. That
  // is an expected outcome, and the answers up to then are still returned. An error before this
  // point is passed on to the test.
  try {
    for (auto& prompt : prompts) {
      co_await send(PromptsRequest{"", "", "", 1}, prompt);
      auto response = co_await server.receive();
      wire::BlobReader in(response);
      in.bytes(5);  // the message's number, and that of the answers
      answers.emplace_back(in.text());
    }
    co_await send(SignInSuccess());
    // Keeps the stream open after the success, so that it's the client that ends the connection.
    co_await server.stay_silent();
  } catch (const std::runtime_error&) {  // the client has disconnected
  }
  co_return answers;
}

// The saved password may answer one question for a password, but never one for a code. For
// instance, "Password:" and then "Verification code:" gets "secret" and no second answer, whereas
// a factor called optional gets an empty one.
TEST_F(SignIn, AnswersNothingButThePassword) {
  struct Case {
    std::vector<std::string> prompts, answers;
    std::string error = {};
    std::shared_ptr<const SecureString> password = {};  ///< null for the saved one
  };
  const std::string needs_code = "The server requires a one-time code. The host says: \"Verification code:\"";
  auto typed = [](std::string text) { return std::make_shared<const SecureString>(std::move(text)); };
  // `code` is one object that three rows share, so that the later two present the very code that
  // was used before.
  auto saved = typed("secret"), code = typed("123456");
  // Shared by the rows, whose order therefore matters. The code is sent once and then held back
  // twice, but the last row sends the same digits again: they are in a new object, as if the user
  // had typed them anew.
  SpentCode spent;
  for (auto& [prompts, answers, error, password] : std::initializer_list<Case>{
           {{"First Factor:", "Second Factor (optional):"}, {"secret", ""}},
           {{"Password:", "Verification code:"},
            {"secret"},
            "vostel cannot answer what the host asks after the password: \"Verification code:\""},
           // The user types a code in place of the password, which can be used once.
           {{"Verification code:"}, {}, needs_code},
           {{"Verification code:"}, {}, needs_code},  // in another tab, or after the user has cancelled
           {{"Verification code:"}, {"123456"}, "", code},
           {{"Verification code:"}, {}, needs_code, code},
           {{"Verification code:"}, {}, needs_code, code},
           {{"Verification code:"}, {"123456"}, "", typed("123456")},
       }) {
    auto [near, far] = test::connected_streams();
    std::string reason;
    // The client runs beside the server, which `run` drives below. The lambda gets what it needs
    // as parameters and captures nothing, because captures would be gone with the temporary lambda
    // while the coroutine still runs.
    rt::spawn(back_end, [](SignIn& test, auto stream, auto password, auto& spent, auto& reason) -> Task<> {
      auto connection = must(co_await wire::ssh::Connection::over(std::move(stream)));
      Credential credential{
          .from = SshHostAuthType::password, .username = Sshd::user, .password = std::move(password)};
      HostMessages messages([](auto) {});
      SignInContext context{{}, test.vault(), test.sign, messages, spent, [](auto...) {}};
      auto done = co_await authenticate_user(*connection, credential, context);
      // Set before `connection` is destroyed at the end of this coroutine: the server's side
      // returns once the client has disconnected, and the test then reads `reason`.
      if (!done) reason = done.error().with_causes();
    }(*this, std::move(near), password ? password : saved, spent, reason));
    EXPECT_EQ(run(ask_for_all(std::move(far), prompts)), answers);
    EXPECT_EQ(reason, error);
  }
}

// Keyboard-interactive comes first, as with ssh: some servers refuse every password by the other method.
TEST_F(SignIn, SendsThePasswordOnceByTheMethodThatAsksForIt) {
  // "UsePAM no" takes keyboard-interactive away, which leaves the password method. `two_factors`
  // lists two alternatives, so after the key the server takes whichever of the two methods the
  // client chooses.
  std::string by_itself = "UsePAM no\n",
              two_factors = "AuthenticationMethods publickey,password publickey,keyboard-interactive\n";
  struct Case {
    std::string config, password;
    SshHostAuthType type;
    // The order counts, and so does an entry too many: a wrong password that was tried by both
    // methods would show up as two failures.
    std::vector<std::string> checked;  ///< according to the server's log
    std::string pam = {};
  };
  for (auto& [config, password, type, checked, pam] : std::initializer_list<Case>{
           {"", "secret", SshHostAuthType::password, {"Accepted keyboard-interactive/pam"}},
           {"", "wrong", SshHostAuthType::password, {"Failed keyboard-interactive/pam"}},
           {by_itself, "secret", SshHostAuthType::password, {"Accepted password"}},
           // The user must change it, which only the terminal allows.
           {"",
            "secret",
            SshHostAuthType::password,
            {"Failed keyboard-interactive/pam", "Accepted password"},
            "account required pam_debug.so acct=new_authtok_reqd\n"},
           {by_itself, "wrong", SshHostAuthType::password, {"Failed password"}},
           {two_factors,
            "secret",
            SshHostAuthType::publicKey,
            {"Partial publickey", "Accepted keyboard-interactive/pam"}},
           {by_itself + two_factors,
            "secret",
            SshHostAuthType::publicKey,
            {"Partial publickey", "Accepted password"}},
       }) {
    SCOPED_TRACE(config + password);
    Sshd server({.config = config, .password = "secret", .pam = pam, .authorized_keys = user_key()});
    auto target = host("box", server.port());
    target.authType = type;
    target.password = std::make_shared<SecureString>(std::string(password));
    add(std::move(target));
    // Holds for each row, including the one where the password must be changed: there the first
    // method fails and the second still lets the user in.
    EXPECT_EQ(error_of(to("box")).empty(), password == "secret");
    // The server may write the last line only after its response.
    std::vector<std::string> found;
    // Waits up to about five seconds (500 times 10 ms) for the expected number of lines. The list
    // is built afresh from the whole log each time, so a line isn't counted twice.
    for (int tries = 0; found.size() < checked.size() && tries < 500; ++tries) {
      found.clear();
      std::istringstream log(server.log());
      for (std::string line; std::getline(log, line);)
        if (std::smatch match;
            std::regex_search(line, match, std::regex("^((Accepted|Partial|Failed) \\S+) for")))
          found.push_back(match[1]);
      std::this_thread::sleep_for(10ms);
    }
    EXPECT_EQ(found, checked);
  }
}

// The server trusts the authority but not the key itself, so the certificate decides. Each row
// spoils it in one way, and the error must say which. A wrong principal gets the plain "its
// certificate".
TEST_F(SignIn, DescribesTheCertificateThatTheServerRejects) {
  test::make_key(folder / "other");
  // With publickey as the sole method, the host's password can't rescue the sign-in and hide the
  // error.
  std::string trusts = "AuthenticationMethods publickey\nTrustedUserCAKeys " + (folder / "ca.pub").string(),
              alice = Sshd::user;
  struct Case {
    // Names the public key that gets signed. The private key is the user's in each row, so "other"
    // gives a certificate that doesn't match it; "" leaves text that is no certificate.
    std::string file;
    std::vector<std::string> options;  ///< for ssh-keygen
    std::string described;
  };
  for (auto& [file, options, described] : std::initializer_list<Case>{
           {"user", {"-n", alice, "-V", "20200101:20200102"}, "an expired certificate"},
           {"user", {"-n", alice, "-V", "+1d:+2d"}, "a certificate that is not valid yet"},
           {"user", {}, "a certificate without principals"},
           {"user", {"-n", "bob"}, "its certificate"},
           {"user", {"-n", alice, "-h"}, "a certificate for hosts"},
           {"other", {"-n", alice}, "a certificate for another key"},
           {"", {}, "a certificate that cannot be read"},
       }) {
    std::string certificate = "garbage";
    if (!file.empty()) {
      std::vector<std::string> command{"ssh-keygen", "-q", "-s", folder / "ca", "-I", "id"};
      command.insert(command.end(), options.begin(), options.end());
      command.push_back(folder / (file + ".pub"));
      test::run_program(command);
      // Read at once, because the next row may have ssh-keygen write to the same file.
      certificate = read_text(folder / (file + "-cert.pub"));
    }
    // The key's id is the expected description, which is also what `sign_in` gets as its entry.
    add_key(described, {.key_type = "ed25519",
                        .private_key = SecureString(read_text(folder / "user")),
                        .certificate = SecureString(std::move(certificate))});
    EXPECT_THAT(sign_in(trusts, false, SshHostAuthType::publicKey, described),
                HasSubstr(" with " + described + ". Offered: "));
  }
}

TEST_F(SignIn, ReadsAnEncryptedKeyOnceAndNotifiesThePage) {
  // `-a 1` asks for a single round of key derivation, which keeps decrypting quick.
  test::run_program(
      {"ssh-keygen", "-q", "-t", "ed25519", "-a", "1", "-N", "passphrase", "-f", folder / "encrypted"});
  Sshd server({.authorized_keys = read_text(folder / "encrypted.pub")});
  for (auto* passphrase : {"wrong", "passphrase"})
    add_key(passphrase, {.key_type = "ed25519",
                         .private_key = SecureString(read_text(folder / "encrypted")),
                         .passphrase = SecureString(std::string(passphrase))});
  // Returns the error and how many decryptions were started and completed. As `take` removes the
  // events, the numbers are for this connection alone.
  auto connect = [&](std::string key) {
    auto target = host("box", server.port());
    target.authType = SshHostAuthType::publicKey;
    target.sshKeyId = key;
    add(std::move(target));
    auto error = error_of(to("box"));
    return std::tuple(error, take("ssh-key-decrypt-start").size(), take("ssh-key-decrypt-complete").size());
  };
  // A wrong passphrase gives a start without a completion, so a page can't rely on the second
  // event to end its notice.
  EXPECT_EQ(connect("wrong"),
            std::tuple("Failed to connect: Authentication failed: The passphrase is wrong.", 1, 0));
  EXPECT_EQ(wanted_secret(), "passphrase");
  EXPECT_EQ(connect("passphrase"), std::tuple("", 1, 1));
  // The counts of 0 show that the key decrypted a moment ago is used again, even though the host
  // has been stored anew in between.
  EXPECT_EQ(connect("passphrase"), std::tuple("", 0, 0));
}

// As a host has them that was imported without an IdentityFile of its own.
TEST_F(SignIn, TriesTheKeysOfAnImportedHostUntilOneIsAccepted) {
  for (auto* id : {"old", "older"}) {
    test::make_key(folder / id);
    add_key(id, folder / id);
  }
  Sshd server({.authorized_keys = user_key()});
  // Puts the outcome into one string: "" is a sign-in with the chosen key, "found user" one with
  // another key from the list, which the event reports, and other text is the error.
  auto connect = [&](std::string chosen, json::array keys) {
    auto target = host("box", server.port());
    target.sshKeyId = std::move(chosen);
    target.extra["sshKeyIds"] = std::move(keys);
    add(std::move(target));
    auto error = error_of(to("box"));
    auto found = take("ssh-key-found-box");
    return error + (found.empty() ? "" : "found " + std::string(found.at(0).at("keyId").as_string()));
  };
  // "old" is refused, "deleted" has no stored key and is passed over, and "user" is accepted.
  EXPECT_EQ(connect("old", {"old", "deleted", "user", "older"}), "found user");
  EXPECT_EQ(connect("user", {"user", "old"}), "");
  auto refused = connect("old", {"old", "older"});
  // The error has to name both refused keys, not just the last.
  EXPECT_THAT(refused, HasSubstr("The server refused the key SHA256:"));
  EXPECT_THAT(refused, HasSubstr(" and the key SHA256:"));
  // Unlike the key in the next test, this one is stored without its public half. Its passphrase is
  // asked for although this server doesn't know the key.
  add_key("locked", {.key_type = "ed25519",
                     .private_key = must(wire::generate_keypair("ed25519", "", "x")).private_key.clone()});
  connect("old", {"old", "locked"});
  EXPECT_EQ(take("ssh-secret-wanted").at(0).at("keyId"), "locked");
  // Keys that can't be used.
  EXPECT_EQ(connect("deleted", {"deleted", "user"}), "found user");
  // A locked key must not stop the search: a later key signs in, and the next check makes sure
  // that no passphrase was asked for on the way.
  EXPECT_EQ(connect("locked", {"locked", "old", "user"}), "found user");
  EXPECT_THAT(take("ssh-secret-wanted"), IsEmpty());
  // Somebody has chosen another key than the import.
  EXPECT_THAT(connect("older", {"old", "user"}), HasSubstr("The server refused the key"));
}

TEST_F(SignIn, AsksForAPassphraseOnlyIfTheServerAcceptsTheKey) {
  auto locked = must(wire::generate_keypair("ed25519", "", "x"));
  // The public half is stored in the clear beside the encrypted private key, so the client can
  // find out whether the server would accept the key before it needs the passphrase.
  add_key("locked", {.key_type = "ed25519",
                     .public_key = locked.public_key.line(),
                     .private_key = locked.private_key.clone()});
  for (bool accepted : {false, true}) {
    // When the key isn't accepted, the server knows the user's key instead, so the refusal
    // concerns this key and not a server without keys.
    Sshd server({.authorized_keys = accepted ? locked.public_key.line() : user_key()});
    auto target = host("box", server.port());
    target.sshKeyId = "locked";
    add(std::move(target));
    EXPECT_THAT(error_of(to("box")), HasSubstr(accepted ? "passphrase" : "The server refused the key"));
    EXPECT_EQ(wanted_secret(), accepted ? "passphrase" : "");
  }
}

// The host's own user name is one that the password doesn't belong to, so the sign-in succeeds
// only if the identity replaces the name along with the password.
TEST_F(SignIn, ConnectAsUsesTheIdentitysName) {
  Sshd server({.password = "secret"});
  add_identity("i", "secret");
  auto target = host("box", server.port());
  target.username = "nobody";
  target.authType = SshHostAuthType::none;
  add(std::move(target));
  // Without credentials the attempt ends with a message that lacks the usual "Failed to connect: "
  // at its start.
  EXPECT_EQ(error_of(to("box")),
            "Authentication failed: This host has no default credentials. Please set an override identity to "
            "connect.");
  auto input = to("box");
  input.overrideIdentityId = "i";
  EXPECT_EQ(error_of(input), "");
  // The event about the saved fingerprint must also carry the name that was really used, not the
  // host's "nobody".
  EXPECT_EQ(take("ssh-fingerprint-saved-box").at(0).at("username"), Sshd::user);
}

}  // namespace
}  // namespace vostel::connect
