/*
 * Checks which credential is chosen for a host, depending on its sign-in type, its team and the
 * purpose of the connection, and which message the user gets if there is none. The fixture fills
 * the vault with usable and broken entries, and its error function tries to connect to a port
 * where nothing listens. A refused connection therefore means success: a credential was found
 * before the network was needed. The last test resolves a credential directly, to look at the key
 * itself.
 */
#include "support/road.h"
#include "wire/keys/blob.h"

namespace vostel::connect {
namespace {

class Credentials : public Road {
 public:
  Credentials() {
    // The public key of a security key consists of the type name, the 32-byte point and the
    // application. The point is taken from the end of an ordinary Ed25519 key, whose blob begins
    // with its own type name.
    auto point = wire::PrivateKey::generate_ed25519().public_key().blob();
    Bytes on_device;
    wire::BlobWriter(on_device)
        .string("sk-ssh-ed25519@openssh.com")
        .string(ByteView(point).last(32))
        .string("ssh:");
    // "x" is not a readable key. That is enough here, as the attempts end at the refused
    // connection.
    add_key("key", {.key_type = "ed25519", .private_key = SecureString("x")});
    add_key("team key", {.key_type = "ed25519", .private_key = SecureString("x")}, "t");
    add_key("touch",
            {.key_type = "sk-ed25519",
             .public_key = must(wire::PublicKey::from_blob(on_device)).line(),
             .key_handle = "h"},
            "t");
    // This entry and the next are each unusable in one way: the first has no handle, the second a
    // public key from which no application can be read.
    add_key("no handle", {.key_type = "sk-ed25519"});
    add_key("no application",
            {.key_type = "sk-ed25519", .public_key = "ssh-ed25519 AAAA", .key_handle = "h"});
    add_identity("identity", {.username = "bob"});
    // Names another identity where a key belongs. This must be reported, not passed over.
    add_identity("odd identity", {.username = "bob", .ssh_key_id = "identity"});
  }
  // Returns an empty text if a credential was found, otherwise the message for the user. The
  // host's name serves as its id, so each call replaces the "box" of the call before.
  std::string error(vault::SshHost host, Purpose purpose, std::vector<std::string> hardware_teams = {}) {
    auto id = host.name;
    add(std::move(host));
    auto input = to(id);
    input.hardwareKeyTeamIds = std::move(hardware_teams);
    auto connected = run(connect(std::move(input), purpose));
    // Nothing listens on that port, so a network failure means that a credential was found.
    return connected || connected.error().kind == ConnectError::Kind::connection
               ? ""
               : connected.error().user_text();
  }
};

TEST_F(Credentials, AreFoundOrReportedAsMissing) {
  using enum SshHostAuthType;
  std::string
      authentication = "Authentication failed: ",
      foreign =
          "This team host uses a key or identity that is not in this team. Edit the host to copy it into "
          "the team, or use Connect as with your own identity.",
      no_default = "This host has no default credentials. Please set an override identity to connect.",
      no_sftp =
          "FIDO2 hardware key authentication is not supported for SFTP. SFTP requires non-interactive "
          "authentication. Please use a regular SSH key or password.";
  struct Case {
    SshHostAuthType type;
    std::optional<std::string> entry, team;
    std::string terminal, sftp;
  };
  // Teams matter in one direction: a personal host may use a team's key, but a team host may not
  // use a personal one. A security key works in the terminal only as fido2Key. Chosen as publicKey
  // it is refused, with different advice for each purpose.
  for (auto& [type, entry, team, terminal, sftp] : std::initializer_list<Case>{
           {none, {}, {}, authentication + no_default, no_default},
           {password,
            {},
            {},
            authentication + "Password authentication requires password field",
            "Password required"},
           {publicKey, "key", {}, "", ""},
           {publicKey, "team key", {}, "", ""},
           {publicKey, "team key", "t", "", ""},
           {publicKey, "key", "t", authentication + foreign, foreign},
           {publicKey,
            "gone",
            {},
            authentication + "SSH Key entry not loaded: gone. Load it first with vm_load_entry.",
            "SSH Key not loaded: gone. Load it first."},
           {publicKey,
            "identity",
            {},
            "Invalid key type: Entry identity is not an SSH Key",
            "Entry identity is not an SSH Key"},
           {publicKey,
            "touch",
            {},
            "This key is stored on a security key. To sign in with it, choose it as the host's own key.",
            "This key is stored on a security key, which cannot be used to browse files. Use another key or "
            "a password."},
           {identity, "identity", {}, "", ""},
           {identity,
            "odd identity",
            {},
            "Invalid key type: Entry identity is not an SSH Key",
            "Entry identity is not an SSH Key"},
           {fido2Key, "touch", "t", "", no_sftp},
           {fido2Key,
            "key",
            {},
            "Key type 'ed25519' is not a FIDO2 key. Expected 'sk-ed25519' or 'sk-ecdsa'.",
            no_sftp},
           {fido2Key,
            "no handle",
            {},
            authentication + "FIDO2 key is missing key handle (credential ID)",
            no_sftp},
           {fido2Key,
            "no application",
            {},
            authentication + "FIDO2 key has an invalid application ID",
            no_sftp},
       }) {
    auto box = host("box", 1);
    box.authType = type;
    box.password = nullptr;
    // All three fields name the same entry, so only authType decides which of them is read.
    box.sshKeyId = box.identityId = box.fido2KeyId = entry;
    box.teamId = team;
    EXPECT_EQ(error(box, Purpose::terminal), terminal);
    EXPECT_EQ(error(box, Purpose::sftp), sftp);
  }
}

TEST_F(Credentials, AreRejectedWhenTheTeamRequiresHardwareKeys) {
  std::string
      refused = "Failed to connect: \"box\" belongs to a team whose organization takes hardware keys only. ",
      terminal_only =
          "SFTP cannot sign in with a FIDO2 security key yet, so its hosts are open in the terminal "
          "only.";
  auto box = host("box", 1);
  box.teamId = "t";
  box.authType = SshHostAuthType::password;
  box.password = std::make_shared<SecureString>("x");
  // The list names the teams that require hardware keys. "other" is not the team of box, so its
  // password is still accepted.
  EXPECT_EQ(error(box, Purpose::terminal, {"other"}), "");
  EXPECT_EQ(error(box, Purpose::terminal, {"other", "t"}), refused + "Sign in with a FIDO2 security key.");
  EXPECT_EQ(error(box, Purpose::sftp, {"t"}), refused + terminal_only);
  box.authType = SshHostAuthType::fido2Key;
  box.fido2KeyId = "touch";
  // A tunnel may use the security key just as a terminal may. An agent connection is refused with
  // the same text as SFTP.
  EXPECT_EQ(error(box, Purpose::tunnel, {"t"}), "");
  EXPECT_EQ(error(box, Purpose::agent, {"t"}), refused + terminal_only);
}

TEST_F(Credentials, WaitForAKeyThatIsBeingReadInAdvance) {
  // While this is held, the key counts as being parsed, and resolve_credential has to wait instead
  // of starting on its own.
  auto parsing = vault().begin_parsing("key");
  rt::spawn(back_end, [](Credentials& test, auto& parsing) -> Task<> {
    co_await rt::sleep_for(50ms);
    test.vault().store_parsed_key("key", test.vault().entry("key")->payload,
                                  wire::PrivateKey::generate_ed25519());
    // Released only after the key is stored, so that whoever was waiting finds it.
    parsing.reset();
  }(*this, parsing));
  auto box = host("box", 1);
  box.authType = SshHostAuthType::publicKey;
  box.sshKeyId = "key";
  add(box);
  auto credential =
      must(run(resolve_credential(vault(), hosts(), "box", hosts().find("box"), {}, Purpose::terminal)));
  // The entry's own text "x" can't be parsed, so a parsed key can only be the one stored by the
  // task.
  EXPECT_TRUE(credential.keys.at(0).parsed);
}

}  // namespace
}  // namespace vostel::connect
