#pragma once

#include <map>
#include <vector>

#include "crypto/hash.h"
#include "wire/keys/openssl.h"

typedef struct x509_st X509;
typedef struct x509_store_st X509_STORE;

namespace vostel::people {

using Certificate = std::shared_ptr<X509>;

/// Reads all certificates of a PEM text; nothing when one of them doesn't decode.
std::optional<std::vector<Certificate>> read_certificates(std::string_view pem);

/// A public log that certificates are written into.
struct CtLog {
  std::string operated_by;
  std::optional<uint64_t> end;  ///< in milliseconds since 1970: what it signs from then on doesn't count
  Bytes key;                    ///< SubjectPublicKeyInfo, DER
};

/// Whom the certificates of epochs must come from, and who must have seen them. Any thread may use one.
struct EpochTrust {
  EpochTrust(std::string_view roots, const std::vector<CtLog>& logs);

  std::shared_ptr<X509_STORE> roots;
  std::map<crypto::Digest, CtLog> logs;  ///< by the id that time stamps name
};

/// The authorities and logs of the public web.
const EpochTrust& public_trust();

}  // namespace vostel::people
