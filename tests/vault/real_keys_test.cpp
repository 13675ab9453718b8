/*
 * Makes key files with ssh-keygen and puttygen, seals them as vault entries and checks that they
 * open, survive a restart of the back end and come out usable again. `keys` and `identities` keep
 * the sealed entries in the test, so the same ciphertexts are loaded before and after the restart.
 * The export names an entry by its id alone, so it follows the second load.
 */
#include <gtest/gtest.h>

#include "base/encoding.h"
#include "base/file.h"
#include "rt/threads.h"
#include "support/backend.h"
#include "support/must.h"
#include "support/sshd.h"
#include "vault/entry.h"
#include "wire/keys/key_file.h"

/// A vault with keys from other programs, as pages use it from one start to the next.
namespace vostel {
namespace {

using test::must;
using test::run_program;

struct RealKeys : testing::Test {
  static constexpr auto passphrase = "correct horse";

  test::Backend backend;
  test::TempFolder folder;
  std::string user_id;
  json::array keys, identities;

  // Creating the vault also signs in, so entries can be sealed at once. The user id is needed
  // again for the unlock after the restart.
  RealKeys() {
    auto vault = backend.call("km_local_vault_create", {{"input", {{"password", passphrase}}}});
    user_id = vault.at("userId").as_string();
  }

  std::string text_of(const fs::path& path) { return std::string(as_text(must(read_file(path)))); }

  // The file name is also the entry id and label, which lets the export loop find the source file
  // again. The passphrase is passed for unprotected files too.
  void add_key(const std::string& id) {
    auto key = must(wire::import_key(text_of(folder / id), passphrase));
    json::object payload{{"type", "ssh-key"},
                         {"label", id},
                         {"keyType", key.public_key.family()},
                         {"publicKey", key.public_key.line()},
                         {"fingerprint", key.public_key.fingerprint()},
                         {"privateKey", key.private_key.view()},
                         {"createdAt", 1}};
    // The ending `protected` also picks the passphrase when the file is made, so entry and file
    // agree.
    if (id.ends_with("protected")) payload["passphrase"] = passphrase;
    if (key.original) {
      payload["originalPrivateKey"] = key.original->text.view();
      payload["originalFormat"] = wire::name_of(key.original->format);
    }
    keys.push_back(backend.seal(user_id, id, payload));
  }

  // The count is compared first, since the loop over the results would pass on an empty answer.
  void expect_all_open() {
    auto loaded = backend.call("vm_load_key_entries", {{"encryptedEntries", keys}});
    EXPECT_EQ(loaded.as_array().size(), keys.size());
    for (auto& result : loaded.as_array()) EXPECT_EQ(result.at("success"), true) << json::serialize(result);
    for (auto& result :
         backend.call("vm_load_identity_entries", {{"encryptedEntries", identities}}).as_array())
      EXPECT_EQ(result.at("metadata").at("username"), "root");
  }
};

TEST_F(RealKeys, OpenAfterARestartAndExportToOtherPrograms) {
  // `-a 1` keeps the key derivation short, and the empty `-C` keeps the user and host name out of
  // the key.
  auto openssh = [&](const std::string& name, std::vector<std::string> options) {
    std::vector<std::string> command{
        "ssh-keygen", "-q", "-a",          "1",  "-C",
        "",           "-f", folder / name, "-N", name.ends_with("protected") ? passphrase : ""};
    command.insert(command.end(), options.begin(), options.end());
    run_program(command);
    add_key(name);
  };
  openssh("ed25519", {"-t", "ed25519"});
  openssh("ed25519-protected", {"-t", "ed25519"});
  openssh("rsa-pem", {"-t", "rsa", "-b", "2048", "-m", "PEM"});
  for (auto bits : {"256", "384", "521"}) openssh("ecdsa-" + std::string(bits), {"-t", "ecdsa", "-b", bits});

  // puttygen reads a new passphrase from a file; the empty file gives a key without one.
  must(write_file(folder / "passphrase", as_bytes(passphrase)));
  must(write_file(folder / "none", {}));
  auto putty = [&](const std::string& name, std::string version) {
    run_program({"puttygen", "-q", "-t", "ed25519", "-C", "", "-O", "private", "-o", folder / name,
                 "--ppk-param", "version=" + version, "--new-passphrase",
                 folder / (name.ends_with("protected") ? "passphrase" : "none")});
    add_key(name);
  };
  putty("putty-2", "2");
  putty("putty-3-protected", "3,memory=64,passes=1");
  identities.push_back(backend.seal(
      user_id, "i", {{"type", "identity"}, {"label", "i"}, {"username", "root"}, {"createdAt", 1}}));

  expect_all_open();
  backend.restart();
  // The restart ended the session. The refusal arrives as the result of this one entry, not as a
  // failed call.
  EXPECT_EQ(backend.call("vm_load_key_entries", {{"encryptedEntries", {keys[0]}}}).at(0).at("error"),
            "Not logged in");
  backend.call("km_local_vault_unlock", {{"input", {{"userId", user_id}, {"password", passphrase}}}});
  expect_all_open();

  for (auto& key : keys) {
    std::string id(key.at("id").as_string());
    auto bundle = backend.call("vm_export_key_bundle", {{"entryId", id}});
    EXPECT_EQ(bundle.at("filename"), json::value(id + ".zip"));
    must(write_file(folder / "bundle.zip", *from_base64(bundle.at("data").as_string())));
    auto files = folder / ("exported-" + id);
    run_program({"/usr/bin/python3", "-m", "zipfile", "-e", folder / "bundle.zip", files});
    // ssh-keygen refuses a private key that other users can read.
    fs::permissions(files / id, fs::perms::owner_read);

    // `-y` works out the public key from the private one, so a match with the .pub file shows that
    // the two exported files belong together.
    auto public_key =
        wire::PublicKey::from_line(run_program({"ssh-keygen", "-y", "-P", passphrase, "-f", files / id}));
    EXPECT_TRUE(must(public_key) == must(wire::PublicKey::from_line(text_of(files / (id + ".pub"))))) << id;
    if (id.starts_with("putty")) EXPECT_EQ(text_of(files / (id + ".ppk")), text_of(folder / id));
  }
}

}  // namespace
}  // namespace vostel
