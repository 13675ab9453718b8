/*
 * Checks the backup file format from both directions. Two fixed files written by another program
 * have to open, and altered copies of them have to fail with one exact message per kind of fault.
 * Files sealed here must then open again. The helper that opens a file flattens document and error
 * into one string, and the helper that edits a file makes the variants, so a case is just a
 * replacement and the text expected from it. The last test covers the size limit on sealing.
 */
#include "vault/backup/file.h"

#include <gmock/gmock.h>

#include "base/encoding.h"
#include "support/must.h"

namespace vostel::vault::backup {
namespace {

using crypto::Key32;
using test::must;
using testing::StartsWith;

// The same numbers as in the fixed files, so a file sealed with them starts with the same header.
// 8192 KiB is also the least memory accepted: the table below has 8191 refused.
constexpr crypto::Argon2Cost cheap{.memory_kib = 8192, .passes = 1, .lanes = 1};

// Created by an independent program from the format's description. The password is "password", the document
// "{}".
constexpr std::string_view for_a_password = R"({
  "format": "vostel-vault-backup",
  "version": 2,
  "mode": "password",
  "kdf": {
    "name": "argon2id",
    "memoryKiB": 8192,
    "iterations": 1,
    "parallelism": 1,
    "salt": "AAECAwQFBgcICQoLDA0ODw=="
  },
  "cipher": {
    "name": "chacha20-poly1305",
    "nonce": "BwcHBwcHBwcHBwcH"
  },
  "data": "rFTJKSPdvimxwu3IaQ/2JwRp"
})";
constexpr std::string_view for_a_recipient = R"({
  "format": "vostel-vault-backup",
  "version": 2,
  "mode": "recipient",
  "kdf": {
    "name": "argon2id",
    "memoryKiB": 8192,
    "iterations": 1,
    "parallelism": 1,
    "salt": "AAECAwQFBgcICQoLDA0ODw=="
  },
  "recipient": {
    "publicKey": "D6poTtKIZ7l/Smot7l34zpdOdrcBjj8iocTPJnhXDyA=",
    "ephemeralPublicKey": "IZ5NgA2paNKl/LAJx4T0dGxxOO257khEtznoMLBc9CQ=",
    "sealedKey": {
      "nonce": "BwcHBwcHBwcHBwcH",
      "data": "9QupCu+begphiDzE20gbWgu8rBV2JBxHRiTXA9Shp10smKXocVXbSynuQIsYYRzLzRirdAs3m8mx1bpuI6c+cgTEVEjrPVNLRReiGbJ8diM="
    }
  },
  "cipher": {
    "name": "chacha20-poly1305",
    "nonce": "BwcHBwcHBwcHBwcH"
  },
  "data": "fl2bAMOjk7hePh99sKyVdikL"
})";

std::string open(std::string_view file, std::string_view password = "password") {
  auto document = open_backup_file(as_bytes(file), password);
  return document ? std::string(as_text(*document)) : document.error().text;
}

// Replaces the first occurrence alone, and throws if there is none. Otherwise a case with a
// misspelt pattern would test the unchanged file.
std::string with(std::string_view file, std::string_view from, std::string_view to) {
  std::string text(file);
  size_t at = text.find(from);
  if (at == text.npos) throw std::logic_error("nothing to replace: " + std::string(from));
  return text.replace(at, from.size(), to);
}

TEST(BackupFiles, OpenWhenAnotherProgramWroteThem) {
  EXPECT_EQ(open(for_a_password), "{}");
  EXPECT_EQ(open(for_a_recipient), "{}");
  // Version 1 has no mode member, so the line is taken out together with the version number. The
  // data has to be exchanged as well, as the two versions don't share a ciphertext for the same
  // document.
  auto first_version =
      with(with(for_a_password, "\"version\": 2,\n  \"mode\": \"password\"", "\"version\": 1"),
           "rFTJKSPdvimxwu3IaQ/2JwRp", "rFRt36PEz2hSAXZgH9ojUuq9");
  EXPECT_EQ(open(first_version), "{}");
  // Unknown members, a recipient that is null in password mode and a line break after the closing
  // brace must not stop a file from opening.
  EXPECT_EQ(
      open(with(for_a_password, "\"cipher\"", "\"new\": [1], \"recipient\": null, \"cipher\"") + "\r\n"),
      "{}");
}

