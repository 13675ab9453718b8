#include "wire/keys/key_file.h"

#include "base/encoding.h"
#include "key_tools.h"
#include "wire/keys/armor.h"
#include "wire/keys/blob.h"
#include "wire/keys/openssh_format.h"

namespace vostel::wire {
namespace {

using Kind = KeyError::Kind;

TEST(KeyKdfCost, EstimatesTheCostInRoundsOfBcrypt) {
  std::string ppk =
      "PuTTY-User-Key-File-3: ssh-ed25519\r\nEncryption: aes256-cbc\r\nComment: Argon2-Memory: 1\r\n";
  struct Case {
    std::string text;
    uint64_t cost;
  };
  for (auto& [text, cost] : {
           Case{ppk + "Argon2-Memory: 8192\r\nArgon2-Passes: 13\r\n", 16},
           Case{ppk + "Argon2-Memory: 65536\nArgon2-Passes: 21\n", 168},
           Case{ppk + "Argon2-Memory: 65536\nArgon2-Passes: 64\n", 512},
           Case{ppk + "Argon2-Memory: 18446744073709551615\nArgon2-Passes: 18446744073709551615\n", 512},
           Case{ppk + "Argon2-Memory: 8192\n", 512},
           Case{ppk + "Argon2-Memory: 8192\nArgon2-Passes: many\n", 512},
           Case{"\n  " + ppk, 1},
           Case{"PuTTY-User-Key-File-2: ssh-rsa\nEncryption: none\n", 0},
           Case{"-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\n", 0},
           Case{"", 0},
       }) {
    EXPECT_EQ(key_kdf_cost(text, true), cost) << text;
    EXPECT_EQ(key_kdf_cost(text, false), 0);
  }
}

// The limits are checked before the derivation starts; otherwise this test would run for minutes.
TEST(KeyFiles, RejectsKeysThatCostTooMuchToDerive) {
  auto ppk = [](std::string memory, std::string passes) {
    return "PuTTY-User-Key-File-3: ssh-ed25519\nEncryption: aes256-cbc\nComment: c\nPublic-Lines: 2\n"
           "AAAAC3NzaC1lZDI1NTE5AAAAIAGfAGgGvcmSPhOZvuFQOHrudW0nbLp5PpSvqBCX\nKaqN\nKey-Derivation: "
           "Argon2id\n"
           "Argon2-Memory: " +
           memory + "\nArgon2-Passes: " + passes +
           "\nArgon2-Parallelism: 1\nArgon2-Salt: 00112233445566778899aabbccddeeff\nPrivate-Lines: 1\n"
           "AAAAAAAAAAAAAAAAAAAAAA==\nPrivate-MAC: 00\n";
  };
  EXPECT_EQ(parse_private_key(ppk("64", "1"), "x").error().kind, Kind::wrong_passphrase);
  for (auto& text : {ppk("1048577", "1"), ppk("64", "65"), ppk("4294967360", "1"), ppk("64", "4294967297")})
    EXPECT_EQ(parse_private_key(text, "x").error().kind, Kind::too_costly);

  Bytes options, file = to_bytes(std::string_view("openssh-key-v1\0", 15));
  BlobWriter(options).string("0123456789abcdef").u32(0xffffffff);
  PublicKey key = PrivateKey::generate_ed25519().public_key();
  BlobWriter(file)
      .string("aes256-ctr")
      .string("bcrypt")
      .string(options)
      .u32(1)
      .string(key.blob())
      .string(Bytes(64));
  SecureString text = write_armor(OpenSshContainer::label, file);
  EXPECT_EQ(parse_private_key(text, "x").error().kind, Kind::too_costly);
  EXPECT_EQ(key_kdf_cost(text, true), 0xffffffff);
}

TEST(KeyFiles, AcceptsTextsWithChangedLineEndsAndBlanks) {
  KeyPair pair = must(generate_keypair("ed25519", "c", ""));
  std::string text(pair.private_key.view()), one_line = text, windows;
  std::ranges::replace(one_line, '\n', ' ');
  for (char c : text) windows += c == '\n' ? "\r\n" : std::string(1, c);
  for (auto& copied : {one_line, windows, "\n\n  " + text + "  \n\n"}) {
    ImportedKey imported = must(import_key(copied, {}));
    EXPECT_EQ(imported.private_key.view(), text);
    EXPECT_EQ(imported.public_key, pair.public_key);
    EXPECT_FALSE(imported.original);
  }
}

TEST(KeyFiles, ReportsWhyATextIsRejected) {
  TempFolder folder;
  auto openssl = [&](std::vector<std::string> arguments) {
    std::string path = folder / "key";
    arguments.insert(arguments.begin(), "openssl");
    arguments.insert(arguments.end(), {"-out", path});
    run_program(arguments);
    return load(path);
  };
  std::string pkcs8 = openssl({"genpkey", "-algorithm", "ED25519"});
  EXPECT_EQ(detect_format(pkcs8).error().kind, Kind::unsupported);
  for (auto text : {"", "garbage", "ssh-ed25519 AAAA", "-----BEGIN OPENSSH PRIVATE KEY-----",
                    "-----BEGIN OPENSSH PRIVATE KEY-----\nAAAA\n-----END OPENSSH PRIVATE KEY-----",
                    "PuTTY-User-Key-File-3: ssh-rsa"}) {
    EXPECT_EQ(detect_format(text).error().kind, Kind::malformed) << text;
    EXPECT_EQ(parse_private_key(text, "x").error().kind, Kind::malformed) << text;
  }

  std::string dsa = "-----BEGIN DSA PRIVATE KEY-----\nAAAA\n-----END DSA PRIVATE KEY-----";
  EXPECT_EQ(must(detect_format(dsa)).format, KeyFormat::pem_dsa);
  EXPECT_EQ(parse_private_key(dsa).error().kind, Kind::unsupported);

  KeyPair pair = must(generate_keypair("ed25519", "", "secret"));
  EXPECT_EQ(import_key(pair.private_key, {}).error().text,
            "This key is encrypted. Please provide the passphrase.");
  EXPECT_EQ(parse_private_key(pair.private_key, "").error().kind, Kind::wrong_passphrase);
}

// Signing with an Ed25519 secret and another key's public key would reveal the secret.
TEST(KeyFiles, RejectsASecretThatDoesntMatchThePublicKey) {
  for (auto kind : {"ed25519", "rsa-2048", "ecdsa-256"}) {
    TempFolder folder;
    std::string text;
    Bytes other;
    for (std::string name : {"a", "b"}) {
      test::make_key(folder / name, kind);
      text = load(folder / name);
      if (name == "a") other = must(PublicKey::from_line(load(folder / "a.pub"))).blob();
    }
    SecretBytes file = std::move(read_armor(text)->body);
    Bytes own = must(PublicKey::from_line(load(folder / "b.pub"))).blob(), forged = to_bytes(ByteView(file));
    ASSERT_EQ(own.size(), other.size());
    std::ranges::copy(other, std::ranges::search(forged, own).begin());
    EXPECT_EQ(parse_private_key(write_armor(OpenSshContainer::label, forged)).error().kind, Kind::malformed)
        << kind;
  }
}

TEST(PublicKeys, ReadsOnlyValidPublicKeyLines) {
  PublicKey key = PrivateKey::generate_ed25519("two words").public_key();
  std::string line = key.line(), base64 = to_base64(key.blob());
  EXPECT_EQ(must(PublicKey::from_line("  " + line + "\r\n")).comment(), "two words");
  EXPECT_EQ(must(PublicKey::from_line("ssh-ed25519\t" + base64)), key);
  for (auto& text : {"ssh-rsa " + base64, "ssh-ed25519 " + base64.substr(4), line + "\n" + line, base64,
                     "ssh-ed25519 " + to_base64(Bytes(key.blob().begin(), key.blob().end() - 1))})
    EXPECT_FALSE(PublicKey::from_line(text)) << text;

  // A point that isn't on the curve
  Bytes blob;
  BlobWriter(blob).string("ecdsa-sha2-nistp256").string("nistp256").string([] {
    Bytes p(65, 1);
    p[0] = 4;
    return p;
  }());
  EXPECT_EQ(PublicKey::from_blob(blob).error().kind, Kind::malformed);
}

TEST(PublicKeys, RecognizesDsaKeysButDoesntUseThem) {
  TempFolder folder;
  std::string path = folder / "key";
  run_program({"ssh-keygen", "-q", "-t", "dsa", "-N", "", "-f", path});
  PublicKey key = must(PublicKey::from_line(load(path + ".pub")));
  EXPECT_EQ(key.family(), "unknown");
  EXPECT_EQ(key.bits(), 1024);
  EXPECT_TRUE(key.signature_algorithms().empty());
  EXPECT_EQ(must(detect_format(load(path))).algorithm, "ssh-dss");
  EXPECT_EQ(must(public_key_of_openssh(load(path))).line(), key.line());
  EXPECT_EQ(parse_private_key(load(path)).error().kind, Kind::unsupported);
}

}  // namespace
}  // namespace vostel::wire
