#include "wire/keys/certificate.h"

#include "key_tools.h"

namespace vostel::wire {
namespace {

/// Certificates made by ssh-keygen.
class Certificates : public testing::Test {
 protected:
  std::string certify(const std::string& kind, std::vector<std::string> options) {
    std::string path = folder_ / "key";
    fs::remove(path);
    test::make_key(path, kind);
    std::vector<std::string> command{"ssh-keygen", "-q", "-s", authority_};
    command.insert(command.end(), options.begin(), options.end());
    command.push_back(path + ".pub");
    run_program(command);
    return load(path + "-cert.pub");
  }
  PublicKey certified_key() { return must(PublicKey::from_line(load(folder_ / "key.pub"))); }
  PublicKey authority_key() { return must(PublicKey::from_line(load(authority_ + ".pub"))); }
  void use_authority(const std::string& kind) {
    fs::remove(authority_);
    test::make_key(authority_, kind);
  }

  TempFolder folder_;
  std::string authority_ = folder_ / "authority";
};

TEST_F(Certificates, ReadsEveryFieldOfAnOpenSshCertificate) {
  use_authority("ed25519");
  Certificate user = must(Certificate::from_line(
      certify("ed25519", {"-I", "the id", "-n", "alice,bob", "-z", "18446744073709551615", "-V",
                          "20200101Z:20300101Z", "-O", "force-command=ls -l", "-O", "no-pty"})));
  EXPECT_EQ(user.algorithm, "ssh-ed25519-cert-v01@openssh.com");
  EXPECT_EQ(user.key, certified_key());
  EXPECT_EQ(user.role, Certificate::Role::user);
  EXPECT_EQ(user.serial, UINT64_MAX);
  EXPECT_EQ(user.key_id, "the id");
  EXPECT_EQ(user.principals, (std::vector<std::string>{"alice", "bob"}));
  EXPECT_EQ(user.valid_after, 1577836800);
  EXPECT_EQ(user.valid_before, 1893456000);
  ASSERT_EQ(user.critical_options.size(), 1);
  EXPECT_EQ(user.critical_options[0].name, "force-command");
  EXPECT_EQ(user.critical_options[0].value, "ls -l");
  std::vector<std::string> extensions;
  for (auto& extension : user.extensions) extensions.push_back(extension.name);
  EXPECT_EQ(extensions, (std::vector<std::string>{"permit-X11-forwarding", "permit-agent-forwarding",
                                                  "permit-port-forwarding", "permit-user-rc"}));
  EXPECT_EQ(user.authority, authority_key());
  EXPECT_EQ(user.comment, "test");

  EXPECT_TRUE(user.not_yet_valid_at(1577836799));
  EXPECT_FALSE(user.not_yet_valid_at(1577836800));
  EXPECT_FALSE(user.expired_at(1893455999));
  EXPECT_TRUE(user.expired_at(1893456000));

  Certificate host = must(Certificate::from_line(certify("ed25519", {"-h", "-I", "h", "-n", "example.org"})));
  EXPECT_EQ(host.role, Certificate::Role::host);
  EXPECT_EQ(host.valid_before, UINT64_MAX);
  EXPECT_FALSE(host.expired_at(UINT64_MAX));
}

TEST_F(Certificates, VerifiesTheAuthoritysSignature) {
  for (std::string authority : {"ed25519", "rsa-2048", "ecdsa-521"}) {
    use_authority(authority);
    for (std::string kind : {"ed25519", "rsa-2048", "ecdsa-256", "ecdsa-384"}) {
      Certificate certificate = must(Certificate::from_line(certify(kind, {"-I", "id", "-n", "alice"})));
      EXPECT_EQ(certificate.key, certified_key());
      EXPECT_TRUE(certificate.signed_by_authority()) << authority << " for " << kind;

      Bytes changed = certificate.blob;
      *std::search(changed.begin(), changed.end(), as_bytes("alice").begin(), as_bytes("alice").end()) = 'A';
      EXPECT_FALSE(must(Certificate::from_blob(changed)).signed_by_authority());
    }
  }
  use_authority("rsa-2048");
  EXPECT_FALSE(
      must(Certificate::from_line(certify("ed25519", {"-t", "ssh-rsa", "-I", "id"}))).signed_by_authority());
}

TEST_F(Certificates, RejectsTextsThatAreNotCertificates) {
  use_authority("ed25519");
  std::string line = certify("ed25519", {"-I", "id"});
  for (std::string text : {std::string(), std::string("garbage"), load(folder_ / "key.pub"),
                           line.substr(0, line.size() / 2), "ssh-rsa" + line.substr(line.find("-cert"))})
    EXPECT_FALSE(Certificate::from_line(text)) << text;
}

}  // namespace
}  // namespace vostel::wire
