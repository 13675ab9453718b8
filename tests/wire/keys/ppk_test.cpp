// Tests against PuTTY's puttygen.
#include "key_tools.h"
#include "wire/keys/blob.h"
#include "wire/keys/key_file.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::wire {
namespace {

// Each test gets a `TempFolder` of its own, but within a test `make` writes to the same `key.ppk`
// again. A second call replaces the first key, so tests that loop load the text and compare it
// before they make the next one.
class Ppk : public testing::Test {
 protected:
  /// Creates a PuTTY key file, unencrypted if the passphrase is empty.
  std::string make(std::vector<std::string> type, std::string passphrase, std::string parameters) {
    std::string path = folder_ / "key.ppk";
    // `--new-passphrase` takes the name of a file, not the passphrase itself, so the passphrase is
    // saved first and nothing is asked on a terminal.
    std::vector<std::string> command{"puttygen",
                                     "-q",
                                     "-C",
                                     "a comment: with  blanks ",
                                     "-o",
                                     path,
                                     "--new-passphrase",
                                     save(folder_ / "passphrase", passphrase),
                                     "--ppk-param",
                                     parameters,
                                     "-t"};
    // The list above ends in `-t`, so the type has to follow directly: `{"rsa", "-b", "2048"}`
    // gives `-t rsa -b 2048`.
    command.insert(command.end(), type.begin(), type.end());
    run_program(command);
    return path;
  }
  std::string public_line(const std::string& path, std::string passphrase) {
    // PuTTY's own view of the public key, against which the tests compare what they parsed. The
    // passphrase file is the one that `make` uses, and is overwritten here.
    return without_line_end(run_program({"puttygen", path, "-O", "public-openssh", "--old-passphrase",
                                         save(folder_ / "passphrase", passphrase)}));
  }
  TempFolder folder_;
};

TEST_F(Ppk, IsReadWithEveryTypeVersionAndPassphrase) {
  for (std::vector<std::string> type :
       std::initializer_list<std::vector<std::string>>{{"ed25519"},
                                                       {"rsa", "-b", "2048"},
                                                       {"ecdsa", "-b", "256"},
                                                       {"ecdsa", "-b", "384"},
                                                       {"ecdsa", "-b", "521"}})
    for (std::string version : {"2", "3"})
      for (std::string passphrase : {"", "grüße"}) {
        // `text` is initialized after `path`, so the file exists when it's loaded. Little memory
        // and two passes keep the key derivation of version 3 fast for all the combinations.
        std::string path = make(type, passphrase, "memory=64,passes=2,version=" + version), text = load(path);
        PrivateKey key = must(parse_private_key(text, passphrase));
        EXPECT_EQ(key.public_key().line(), public_line(path, passphrase));
        // The comment has a colon, two blanks in a row and one at its end, so a parser that
        // splits, collapses or trims too eagerly fails here.
        EXPECT_EQ(key.public_key().comment(), "a comment: with  blanks ");

        DetectedKey detected = must(detect_format(text));
        EXPECT_EQ(detected.format, version == "2" ? KeyFormat::ppk_v2 : KeyFormat::ppk_v3);
        EXPECT_EQ(detected.encrypted, !passphrase.empty());
        EXPECT_EQ(detected.algorithm, key.public_key().algorithm());

        // An empty passphrase counts as a wrong one, while a call without a passphrase reports
        // that one is needed. Callers can tell by this whether to ask for the first time or again.
        if (!passphrase.empty()) {
          EXPECT_EQ(parse_private_key(text, "").error().kind, KeyError::Kind::wrong_passphrase);
          auto refused = parse_private_key(text).error();
          EXPECT_EQ(refused.kind, KeyError::Kind::passphrase_needed);
          EXPECT_TRUE(refused.text.starts_with("Failed to parse PPK private key: "));
        }
      }
}

// PuTTY writes an Ed25519 secret without the zeros at its end.
TEST_F(Ppk, ReadsAnEd25519SecretWithoutItsTrailingZeros) {
  Bytes seed(32, 7), point(32), blob;
  seed[30] = seed[31] = 0;
  size_t size = point.size();
  // OpenSSL takes the size of the buffer in `size` and writes back the length of the key, so it
  // must be set to 32 before the call.
  EVP_PKEY_get_raw_public_key(ed25519_private_key(seed).get(), point.data(), &size);
  BlobWriter(blob).string("ssh-ed25519").string(point);
  PrivateKey key =
      must(PrivateKeyParts::join(must(PublicKey::from_blob(blob)), PrivateKeyParts::Secret{seed}));

  // The key goes to puttygen in OpenSSH's format, and `-O private` writes it back in PuTTY's. The
  // seed has 30 bytes of 7 and then two zeros, which is the ending that the reader has to restore.
  std::string path = folder_ / "key.ppk";
  run_program({"puttygen", save(folder_ / "key", key.to_openssh().view()), "-O", "private", "-o", path});
  EXPECT_EQ(must(parse_private_key(load(path))).public_key(), key.public_key());
}

TEST_F(Ppk, IsReadWithEveryVariantOfArgon2) {
  for (std::string kdf : {"argon2id", "argon2i", "argon2d"}) {
    std::string text = load(make({"ed25519"}, "secret", "parallelism=3,passes=2,memory=8192,kdf=" + kdf));
    EXPECT_TRUE(parse_private_key(text, "secret")) << kdf;
    // 8192 KiB are 8 MiB, and two passes over them give 16. The three lanes don't change the
    // number.
    EXPECT_EQ(key_kdf_cost(text, true), 16);
  }
}

TEST_F(Ppk, IsReadWithBlanksAtItsLineEnds) {
  std::string text = load(make({"ed25519"}, "", "version=3")), blanks;
  // Puts a blank and a tab before each line feed and copies all other characters as they are.
  for (char c : text) blanks += c == '\n' ? std::string(" \t\n") : std::string(1, c);
  EXPECT_TRUE(parse_private_key(blanks));
}

TEST_F(Ppk, IsRejectedWhenItsCommentWasChanged) {
  std::string text = load(make({"ed25519"}, "", "version=3"));
  std::string changed = text;
  // Changing the case of one letter leaves the layout and all lengths valid, so the key can be
  // rejected only by its MAC, which covers the comment even without encryption.
  changed[changed.find("a comment")] = 'A';
  EXPECT_EQ(parse_private_key(changed).error().kind, KeyError::Kind::malformed);
}

TEST_F(Ppk, BecomesAnOpenSshKeyOnImport) {
  for (std::string passphrase : {"", "secret"}) {
    // No version is given here, so puttygen chooses its default, which the check below expects to
    // be version 3.
    std::string path = make({"ecdsa", "-b", "256"}, passphrase, "memory=64,passes=2"), text = load(path);
    ImportedKey imported = must(import_key(text, passphrase));
    std::string written = save(folder_ / "imported", imported.private_key.view());
    // puttygen opens the imported key with the same passphrase, which shows that another program
    // can read the result.
    EXPECT_EQ(public_line(written, passphrase), public_line(path, passphrase));
    EXPECT_EQ(imported.original->text.view(), text);
    EXPECT_EQ(imported.original->format, KeyFormat::ppk_v3);
    EXPECT_EQ(must(detect_format(imported.private_key)).encrypted, !passphrase.empty());
  }
}

}  // namespace
}  // namespace vostel::wire
