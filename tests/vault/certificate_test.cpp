/*
 * Runs the certificate commands against real certificates, which ssh-keygen signs in a temporary
 * folder. The fixture makes the keys and registers the commands. A test then signs with the
 * validity it needs and passes either the certificate's text or the path of a key file to a
 * command. Signing leaves the certificate beside the key, so the order of signing and looking
 * matters.
 */
#include "rt/threads.h"
#include "support/road.h"
#include "vault/command_groups.h"

namespace vostel::vault {
namespace {

using namespace connect;

class Certificates : public Road {
 public:
  Certificates() {
    add_certificate_commands(commands);
    for (auto* name : {"ca", "key", "other"}) test::make_key(folder / name);
  }
  /// Signs the key for a validity interval: "+1h", "20200101:20200102", …
  std::string sign(std::string validity) {
    // The serial is 2^64 - 1, the largest there is. It exceeds a signed 64-bit integer and can't
    // be held exactly by a double, hence the string expected in the answer. Signing again replaces
    // the previous key-cert.pub.
    test::run_program({"ssh-keygen", "-q", "-s", folder / "ca", "-I", "id", "-n", "alice,bob", "-z",
                       "18446744073709551615", "-V", validity, folder / "key.pub"});
    return read_text(folder / "key-cert.pub");
  }
};

TEST_F(Certificates, AreParsedAndValidated) {
  auto described = call("ssh_parse_certificate", {{"certificate", sign("always:forever")}});
  EXPECT_EQ(described.at("certType"), "user");
  EXPECT_EQ(described.at("serial"), "18446744073709551615");
  EXPECT_EQ(json::serialize(described.at("principals")), R"(["alice","bob"])");
  EXPECT_EQ(error_of("ssh_parse_certificate", {{"certificate", "x"}}),
            "Invalid certificate: Failed to parse OpenSSH certificate");

  struct Case {
    const char *validity, *key;
    std::string valid, matches, expired, early;
  };
  // A certificate is valid if it matches the key and the present time is within its interval. The
  // second row matches but has expired; the third fails on both counts.
  for (auto& [validity, key, valid, matches, expired, early] : std::initializer_list<Case>{
           {"always:forever", "key", "true", "true", "false", "false"},
           {"20200101:20200102", "key", "false", "true", "true", "false"},
           {"+1h:+2h", "other", "false", "false", "false", "true"},
       }) {
    auto checked = json::serialize(call(
        "ssh_validate_certificate",
        {{"certificate", sign(validity)}, {"publicKey", read_text(folder / (std::string(key) + ".pub"))}}));
    EXPECT_THAT(checked, testing::StartsWith(R"({"valid":)" + valid + R"(,"matchesKey":)" + matches + ","));
    EXPECT_THAT(checked,
                testing::EndsWith(R"(,"isExpired":)" + expired + R"(,"isNotYetValid":)" + early + "}"));
  }
}

TEST_F(Certificates, AreFoundBesideTheirKeyFiles) {
  std::string command = "ssh_check_companion_certificate";
  auto beside = [&](const char* key) { return json::object{{"keyFilePath", (folder / key).string()}}; };
  // This has to come before the first signing, while no certificate exists. A path that leads
  // through a regular file is likewise answered with null, not an error.
  EXPECT_EQ(call(command, beside("key")), nullptr);
  EXPECT_EQ(call(command, beside("key/in a file")), nullptr);
  auto text = sign("always:forever");
  EXPECT_EQ(call(command, beside("key")).at("content"), json::value(text));
  // A companion that exists but can't be parsed is an error, unlike one that is absent.
  must(write_file(folder / "other-cert.pub", as_bytes("x")));
  EXPECT_EQ(error_of(command, beside("other")),
            "Failed to parse companion certificate: Failed to parse OpenSSH certificate");
}

}  // namespace
}  // namespace vostel::vault
