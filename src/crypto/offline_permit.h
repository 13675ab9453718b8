#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace vostel::crypto {

/// The server's signed word that an account may be opened on this device without it for a while.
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

/// What the permit must say to be worth anything here.
struct PermitExpectation {
  std::string userId, deviceId;
  int64_t expiresAt;
  uint32_t dekVersion;
  std::optional<std::string>
      serverKey;  ///< the permit key recorded for the account's server, standard base64
};

struct PermitRefusal {
  std::string detail;    ///< for the log
  bool expired = false;  ///< sound in itself, but over
};

Result<void, PermitRefusal> check_permit(const OfflinePermitRecord& permit, const PermitExpectation& expected,
                                         int64_t now_ms);

/// The bytes that the server signs.
Bytes permit_signed_bytes(const OfflinePermitRecord& permit);

}  // namespace vostel::crypto