TEST(BackupFiles, AreRejectedWithAReasonWhenInvalid) {
  constexpr auto no_backup = "This is not an vostel backup",
                 unknown = "This backup uses an unknown encryption", damaged = "This backup is damaged",
                 parameters = "This backup has unsupported encryption parameters",
                 wrong = "Wrong password, or the backup was changed";
  struct Case {
    std::string_view file, from, to, expected;
  };
  // Where the mode and the presence of a recipient disagree, the file counts as damaged. Cost
  // limits are tried just outside the range: 8191 and 1048577 KiB. 8200 KiB is within it but
  // derives another key, so it can't be told from a wrong password. The longer nonce has one more
  // Base64 group, making 13 bytes instead of 12, and is refused for its length before any
  // decryption could fail.
  for (auto& [file, from, to, expected] : {
           Case{for_a_password, "vostel-vault", "Vostel-vault", no_backup},
           {for_a_password, "\"version\": 2", "\"version\": 2.0", no_backup},
           {for_a_password, "\"version\": 2", "\"version\": 2, \"version\": 2", no_backup},
           {for_a_password, "\"data\"", "\"date\"", no_backup},
           {for_a_password, "\"version\": 2", "\"version\": 3",
            "This backup was made by a newer version of vostel (format 3)"},
           {for_a_password, "\"version\": 2", "\"version\": 1", unknown},
           {for_a_password, "\"mode\": \"password\",", "", unknown},
           {for_a_password, "argon2id", "Argon2id", unknown},
           {for_a_password, "chacha20", "aes", unknown},
           {for_a_password, "\"mode\": \"password\"", "\"mode\": \"recipient\"", damaged},
           {for_a_recipient, "\"mode\": \"recipient\"", "\"mode\": \"password\"", damaged},
           {for_a_password, "8192", "8191", parameters},
           {for_a_password, "8192", "1048577", parameters},
           {for_a_password, "\"iterations\": 1", "\"iterations\": 11", parameters},
           {for_a_password, "\"parallelism\": 1", "\"parallelism\": 0", parameters},
           {for_a_password, "ODw==", "OD", damaged},
           {for_a_password, "BwcHBwcHBwcHBwcH", "BwcHBwcHBwcHBwcHBw==", damaged},
           {for_a_password, "8192", "8200", wrong},
           {for_a_password, "BwcHBwcHBwcHBwcH", "BwcHBwcHBwcHBwcI", wrong},
           {for_a_password, "rFTJ", "rFTK", wrong},
           {for_a_recipient, "D6poTtKI", "D6poTtKJ", wrong},
           {for_a_recipient, "9QupCu", "9QupCv", wrong},
           {for_a_recipient, "IZ5NgA2p", "IZ5NgA2q", wrong},
           {for_a_recipient, "IZ5NgA2paNKl/LAJx4T0dGxxOO257khEtznoMLBc9CQ=",
            "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=", damaged},
       })
    EXPECT_EQ(open(with(file, from, to)), expected) << from << " -> " << to;
  // Half a file is no longer valid JSON, which is reported as damage, while valid JSON with the
  // wrong format name isn't taken for a backup at all.
  EXPECT_EQ(open(for_a_password.substr(0, for_a_password.size() / 2)), damaged);
  EXPECT_EQ(open(for_a_password, "Password"), wrong);
  EXPECT_EQ(open(for_a_recipient, "Password"), wrong);
}

TEST(BackupFiles, OpenAfterTheyWereSealed) {
  auto text = must(seal_backup_file(as_bytes("ä"), "ääääääää", cheap));
  // The text is compared up to where the salt begins, so member order, indentation and cost must
  // match the other program's output exactly.
  EXPECT_THAT(text, StartsWith(std::string(for_a_password.substr(0, for_a_password.find("AAEC")))));
  EXPECT_EQ(open(text, "ääääääää"), "ä");
  // Length is counted in characters, not bytes: these seven letters take 14 bytes in UTF-8 and are
  // still too short.
  EXPECT_EQ(seal_backup_file({}, "äääääää", cheap).error().text,
            "The backup password needs at least 8 characters");

  auto key = Key32::random();
  auto recipient = must(create_backup_recipient("password", key, cheap));
  EXPECT_EQ(open(must(seal_backup_for_recipient(as_bytes("x"), recipient, key))), "x");
  // Sealing with a key other than the one the recipient was created with succeeds. The mismatch
  // shows when the file is opened, with the same message as a wrong password.
  EXPECT_EQ(open(must(seal_backup_for_recipient(as_bytes("x"), recipient, Key32::random()))),
            "Wrong password, or the backup was changed");
  EXPECT_EQ(create_backup_recipient("short", key, cheap).error().text,
            "The backup password needs at least 8 characters");
}

// A backup that would be too large to import must fail on export, while the vault still exists.
TEST(BackupFiles, AreNotWrittenWhenTooLargeToImport) {
  auto key = Key32::random();
  auto recipient = must(create_backup_recipient("password", key, cheap));
  // Base64 turns 3 bytes into 4 characters. With a limit of 67,108,864 bytes, 50,331,648 bytes of
  // document fill it completely, and the JSON around them no longer fits.
  EXPECT_EQ(seal_backup_for_recipient(Bytes(max_file_size / 4 * 3), recipient, key).error().text,
            "This vault is too large to back up. The limit is 64 MiB");
}

}  // namespace
}  // namespace vostel::vault::backup
