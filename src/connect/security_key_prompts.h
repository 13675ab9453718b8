#pragma once

#include <map>

#include "bridge/events.h"
#include "connect/security_key.h"
#include "platform/hid_worker.h"

namespace vostel::connect {

/// Asks the user for the touches and PINs that security keys require. Used on the back end's thread.
class SecurityKeyPrompts {
 public:
  using Device = platform::SecurityKeyPort::Device;
  using Pin = platform::SecurityKeys::Pin;
  template <class T>
  using Outcome = std::expected<T, platform::Fido2Error>;

  SecurityKeyPrompts(const bridge::Events& events, platform::HidWorker& worker, const rt::Executor& executor)
      : events_(events), worker_(worker), executor_(executor) {}

  /// Tells the pages that the device waits for a touch, as long as the result is kept.
  [[nodiscard]] bridge::Events::Standing want_touch(const std::string& session_id,
                                                    const Device& device) const;

  /// Runs the coroutine `use(pin)`, which returns an Outcome. Asks the user for the PIN if `needed` is set,
  /// or if the device turns out to require it.
  template <class Use>
  std::invoke_result_t<Use, Pin> with_pin(std::string session_id, Device device, bool needed, Use use) {
    Pin pin;
    if (needed) pin = CO_TRY(co_await ask_pin(session_id, device));
    auto outcome = co_await use(pin);
    if (pin || outcome || !outcome.error().wants_pin()) co_return outcome;
    pin = CO_TRY(co_await ask_pin(std::move(session_id), std::move(device)));
    co_return co_await use(std::move(pin));
  }

  /// Answers a question for a PIN; no PIN means that the user has cancelled.
  Result<void> answer_pin(const std::string& prompt_id, std::optional<SecureString> pin);

 private:
  struct Question;
  Task<Outcome<Pin>> ask_pin(std::string session_id, Device device);
  Task<Pin> ask_once(std::string session_id, std::string device_name, std::optional<uint8_t> attempts_left);

  const bridge::Events& events_;
  platform::HidWorker& worker_;
  rt::Executor executor_;
  std::map<std::string, Question*> questions_;  ///< by id, owned by the waiting tasks
};

/// Finds the device that has the key, and signs with it. See SignWithSecurityKey.
Task<Result<SecurityKeySignature>> webauthn_sign_challenge(platform::HidWorker& worker,
                                                           SecurityKeyPrompts& prompts,
                                                           SecurityKeyRequest request);

}  // namespace vostel::connect
