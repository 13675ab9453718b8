/*
 * Signs in to an Sshd with keys, certificates, passwords, prompts and signatures made elsewhere,
 * and checks both acceptance and the details of a refusal. The helper sign_in uses a new
 * connection per attempt; tests about several steps, or about the connection afterwards, keep one
 * connection themselves. SoftwareSecurityKey builds public keys and signatures in the format of
 * hardware keys, so that a real server can verify them without a device.
 */
#include <openssl/ec.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <fstream>

#include "connecting.h"
#include "rt/threads.h"
#include "wire/keys/blob.h"

namespace vostel::wire::ssh {
namespace {

using test::make_key;
using test::run_program;
using test::TempFolder;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// A file that can't be read ends the test through must instead of giving an empty text.
std::string text_of(const std::filesystem::path& path) { return std::string(as_text(must(read_file(path)))); }

Task<SignInAnswer> sign_in(uint16_t port, auto proof) {
  auto connection = co_await connect(port);
  co_return must(co_await connection->sign_in(Sshd::user, std::move(proof)));
}

// Gives the same answer to each prompt, and no answers to a request without prompts. The callback
// keeps its own copy because it is called after this function has returned.
KeyboardInteractive answering(std::string answer) {
  return {[answer](KeyboardInteractive::Request request) -> Task<Result<std::vector<SecureString>>> {
    std::vector<SecureString> answers;
    for (auto& prompt : request.prompts) {
      // Leaving out the first letter matches both "Password" and "password".
      EXPECT_THAT(prompt.text, HasSubstr("assword"));
      EXPECT_FALSE(prompt.shown);
      answers.push_back(SecureString::copy_of(answer));
    }
    co_return answers;
  }};
}

TEST(SignIn, AcceptsEveryTypeOfKey) {
  TempFolder folder;
  std::vector<std::string> kinds{"ed25519", "rsa-2048", "ecdsa-256", "ecdsa-384", "ecdsa-521"};
  std::string authorized;
  for (auto& kind : kinds) {
    make_key(folder / kind, kind);
    // Each .pub file ends with a line break, so joining them gives one authorized key per line.
    authorized += text_of(folder / (kind + ".pub"));
  }
  make_key(folder / "stranger");
  Sshd server({.authorized_keys = authorized});
  for (auto& kind : kinds)
    EXPECT_TRUE(rt::run(sign_in(server.port(), Key{read_key(folder / kind)})).signed_in) << kind;
  // The stranger's key is valid but not in the list, which separates a refusal from a failure to
  // sign.
  auto refused = rt::run(sign_in(server.port(), Key{read_key(folder / "stranger")}));
  EXPECT_FALSE(refused.signed_in);
  EXPECT_FALSE(refused.partial);
  EXPECT_THAT(refused.remaining, ElementsAre("publickey"));
}

TEST(SignIn, UsesCertificatesOfATrustedAuthority) {
  TempFolder folder;
  make_key(folder / "authority");
  Sshd server({.config = "TrustedUserCAKeys " + (folder / "authority.pub").string()});
  for (std::string kind : {"ed25519", "rsa-2048", "ecdsa-256"}) {
    make_key(folder / kind, kind);
    // Signs the public key with the authority's key for this user name and writes the result next
    // to it as <kind>-cert.pub.
    run_program({"ssh-keygen", "-q", "-s", folder / "authority", "-I", "test", "-n", Sshd::user,
                 folder / (kind + ".pub")});
    auto certificate = must(Certificate::from_line(text_of(folder / (kind + "-cert.pub"))));
    auto key = read_key(folder / kind);
    EXPECT_TRUE(rt::run(sign_in(server.port(), Key{key, certificate})).signed_in) << kind;
    // The same key without its certificate must fail, which shows that the certificate and not the
    // key opened the door.
    EXPECT_FALSE(rt::run(sign_in(server.port(), Key{key})).signed_in) << kind;
  }
}

TEST(SignIn, ChecksPasswordsAndAnswersToPrompts) {
  Sshd server({.password = "open sesame"});
  rt::run([](Sshd& server) -> Task<> {
    auto connection = co_await connect(server.port());
    // Hides the function of the same name, so all attempts in this block share one connection.
    auto sign_in = [&](auto proof) { return connection->sign_in(Sshd::user, std::move(proof)); };

    auto nothing = must(co_await sign_in(NoProof{}));
    EXPECT_FALSE(nothing.signed_in);
    EXPECT_THAT(nothing.remaining, ElementsAre("publickey", "password", "keyboard-interactive"));
    EXPECT_FALSE(must(co_await sign_in(Password{SecureString::copy_of("sesame")})).signed_in);
    EXPECT_FALSE(must(co_await sign_in(answering("sesame"))).signed_in);

    // After a cancelled step, the user can continue with another method.
    auto gave_up = co_await sign_in(KeyboardInteractive{[](auto) -> Task<Result<std::vector<SecureString>>> {
      // This error must come back from sign_in unchanged, and the connection must accept the next
      // attempt.
      co_return fail(Error::Kind::signer, "no answer today");
    }});
    EXPECT_EQ(gave_up.error().text, "no answer today");
    EXPECT_TRUE(must(co_await sign_in(Password{SecureString::copy_of("open sesame")})).signed_in);
  }(server));
  EXPECT_TRUE(rt::run(sign_in(server.port(), answering("open sesame"))).signed_in);
}

TEST(SignIn, RequiresBothFactorsAndPassesOnTheBanner) {
  TempFolder folder;
  std::ofstream(folder / "banner") << "Authorized use only.\n";
  Sshd server({.config = "AuthenticationMethods publickey,keyboard-interactive\nBanner " +
                         (folder / "banner").string(),
               .password = "open sesame"});
  rt::run([](Sshd& server) -> Task<> {
    // Declared before the connection because the callback refers to it for as long as the
    // connection lives.
    std::vector<std::string> banners;
    auto connection = co_await connect(
        server.port(), {.on_banner = [&](std::string text) { banners.push_back(std::move(text)); }});
    auto first = must(co_await connection->sign_in(Sshd::user, Key{read_key(server.key())}));
    EXPECT_FALSE(first.signed_in);
    // Partial means that the key was accepted but isn't enough. Without it, a refused key and a
    // missing second factor would look alike.
    EXPECT_TRUE(first.partial);
    EXPECT_THAT(first.remaining, ElementsAre("keyboard-interactive"));
    EXPECT_THAT(banners, ElementsAre("Authorized use only.\n"));
    auto second = must(co_await connection->sign_in(Sshd::user, answering("open sesame")));
    EXPECT_TRUE(second.signed_in);
    // Running a command proves that the server, too, regards the sign-in as complete.
    EXPECT_EQ((co_await run_command(*connection, "echo in")).output, "in\n");
  }(server));
}

/// A security key in software. A server sees only its signatures, which are like a real one's.
class SoftwareSecurityKey {
 public:
  // The object owns the OpenSSL key and frees it in its destructor, so it must not be copied: both
  // copies would free the same key.
  explicit SoftwareSecurityKey(bool ed25519) : ed25519_(ed25519) {
    key_ = ed25519 ? EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519")
                   : EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256");
  }
  ~SoftwareSecurityKey() { EVP_PKEY_free(key_); }

