#include "vault/certificate_metadata.h"

namespace vostel::vault {

CertificateMetadata describe(const wire::Certificate& certificate) {
  CertificateMetadata metadata{
      .certType =
          certificate.role == wire::Certificate::Role::user ? CertificateType::user : CertificateType::host,
      .serial = std::to_string(certificate.serial),
      .keyId = certificate.key_id,
      .principals = certificate.principals,
      .validAfter = certificate.valid_after,
      .validBefore = certificate.valid_before,
      .signingKeyFingerprint = certificate.authority.fingerprint(),
      .signingKeyAlgorithm = std::string(certificate.authority.algorithm()),
  };
  for (auto& option : certificate.critical_options) metadata.criticalOptions[option.name] = option.value;
  for (auto& extension : certificate.extensions) metadata.extensions.push_back(extension.name);
  return metadata;
}

Result<CertificateMetadata> parse_certificate_metadata(std::string_view certificate) {
  auto read = wire::Certificate::from_line(certificate);
  if (!read) return fail("Failed to parse OpenSSH certificate", read.error().text);
  return describe(*read);
}

}  // namespace vostel::vault
