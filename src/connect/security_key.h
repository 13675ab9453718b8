#pragma once

#include <functional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "rt/task.h"

namespace vostel::connect {

/// A request for a security key's signature.
struct SecurityKeyRequest {
  std::string key_handle;   ///< as the vault stores it
  Bytes challenge;          ///< the data, not its hash
  std::string application;  ///< begins with "ssh:"
  bool verify_required;     ///< requires a PIN or a fingerprint
  std::string session_id;   ///< the session that the prompt belongs to
};

struct SecurityKeySignature {
  Bytes signature;  ///< in the device's form: 64 bytes for Ed25519, or DER
  uint8_t flags;
  uint32_t counter;
};

/// Gets a signature from the user's security key, and tells the pages when the user must touch it. Cancelling
/// the task must end the prompt, or it would block the next one. Errors are sentences for the user.
using SignWithSecurityKey = std::function<Task<Result<SecurityKeySignature>>(SecurityKeyRequest)>;

/// Converts it to an SSH signature blob: that of RFC 4253, section 6.6, followed by flags and counter. Fails
/// if it isn't a signature of that algorithm.
Result<Bytes> convert_sk_signature(std::string_view algorithm, const SecurityKeySignature& signature);

}  // namespace vostel::connect
