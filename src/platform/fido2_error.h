#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"

namespace vostel::platform {

/// Why an operation of a security key failed.
struct Fido2Error {
  enum class Kind {
    no_device_found,
    communication_error,  ///< has a detail
    user_cancelled,       ///< or didn't touch the key in time
    invalid_pin,          ///< has a count, unless a required PIN wasn't given
    pin_locked,
    credential_not_found,
    signing_failed,           ///< has a detail
    unsupported_algorithm,    ///< has a detail
    key_format_error,         ///< has a detail, which is also shown to the user
    application_not_allowed,  ///< has a detail
    pin_attempt_too_soon,
    pin_retries_unknown,
    pin_retries_kept,  ///< has a count
  };

  Kind kind;
  std::string detail = {};
  std::optional<uint8_t> retries = {};  ///< how many wrong PINs are left until the key locks itself

  bool wants_pin() const { return kind == Kind::invalid_pin && !retries; }

  std::string describe() const;  ///< for the log: `InvalidPin { attempts_remaining: 3 }`
  operator Error() const;
};

/// The sentence for the user.
std::string fido2_error_text(const Fido2Error& error);

using vostel::fail;  // which this overload would hide
inline std::unexpected<Fido2Error> fail(Fido2Error::Kind kind, std::string detail = {}) {
  return std::unexpected(Fido2Error{kind, std::move(detail)});
}

}  // namespace vostel::platform
