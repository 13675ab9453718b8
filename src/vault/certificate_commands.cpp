/*
 * Answers the windows' commands about OpenSSH certificates: reading the metadata of one, checking
 * one against a public key and the clock, and finding the one beside a key file. The handlers
 * share no state. Only the search touches a drive, so it alone returns a task and does its reading
 * on the file threads.
 */
#include "base/clock.h"
#include "base/file.h"
#include "base/text.h"
#include "platform/drives.h"
#include "rt/file_threads.h"
#include "vault/certificate_metadata.h"
#include "vault/command_groups.h"

namespace vostel::vault {
namespace {

constexpr size_t largest_certificate = 1 << 20;

struct CertificateValidation {
  // `valid` sums up the other checks; they are passed along so that a page can tell why it is
  // false. The right key with an expired certificate gives valid false, matchesKey true and
  // isExpired true.
  bool valid, matchesKey;
  CertificateMetadata metadata;
  bool isExpired, isNotYetValid;
};
BOOST_DESCRIBE_STRUCT(CertificateValidation, (), (valid, matchesKey, metadata, isExpired, isNotYetValid))

struct CompanionCertificate {
  std::string content;
  CertificateMetadata metadata;
};
BOOST_DESCRIBE_STRUCT(CompanionCertificate, (), (content, metadata))

Result<CertificateMetadata> ssh_parse_certificate(std::string certificate) {
  auto metadata = parse_certificate_metadata(certificate);
  if (!metadata) return fail("Invalid certificate: " + metadata.error().text);
  return metadata;
}

Result<CertificateValidation> ssh_validate_certificate(std::string certificate, std::string publicKey) {
  auto parsed = wire::Certificate::from_line(certificate);
  // Only text that can't be parsed is an error. A wrong key or a wrong time is a normal result.
  if (!parsed) return fail("Certificate validation failed: Failed to parse OpenSSH certificate");
  auto key = wire::PublicKey::from_line(publicKey);
  if (!key) return fail("Certificate validation failed: Failed to parse public key");
  // Certificates count in seconds. A clock set before 1970 gives a negative time, which would
  // become a huge unsigned number, so it is raised to 0.
  auto now = static_cast<uint64_t>(std::max<int64_t>(now_ms(), 0) / 1000);
  bool matches = parsed->key == *key, expired = parsed->expired_at(now),
       early = parsed->not_yet_valid_at(now);
  return CertificateValidation{matches && !expired && !early, matches, describe(*parsed), expired, early};
}

Result<record::Nullable<CompanionCertificate>> read_companion(const fs::path& path) {
  // Also false where a part of the path is a file, or a folder that the user can't read.
  std::error_code ignored;
  // A missing certificate is an ordinary case and gives an empty result, not an error.
  if (!fs::exists(path, ignored)) return record::Nullable<CompanionCertificate>();
  auto file = read_file(path, largest_certificate);
  if (!file) return fail("Failed to read certificate file: " + file.error().reason);
  if (!is_utf8(*file)) return fail("Failed to read certificate file: stream did not contain valid UTF-8");
  std::string content(as_text(*file));
  auto metadata = parse_certificate_metadata(content);
  if (!metadata) return fail("Failed to parse companion certificate: " + metadata.error().text);
  return CompanionCertificate{std::move(content), std::move(*metadata)};
}

/// Returns the certificate that OpenSSH would find beside a key file, if there is one.
Task<Result<record::Nullable<CompanionCertificate>>> ssh_check_companion_certificate(
    std::string keyFilePath) {
  // The ending follows the full file name: "id_ed25519" leads to "id_ed25519-cert.pub".
  auto path = keyFilePath + "-cert.pub";
  // The path is copied into the lambda, because this function returns before the task has
  // finished.
  return platform::on_drive(path, platform::DriveUse::reading,
                            rt::use_files([path] { return read_companion(path); }));
}

}  // namespace

// Argument names are listed in the order of each handler's parameters.
void add_certificate_commands(bridge::Commands& commands) {
  commands.add("ssh_parse_certificate", bridge::all_windows, ssh_parse_certificate, {"certificate"});
  commands.add("ssh_validate_certificate", bridge::all_windows, ssh_validate_certificate,
               {"certificate", "publicKey"});
  commands.add("ssh_check_companion_certificate", bridge::all_windows, ssh_check_companion_certificate,
               {"keyFilePath"});
}

}  // namespace vostel::vault
