// Tests against ssh-keygen: each side reads the keys and checks the signatures that the other one made.
#include <openssl/sha.h>

#include "base/encoding.h"
#include "key_tools.h"
#include "wire/keys/blob.h"
#include "wire/keys/key_file.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::wire {
namespace {

struct KeyType {
  std::vector<std::string> arguments;
  std::string_view algorithm;
  unsigned bits;
};
const KeyType kinds[] = {
    {{"-t", "ed25519"}, "ssh-ed25519", 256},
    {{"-t", "rsa", "-b", "2048"}, "ssh-rsa", 2048},
    {{"-t", "ecdsa", "-b", "256"}, "ecdsa-sha2-nistp256", 256},
    {{"-t", "ecdsa", "-b", "384"}, "ecdsa-sha2-nistp384", 384},
    {{"-t", "ecdsa", "-b", "521"}, "ecdsa-sha2-nistp521", 521},
};

std::string keygen(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), {"ssh-keygen", "-q"});
  return run_program(arguments);
}

/// Generates a key pair with additional options.
std::string make_key(const TempFolder& folder, const KeyType& kind, std::string passphrase,
                     std::vector<std::string> more = {}) {
  std::string path = folder / "key";
  fs::remove(path);
  std::vector<std::string> arguments{"-C", "a comment", "-N", passphrase, "-f", path};
  arguments.insert(arguments.end(), kind.arguments.begin(), kind.arguments.end());
  arguments.insert(arguments.end(), more.begin(), more.end());
  keygen(arguments);
  return path;
}

/// What a signature by `ssh-keygen -Y sign` covers, and the blob around the signature.
Bytes signed_file_data(std::string_view message) {
  Bytes digest(SHA512_DIGEST_LENGTH), data = to_bytes("SSHSIG");
  SHA512(as_bytes(message).data(), message.size(), digest.data());
  BlobWriter(data).string("test").string("").string("sha512").string(digest);
  return data;
}

/// Whether ssh-keygen accepts a signature over "hello".
void expect_accepted(const TempFolder& folder, const PublicKey& key, ByteView signature) {
  Bytes blob = to_bytes("SSHSIG");
  BlobWriter(blob).u32(1).string(key.blob()).string("test").string("").string("sha512").string(signature);
  std::string path = save(folder / "signature", "-----BEGIN SSH SIGNATURE-----\n" + to_base64(blob) +
                                                    "\n-----END SSH SIGNATURE-----\n");
  std::string message = save(folder / "message", "hello");
  EXPECT_NO_THROW(run_program(
      {"sh", "-c", "ssh-keygen -Y check-novalidate -n test -s \"$0\" <\"$1\" 2>&1", path, message}))
      << key.algorithm();
}

TEST(OpenSshKeys, AreReadWithEveryTypeAndPassphrase) {
  TempFolder folder;
  for (const KeyType& kind : kinds)
    for (std::string passphrase : {"", "grüße"}) {
      std::string path = make_key(folder, kind, passphrase);
      PrivateKey key = must(parse_private_key(load(path), passphrase));
      EXPECT_EQ(key.public_key().line(), without_line_end(load(path + ".pub")));
      EXPECT_EQ(key.public_key().algorithm(), kind.algorithm);
      EXPECT_EQ(key.public_key().bits(), kind.bits);
      EXPECT_NE(keygen({"-l", "-f", path + ".pub"}).find(key.public_key().fingerprint() + " "),
                std::string::npos);

      DetectedKey detected = must(detect_format(load(path)));
      EXPECT_EQ(detected.format, KeyFormat::open_ssh);
      EXPECT_EQ(detected.encrypted, !passphrase.empty());
      EXPECT_EQ(detected.algorithm, kind.algorithm);
      EXPECT_EQ(must(public_key_of_openssh(load(path))), key.public_key());
      EXPECT_EQ(key_kdf_cost(load(path), true), passphrase.empty() ? 0 : 16);
    }
}

