#pragma once

#include <functional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "rt/task.h"

namespace vostel::connect {

/// What a security key is asked to sign.
struct SecurityKeyRequest {
  std::string key_handle;   ///< as the vault stores it
  Bytes challenge;          ///< the data, not its hash
  std::string application;  ///< begins with "ssh:"
  bool verify_required;     ///< a PIN or a finger
  std::string session_id;   ///< whose prompt it is
};

struct SecurityKeySignature {
  Bytes signature;  ///< as the device gives it: 64 bytes of Ed25519, or DER
  uint8_t flags;
  uint32_t counter;
};

/// Asks the user's security key for a signature; it also tells the pages when a touch is due. Cancelling the
/// task must end the prompt, or it would stand in the way of the next one. Errors are sentences for the user.
using SignWithSecurityKey = std::function<Task<Result<SecurityKeySignature>>(SecurityKeyRequest)>;

/// Turns it into an SSH signature blob: that of RFC 4253, section 6.6, followed by flags and counter. Fails
/// when it isn't a signature of that algorithm.
Result<Bytes> convert_sk_signature(std::string_view algorithm, const SecurityKeySignature& signature);

}  // namespace vostel::connect
