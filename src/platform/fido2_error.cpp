/*
 * Turns a security key's failure into a short form for the log and a sentence for the user. Both
 * come from one table, whose rows are found by the numeric value of the error's kind, and the
 * conversion to Error puts them together.
 */
#include "platform/fido2_error.h"

#include <fmt/format.h>

namespace vostel::platform {
namespace {

struct Texts {
  const char* name;
  const char* user;
  const char* count = nullptr;  ///< the count's name in the log
};

/// In the order of Fido2Error::Kind.
constexpr Texts texts[] = {
    {"NoDeviceFound", "No security key found. Please plug it in and try again."},
    {"CommunicationError", "Communication with security key failed. Please try again."},
    {"UserCancelled", "Operation was cancelled."},
    {"InvalidPin", "Wrong PIN. Attempts left: {0}.", "attempts_remaining"},
    {"PinLocked",
     "The security key is locked after too many wrong PINs. Unplug it and plug it in again. If that does not "
     "help, it must be reset."},
    {"CredentialNotFound", "This key is not on the connected security key."},
    {"SigningFailed", "Failed to sign with security key."},
    {"UnsupportedAlgorithm", "The security key does not support this type of key."},
    {"KeyFormatError", "The security key cannot create this key: {1}."},
    {"ApplicationNotAllowed", "The application of a security key must begin with \"ssh:\"."},
    {"PinAttemptTooSoon", "Please wait a moment before you try another PIN."},
    {"PinRetriesUnknown",
     "The security key does not report how many PIN attempts are left, so vostel did not try the PIN."},
    {"PinRetriesKept",
     "PIN attempts left: {0}. vostel did not try this PIN, because a wrong one could lock the security key "
     "for good. Entering the correct PIN in another program resets the count.",
     "retries_remaining"},
};

// The position alone links a row to its kind: invalid_pin has the value 3 and so takes the fourth
// row. A new kind needs its row at the same place.
const Texts& texts_of(const Fido2Error& error) { return texts[static_cast<size_t>(error.kind)]; }

}  // namespace

std::string Fido2Error::describe() const {
  auto& [name, user, count] = texts_of(*this);
  // Doubled braces print as single ones. A missing count reads `InvalidPin { attempts_remaining:
  // None }`.
  if (count) return fmt::format("{} {{ {}: {} }}", name, count, retries ? std::to_string(*retries) : "None");
  return detail.empty() ? name : fmt::format("{}(\"{}\")", name, detail);
}

Fido2Error::operator Error() const { return {fido2_error_text(*this), describe()}; }

std::string fido2_error_text(const Fido2Error& error) {
  // This must come first, or a PIN that was never given would be reported as wrong with 0 attempts
  // left.
  if (error.wants_pin()) return "The security key requires its PIN.";
  // The sentence is itself the format: {0} is the count and {1} the detail, and a row may use
  // neither. A literal brace in a row would have to be doubled.
  return fmt::format(fmt::runtime(texts_of(error).user), error.retries.value_or(0), error.detail);
}

}  // namespace vostel::platform