  std::string algorithm() const {
    return ed25519_ ? "sk-ssh-ed25519@openssh.com" : "sk-ecdsa-sha2-nistp256@openssh.com";
  }

  PublicKey public_key() const {
    // The buffer has room to spare: an Ed25519 key takes 32 bytes and an uncompressed P-256 point
    // 1 + 2 × 32 = 65. OpenSSL reports the size used, to which the buffer is then cut.
    Bytes point(133), blob;
    size_t size = point.size();
    if (ed25519_) {
      EVP_PKEY_get_raw_public_key(key_, point.data(), &size);
    } else {
      EVP_PKEY_get_octet_string_param(key_, "pub", point.data(), point.size(), &size);
    }
    point.resize(size);
    BlobWriter out(blob);
    out.string(algorithm());
    // The ECDSA form names its curve before the point. Both forms end with the application "ssh:",
    // which the signature covers as well.
    if (!ed25519_) out.string("nistp256");
    out.string(point).string("ssh:");
    return must(PublicKey::from_blob(blob));
  }

  // A security key doesn't sign the data itself but the hash of the application, a flag byte, a
  // counter and the hash of the data: 32 + 1 + 4 + 32 = 69 bytes in this order.
  Bytes sign(ByteView data) const {
    constexpr uint8_t touched = 1;
    constexpr uint32_t counter = 7;
    Bytes covered(SHA256_DIGEST_LENGTH), digest(SHA256_DIGEST_LENGTH), signature(128), blob;
    SHA256(as_bytes("ssh:").data(), 4, covered.data());
    BlobWriter(covered).u8(touched).u32(counter);
    SHA256(data.data(), data.size(), digest.data());
    append(covered, digest);

    size_t size = signature.size();
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    // Ed25519 hashes internally and OpenSSL requires that no digest be given, while ECDSA needs
    // one.
    EVP_DigestSignInit(context, nullptr, ed25519_ ? nullptr : EVP_sha256(), nullptr, key_);
    // The size goes in as the buffer's capacity and comes out as the length of the signature,
    // which varies for ECDSA.
    EVP_DigestSign(context, signature.data(), &size, covered.data(), covered.size());
    EVP_MD_CTX_free(context);
    signature.resize(size);

    // The flag and the counter follow the signature in the clear, because the server needs them to
    // rebuild the 69 bytes.
    BlobWriter(blob)
        .string(algorithm())
        .string(ed25519_ ? signature : two_numbers(signature))
        .u8(touched)
        .u32(counter);
    return blob;
  }

