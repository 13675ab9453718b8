#include <gmock/gmock.h>

#include <fstream>

#include "support/backend.h"
#include "support/sshd.h"

/// What a page learns about a key before it is stored in the vault.
namespace vostel {
namespace {

struct KeyCommands : testing::Test {
  test::Backend backend;
  json::object generate(json::object more) {
    more["keyType"] = "ed25519";
    return backend.call("ssh_generate_keypair", std::move(more)).as_object();
  }
};

TEST_F(KeyCommands, ImportAndValidateGeneratedKeys) {
  auto pair = generate({{"comment", "me@home"}, {"passphrase", "correct horse"}});
  EXPECT_EQ(pair.at("comment"), "me@home");
  EXPECT_EQ(pair.at("keyType"), "ed25519");
  json::value found{
      {"format", "open_ssh"}, {"encrypted", true}, {"algorithm", "ssh-ed25519"}, {"needsPassphrase", true}};
  EXPECT_EQ(backend.call("ssh_detect_key_format", {{"content", pair.at("privateKey")}}), found);

  EXPECT_EQ(backend.error_of("ssh_import_key", {{"content", pair.at("privateKey")}}),
            "This key is encrypted. Please provide the passphrase.");
  auto imported =
      backend.call("ssh_import_key", {{"content", pair.at("privateKey")}, {"passphrase", "correct horse"}});
  json::value expected{{"private_key", imported.at("private_key")},
                       {"original_private_key", nullptr},
                       {"original_format", nullptr},
                       {"public_key", pair.at("publicKey")},
                       {"fingerprint", pair.at("fingerprint")},
                       {"key_type", "ed25519"},
                       {"comment", "me@home"}};
  EXPECT_EQ(imported, expected);

  json::object checked{{"valid", true},
                       {"keyType", "ed25519"},
                       {"fingerprint", pair.at("fingerprint")},
                       {"comment", "me@home"},
                       {"publicKey", pair.at("publicKey")},
                       {"keySize", nullptr}};
  EXPECT_EQ(backend.call("ssh_validate_public_key", {{"publicKey", pair.at("publicKey")}}), checked);
  auto half = backend.call("ssh_validate_private_key",
                           {{"privateKey", pair.at("privateKey")}, {"passphrase", "wrong"}});
  EXPECT_EQ(half.at("fingerprint"), pair.at("fingerprint"));
  EXPECT_EQ(half.at("keySize"), nullptr);
}

TEST_F(KeyCommands, KeepTheOriginalTextOfConvertedKeys) {
  test::TempFolder folder;
  test::run_program(
      {"ssh-keygen", "-q", "-t", "rsa", "-b", "2048", "-m", "PEM", "-N", "", "-f", folder / "key"});
  std::ifstream file(folder / "key");
  std::string text(std::istreambuf_iterator(file), {});
  auto imported = backend.call("ssh_import_key", {{"content", text}});
  EXPECT_EQ(imported.at("original_private_key"), json::string(text));
  EXPECT_EQ(imported.at("original_format"), "pem_rsa");
  EXPECT_THAT(imported.at("private_key").as_string().c_str(),
              testing::StartsWith("-----BEGIN OPENSSH PRIVATE KEY-----"));
  EXPECT_EQ(backend.error_of("ssh_validate_private_key", {{"privateKey", text}}),
            "SSH key validation failed.");
}

TEST_F(KeyCommands, RejectInvalidKeysWithAReason) {
  struct Case {
    std::string command, argument, error;
  };
  for (auto& [command, argument, error] : std::vector<Case>{
           {"ssh_validate_public_key", "publicKey", "SSH key validation failed."},
           {"ssh_validate_private_key", "privateKey", "SSH key validation failed."},
           {"ssh_generate_keypair", "keyType", "Key type 'no key' is not supported."},
       })
    EXPECT_EQ(backend.error_of(command, {{argument, "no key"}}), error);
  EXPECT_NE(backend.error_of("ssh_detect_key_format", {{"content", "no key"}}), "");
}

}  // namespace
}  // namespace vostel