TEST(OpenSshKeys, AreReadWithEveryCipher) {
  TempFolder folder;
  for (std::string cipher : {"aes128-cbc", "aes192-ctr", "aes256-cbc", "3des-cbc", "aes128-gcm@openssh.com",
                             "aes256-gcm@openssh.com"}) {
    std::string path = make_key(folder, kinds[0], "secret", {"-Z", cipher, "-a", "3"});
    auto key = parse_private_key(load(path), "secret");
    EXPECT_TRUE(key && key->public_key().line() + "\n" == load(path + ".pub")) << cipher;
    auto wrong = parse_private_key(load(path), "Secret");
    EXPECT_TRUE(!wrong && wrong.error().kind == KeyError::Kind::wrong_passphrase) << cipher;
  }
}

TEST(OpenSshKeys, WritesKeysThatOpenSshReads) {
  TempFolder folder;
  for (const KeyType& kind : kinds) {
    PrivateKey key = must(parse_private_key(load(make_key(folder, kind, ""))));
    for (std::string passphrase : {"", "grüße"}) {
      std::string path = save(folder / "written", key.to_openssh(passphrase).view());
      EXPECT_EQ(keygen({"-y", "-P", passphrase, "-f", path}), key.public_key().line() + "\n");
      EXPECT_EQ(must(detect_format(load(path))).encrypted, !passphrase.empty());
    }
  }
}

TEST(PemKeys, AreReadWithEveryTypeAndPassphrase) {
  TempFolder folder;
  for (const KeyType& kind : std::span(kinds).subspan(1))
    for (std::string passphrase : {"", "secret"}) {
      std::string path = make_key(folder, kind, passphrase, {"-m", "PEM"});
      PublicKey stated = must(PublicKey::from_line(load(path + ".pub")));
      EXPECT_EQ(must(parse_private_key(load(path), passphrase)).public_key(), stated);

      DetectedKey detected = must(detect_format(load(path)));
      bool rsa = kind.algorithm == "ssh-rsa";
      EXPECT_EQ(detected.format, rsa ? KeyFormat::pem_rsa : KeyFormat::pem_ec);
      EXPECT_EQ(detected.encrypted, !passphrase.empty());
      if (rsa || passphrase.empty())
        EXPECT_EQ(detected.algorithm, kind.algorithm);
      else
        EXPECT_EQ(detected.algorithm, std::nullopt);
      if (!passphrase.empty())
        EXPECT_EQ(parse_private_key(load(path), "wrong").error().kind, KeyError::Kind::wrong_passphrase);
    }
}

TEST(PemKeys, AreReadWithOtherCiphersAndParameters) {
  TempFolder folder;
  std::string plain = folder / "plain", path = folder / "key";
  run_program(
      {"openssl", "ecparam", "-name", "prime256v1", "-genkey", "-out", plain});  // two blocks in one file
  PublicKey key = must(parse_private_key(load(plain))).public_key();
  for (std::string cipher : {"-aes256", "-des3"}) {
    run_program({"openssl", "ec", "-in", plain, cipher, "-passout", "pass:secret", "-out", path});
    EXPECT_EQ(must(parse_private_key(load(path), "secret")).public_key(), key) << cipher;
  }
  run_program({"openssl", "ecparam", "-name", "secp256k1", "-genkey", "-out", plain});
  EXPECT_EQ(parse_private_key(load(plain)).error().kind, KeyError::Kind::unsupported);
}

TEST(Signatures, MakesSignaturesThatOpenSshAccepts) {
  TempFolder folder;
  for (const KeyType& kind : kinds) {
    PrivateKey key = must(parse_private_key(load(make_key(folder, kind, ""))));
    for (auto algorithm : key.public_key().signature_algorithms()) {
      Bytes data = signed_file_data("hello"), signature = must(key.sign(algorithm, data));
      EXPECT_TRUE(key.public_key().verify(algorithm, data, signature));
      if (algorithm != "ssh-rsa") expect_accepted(folder, key.public_key(), signature);

      data.back() ^= 1;
      EXPECT_FALSE(key.public_key().verify(algorithm, data, signature));
      data.back() ^= 1;
      signature.back() ^= 1;
      EXPECT_FALSE(key.public_key().verify(algorithm, data, signature));
    }
    EXPECT_EQ(key.sign("ssh-dss", {}).error().kind, KeyError::Kind::unsupported);
  }
}

