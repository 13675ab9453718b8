#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace vostel::crypto {

/// A server's signed permission to open an account on this device offline until it expires.
struct OfflinePermitRecord {
  uint32_t version;
  std::string algorithm, userId, deviceId, sessionId;
  int64_t issuedAt, expiresAt;  ///< milliseconds since 1970
  uint32_t dekVersion;
  std::string signingPublicKey, signature;  ///< standard base64
};
BOOST_DESCRIBE_STRUCT(OfflinePermitRecord, (),
                      (version, algorithm, userId, deviceId, sessionId, issuedAt, expiresAt, dekVersion,
                       signingPublicKey, signature))

/// The values that a valid permit must contain.
struct PermitExpectation {
  std::string userId, deviceId;
  int64_t expiresAt;
  uint32_t dekVersion;
  std::optional<std::string>
      serverKey;  ///< the permit key recorded for the account's server, standard base64
};

struct PermitRefusal {
  std::string detail;    ///< for the log
  bool expired = false;  ///< valid except that it has expired
};

Result<void, PermitRefusal> check_permit(const OfflinePermitRecord& permit, const PermitExpectation& expected,
                                         int64_t now_ms);

/// The bytes that the server signs.
Bytes permit_signed_bytes(const OfflinePermitRecord& permit);

}  // namespace vostel::crypto