 private:
  // OpenSSL returns an ECDSA signature as a DER structure, but SSH wants its two numbers one after
  // the other as mpints.
  static Bytes two_numbers(const Bytes& der) {
    const uint8_t* begin = der.data();
    // Parsing moves the pointer forward, hence the separate variable. The two numbers read from
    // the structure still belong to it, so freeing it once at the end is enough.
    ECDSA_SIG* numbers = d2i_ECDSA_SIG(nullptr, &begin, long(der.size()));
    Bytes result;
    for (auto* number : {ECDSA_SIG_get0_r(numbers), ECDSA_SIG_get0_s(numbers)}) {
      Bytes magnitude(BN_num_bytes(number));
      BN_bn2bin(number, magnitude.data());
      BlobWriter(result).mpint(magnitude);
    }
    ECDSA_SIG_free(numbers);
    return result;
  }

  bool ed25519_;
  EVP_PKEY* key_;
};

TEST(SignIn, WaitsForTheSignatureOfASecurityKey) {
  for (bool ed25519 : {true, false}) {
    SoftwareSecurityKey device(ed25519);
    Sshd server({.authorized_keys = device.public_key().line() + "\n"});
    ForeignKey proof{device.public_key(), [&](std::string algorithm, Bytes data) -> Task<Result<Bytes>> {
                       EXPECT_EQ(algorithm, device.algorithm());
                       // The pause makes the signer suspend, so the sign-in has to wait for an
                       // answer that isn't there at once.
                       co_await rt::sleep_for(1ms);  // the user must touch the device
                       co_return device.sign(data);
                     }};
    // The server's log is printed on failure, as the client learns little about why a signature
    // was refused.
    EXPECT_TRUE(rt::run(sign_in(server.port(), proof)).signed_in) << server.log();
  }
}

TEST(SignIn, DoesntCallTheSignerWhenTheServerRejectsTheKey) {
  // This server hasn't been given the device's key. SSH lets a client ask whether a key is
  // acceptable before signing, and a user shouldn't have to touch a device in vain.
  Sshd server;
  SoftwareSecurityKey device(true);
  bool asked = false;
  auto answer =
      rt::run(sign_in(server.port(), ForeignKey{device.public_key(), [&](auto, auto) -> Task<Result<Bytes>> {
                                                  asked = true;
                                                  co_return Bytes();
                                                }}));
  EXPECT_FALSE(answer.signed_in);
  EXPECT_FALSE(asked);
}

TEST(SignIn, RunsTheSignerOnTheCallersExecutorAndReturnsItsError) {
  Sshd server;
  rt::run([](Sshd& server) -> Task<> {
    auto connection = co_await connect(server.port());
    // Remembered here to compare with the executor inside the signer, since the connection may do
    // its own work elsewhere.
    auto here = co_await rt::asio::this_coro::executor;
    auto answer = co_await connection->sign_in(
        Sshd::user,
        ForeignKey{read_key(server.key()).public_key(), [here](auto, auto) -> Task<Result<Bytes>> {
                     EXPECT_TRUE(co_await rt::asio::this_coro::executor == here);
                     // The server accepts this key, so the signer really is called and its error,
                     // not a refusal, ends the attempt.
                     co_return fail(Error::Kind::signer, "the key was taken away");
                   }});
    EXPECT_EQ(answer.error().text, "the key was taken away");
    // A failed signer ends just the attempt, so another one could follow on this connection.
    EXPECT_TRUE(connection->is_open());
  }(server));
}

}  // namespace
}  // namespace vostel::wire::ssh
