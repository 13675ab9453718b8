#pragma once

#include <map>
#include <string>
#include <vector>

#include "record/record.h"
#include "wire/keys/certificate.h"

namespace vostel::vault {

enum class CertificateType { user, host };
BOOST_DESCRIBE_ENUM(CertificateType, user, host)

/// An OpenSSH certificate as pages show it.
struct CertificateMetadata {
  CertificateType certType;
  std::string serial;  ///< in decimal; a page's numbers are too short for it
  std::string keyId;
  std::vector<std::string> principals;
  uint64_t validAfter, validBefore;  ///< seconds since the Unix epoch
  std::map<std::string, std::string> criticalOptions;
  std::vector<std::string> extensions;
  std::string signingKeyFingerprint, signingKeyAlgorithm;
};
BOOST_DESCRIBE_STRUCT(CertificateMetadata, (),
                      (certType, serial, keyId, principals, validAfter, validBefore, criticalOptions,
                       extensions, signingKeyFingerprint, signingKeyAlgorithm))

CertificateMetadata describe(const wire::Certificate& certificate);

/// Reads a certificate's text: one line as in a `-cert.pub` file.
Result<CertificateMetadata> parse_certificate_metadata(std::string_view certificate);

}  // namespace vostel::vault
