#pragma once

#include <map>

#include "connect/security_key.h"
#include "desk/events.h"
#include "platform/hid_worker.h"

namespace vostel::connect {

/// Uses security keys, and puts to the user what they want: a touch, a PIN. Used on the back end's thread.
class SecurityKeyPrompts {
 public:
  using Device = platform::SecurityKeyPort::Device;
  using Pin = platform::SecurityKeys::Pin;
  template <class T>
  using Outcome = std::expected<T, platform::Fido2Error>;

  SecurityKeyPrompts(const desk::Events& events, platform::HidWorker& worker, const rt::Executor& executor)
      : events_(events), worker_(worker), executor_(executor) {}

  /// Tells the pages that the device waits for a touch.
  void want_touch(const std::string& session_id, const Device& device) const;

  /// Runs `use(pin)` on the device, a coroutine that gives an Outcome; with the PIN that the user is asked
  /// for if it is needed, or turns out to be.
  template <class Use>
  std::invoke_result_t<Use, Pin> with_pin(std::string session_id, Device device, bool needed, Use use) {
    Pin pin;
    if (needed) pin = CO_TRY(co_await ask_pin(session_id, device));
    auto outcome = co_await use(pin);
    if (pin || outcome || !outcome.error().wants_pin()) co_return outcome;
    pin = CO_TRY(co_await ask_pin(std::move(session_id), std::move(device)));
    co_return co_await use(std::move(pin));
  }

  /// Answers the question for a PIN; without one the user gives up.
  Result<void> answer_pin(const std::string& prompt_id, std::optional<SecureString> pin);

 private:
  struct Question;
  Task<Outcome<Pin>> ask_pin(std::string session_id, Device device);
  Task<Pin> ask_once(std::string session_id, std::string device_name, std::optional<uint8_t> attempts_left);

  const desk::Events& events_;
  platform::HidWorker& worker_;
  rt::Executor executor_;
  std::map<std::string, Question*> questions_;  ///< by id, owned by who waits for the answer
};

/// Signs with the security key that has the key, as SignWithSecurityKey says.
Task<Result<SecurityKeySignature>> webauthn_sign_challenge(platform::HidWorker& worker,
                                                           SecurityKeyPrompts& prompts,
                                                           SecurityKeyRequest request);

}  // namespace vostel::connect