TEST(Signatures, AcceptsSignaturesByOpenSsh) {
  TempFolder folder;
  for (const KeyType& kind : kinds) {
    std::string path = make_key(folder, kind, "");
    fs::remove(folder / "message.sig");
    keygen({"-Y", "sign", "-n", "test", "-f", path, save(folder / "message", "hello")});
    std::string text = load(folder / "message.sig");
    std::erase(text, '\n');
    text.erase(0, text.find("SIGNATURE-----") + 14).erase(text.find("-----END"));
    Bytes blob = *from_base64(text);
    BlobReader reader(blob);
    reader.bytes(6 + 4);
    PublicKey key = must(PublicKey::from_blob(reader.string()));
    reader.string(), reader.string(), reader.string();
    ByteView signature = reader.string();
    std::string algorithm(BlobReader(signature).text());
    EXPECT_TRUE(key.verify(algorithm, signed_file_data("hello"), signature)) << algorithm;
    if (algorithm == "rsa-sha2-512")
      EXPECT_FALSE(key.verify("rsa-sha2-256", signed_file_data("hello"), signature));
  }
}

// Uses a security key in software. OpenSSH checks its signatures, so it signs like a real one.
TEST(SecurityKeys, AreWrittenReadAndVerified) {
  TempFolder folder;
  std::string application = "ssh:test";
  for (auto [inner_kind, algorithm] : {std::pair{&kinds[0], "sk-ssh-ed25519@openssh.com"},
                                       std::pair{&kinds[2], "sk-ecdsa-sha2-nistp256@openssh.com"}}) {
    PrivateKey inner = must(parse_private_key(load(make_key(folder, *inner_kind, ""))));
    BlobReader numbers(inner.public_key().blob());
    numbers.string();
    Bytes blob;
    BlobWriter(blob).string(algorithm).bytes(numbers.rest()).string(application);
    PublicKey key = must(PublicKey::from_blob(blob, "device"));
    EXPECT_EQ(key.application(), application);

    PrivateKey stub = PrivateKeyParts::join(key, SecurityKeyHandle{{1, 2, 3}, application, 0x05});
    std::string path = save(folder / "stub", stub.to_openssh("").view());
    EXPECT_EQ(keygen({"-y", "-f", path}), key.line() + "\n");
    keygen({"-p", "-P", "", "-N", "secret", "-f", path});
    PrivateKey read = must(parse_private_key(load(path), "secret"));
    EXPECT_EQ(read.public_key(), key);
    EXPECT_EQ(read.security_key()->key_handle, (Bytes{1, 2, 3}));
    EXPECT_EQ(read.security_key()->flags, 0x05);
    EXPECT_EQ(read.sign(algorithm, {}).error().kind, KeyError::Kind::unsupported);

    Bytes data = signed_file_data("hello"), said(32), flags_and_counter{0x01, 0, 0, 0, 9};
    SHA256(as_bytes(application).data(), application.size(), said.data());
    append(said, flags_and_counter);
    said.resize(said.size() + 32);
    SHA256(data.data(), data.size(), &said[said.size() - 32]);
    Bytes inner_signature = must(inner.sign(inner.public_key().algorithm(), said)), signature;
    BlobReader parts(inner_signature);
    parts.string();
    BlobWriter(signature).string(algorithm).string(parts.string()).bytes(flags_and_counter);

    expect_accepted(folder, key, signature);
    EXPECT_TRUE(key.verify(algorithm, data, signature));
    signature.back() ^= 1;  // the counter
    EXPECT_FALSE(key.verify(algorithm, data, signature));
  }
}

TEST(GeneratedKeys, CanBeReadByOpenSsh) {
  TempFolder folder;
  for (auto [type, algorithm] : {std::pair{"Ed25519", "ssh-ed25519"}, std::pair{"RSA", "ssh-rsa"}}) {
    KeyPair pair = must(generate_keypair(type, "me@home", "secret"));
    std::string path = save(folder / "key", pair.private_key.view());
    EXPECT_EQ(keygen({"-y", "-P", "secret", "-f", path}), pair.public_key.line() + "\n");
    EXPECT_EQ(pair.public_key.algorithm(), algorithm);
    EXPECT_EQ(pair.public_key.comment(), "me@home");
  }
  EXPECT_EQ(generate_keypair("Dsa", "", "").error().text, "Key type 'Dsa' is not supported.");
}

}  // namespace
}  // namespace vostel::wire
