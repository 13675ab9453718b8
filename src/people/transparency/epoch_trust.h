#pragma once

#include <map>
#include <vector>

#include "crypto/hash.h"
#include "wire/keys/openssl.h"

typedef struct x509_st X509;
typedef struct x509_store_st X509_STORE;

namespace vostel::people {

using Certificate = std::shared_ptr<X509>;

/// Reads all certificates in a PEM text. Returns nothing when one of them can't be decoded.
std::optional<std::vector<Certificate>> read_certificates(std::string_view pem);

/// A public log of certificates.
struct CtLog {
  std::string operated_by;
  std::optional<uint64_t> end;  ///< in milliseconds since 1970; later signatures don't count
  Bytes key;                    ///< SubjectPublicKeyInfo, DER
};

/// The authorities that may issue certificates of epochs, and the logs that must contain them. Usable on any
/// thread.
struct EpochTrust {
  EpochTrust(std::string_view roots, const std::vector<CtLog>& logs);

  std::shared_ptr<X509_STORE> roots;
  std::map<crypto::Digest, CtLog> logs;  ///< by the log id in time stamps
};

/// The authorities and logs of the public web.
const EpochTrust& public_trust();

}  // namespace vostel::people
