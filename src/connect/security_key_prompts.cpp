/*
 * Signs an SSH challenge on a hardware key and asks the user for whatever the key needs meanwhile.
 * webauthn_sign_challenge() decodes the handle, finds the devices that hold the key and tries them
 * in turn through with_pin(), which gets a PIN from ask_pin() where one is needed. Device calls
 * run on the HID worker, the prompts and questions_ on the back end's thread. An open PIN question
 * is a coroutine suspended in ask_once(), and answer_pin() finds it by its id and wakes it.
 */
#include "connect/security_key_prompts.h"

#include "base/encoding.h"
#include "base/log.h"
#include "base/random.h"
#include "rt/signal.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::fido2::commands"}, auth_log{"vostel_lib::ssh::auth"};

using Fido2Fault = platform::Fido2Error::Kind;
using platform::SecurityKeys;

struct TouchRequired {
  std::string sessionId, message, deviceName;
};
BOOST_DESCRIBE_STRUCT(TouchRequired, (), (sessionId, message, deviceName))

/// A security key requires its PIN.
struct PinRequired {
  std::string promptId, sessionId, deviceName;
  record::Nullable<uint8_t> attemptsRemaining;  ///< set after a wrong PIN
};
BOOST_DESCRIBE_STRUCT(PinRequired, (), (promptId, sessionId, deviceName, attemptsRemaining))

const bridge::EventOf<TouchRequired> touch_required("fido2-touch-required"),
    touch_required_of("fido2-touch-required-");
const bridge::EventOf<PinRequired> pin_required("fido2-pin-required");

/// The vault's entries come from several programs, which don't agree on the form.
std::optional<Bytes> read_handle(std::string_view text) {
  // The first form that yields bytes wins. A text like "abcd" means the same in all four, so the
  // order matters little. An empty result counts as unreadable.
  for (auto form : {Base64::standard, Base64::url_unpadded, Base64::standard_unpadded, Base64::url})
    if (auto handle = from_base64(text, form); handle && !handle->empty()) return handle;
  return {};
}

}  // namespace

// Lives in the coroutine frame of ask_once(), and questions_ only points to it. Once `open` is
// false, a null `pin` means that the user cancelled.
struct SecurityKeyPrompts::Question {
  rt::Signal answered;
  bool open = true;
  Pin pin = nullptr;
};

bridge::Events::Standing SecurityKeyPrompts::want_touch(const std::string& session_id,
                                                        const Device& device) const {
  TouchRequired touch{session_id, "Please touch your security key to authenticate", device.name};
  events_.emit(touch_required_of(session_id), touch);
  return events_.emit_standing(touch_required(), touch);
}

// Returns only a PIN that the device has accepted. A wrong one leads to a new question with a new
// id, and a cancelled one ends as user_cancelled.
auto SecurityKeyPrompts::ask_pin(std::string session_id, Device device) -> Task<Outcome<Pin>> {
  std::optional<uint8_t> attempts_left;
  while (true) {
    auto pin = co_await ask_once(session_id, device.name, attempts_left);
    if (!pin) co_return platform::fail(Fido2Fault::user_cancelled);
    auto verify = [&] {
      // Copies the PIN and the path, so the worker's thread never reads this coroutine's frame.
      return worker_.run([=, path = device.path](SecurityKeys& keys, std::stop_token) {
        return keys.verify_pin(path, *pin);
      });
    };
    auto verified = co_await verify();
    // The device wants a pause between attempts. The same PIN is tried again every 100 ms, without
    // asking the user.
    while (!verified && verified.error().kind == Fido2Fault::pin_attempt_too_soon) {
      co_await rt::sleep_for(std::chrono::milliseconds(100));
      verified = co_await verify();
    }
    if (verified) co_return pin;
    if (verified.error().kind != Fido2Fault::invalid_pin)
      co_return std::unexpected(std::move(verified.error()));
    // Shown in the next question: if the device reports 7 retries after a wrong PIN,
    // attemptsRemaining is 7. The first question has no number.
    attempts_left = verified.error().retries;
  }
}

auto SecurityKeyPrompts::ask_once(std::string session_id, std::string device_name,
                                  std::optional<uint8_t> attempts_left) -> Task<Pin> {
  auto id = to_hex(random_array<16>());
  Question question{rt::Signal(executor_)};
  // Registered before the event goes out, so that even an immediate answer finds the question.
  questions_[id] = &question;
  // Also runs when the task is cancelled, so the map keeps no pointer to a destroyed frame. It is
  // declared after `question` and `id` and thus destroyed before them.
  struct Forget {
    SecurityKeyPrompts& prompts;
    const std::string& id;
    ~Forget() { prompts.questions_.erase(id); }
  } forget{*this, id};

  PinRequired required{id, std::move(session_id), std::move(device_name), {}};
  if (attempts_left) required.attemptsRemaining = *attempts_left;
  // The prompt stands until this function returns. The loop below trusts `open` and not the
  // wake-up itself.
  auto standing = events_.emit_standing(pin_required(), required);
  while (question.open) co_await question.answered.wait();
  co_return std::move(question.pin);
}

Result<void> SecurityKeyPrompts::answer_pin(const std::string& prompt_id, std::optional<SecureString> pin) {
  auto found = questions_.find(prompt_id);
  // A second answer can arrive before the waiting task has resumed and removed its entry; `open`
  // is false by then, so it is refused.
  if (found == questions_.end() || !found->second->open) return fail("This PIN prompt is no longer open.");
  if (pin) found->second->pin = std::make_shared<const SecureString>(std::move(*pin));
  found->second->open = false;
  found->second->answered.notify_all();
  return {};
}

Task<Result<SecurityKeySignature>> webauthn_sign_challenge(platform::HidWorker& worker,
                                                           SecurityKeyPrompts& prompts,
                                                           SecurityKeyRequest request) {
  log.info("[FIDO2] sign_on_hid_worker app={}", request.application);
  if (!request.application.starts_with("ssh:"))
    co_return platform::fail(Fido2Fault::application_not_allowed, request.application);
  log.info("[FIDO2] Signing challenge, key handle: {}", request.key_handle.substr(0, 16));
  auto handle = read_handle(request.key_handle);
  if (!handle) co_return platform::fail(Fido2Fault::credential_not_found);

  SecurityKeys::Key key{std::move(request.application), std::move(*handle), request.verify_required};
  auto holders =
      CO_TRY(co_await worker.run([key](SecurityKeys& keys, std::stop_token) { return keys.find(key); }));
  platform::Fido2Error error;
  // Only credential_not_found moves on to the next device. Any other error, such as a cancelled
  // PIN, ends the search, so the user isn't asked again for another device.
  for (auto& [device, needs_pin] : holders) {
    // with_pin() may run this lambda twice: first without a PIN, then with one if the device asks
    // for it. It must therefore leave `request` and `key` intact.
    auto signature = co_await prompts.with_pin(
        request.session_id, device, needs_pin,
        [&](SecurityKeys::Pin pin) -> Task<SecurityKeyPrompts::Outcome<SecurityKeys::Signature>> {
          // Held until sign() has finished, so the touch prompt ends on success, error and
          // cancellation alike.
          auto standing = prompts.want_touch(request.session_id, device);
          co_return co_await worker.run(
              [=, path = device.path, data = request.challenge](SecurityKeys& keys, std::stop_token stop) {
                return keys.sign(path, key, data, pin, std::move(stop));
              });
        });
    if (signature) {
      auth_log.info("[SSH Auth] [FIDO2] Signed: flags={:#04x}, counter={}, UV={}", signature->flags,
                    signature->counter, signature->user_verified());
      co_return SecurityKeySignature{std::move(signature->signature), signature->flags, signature->counter};
    }
    error = std::move(signature.error());
    if (error.kind != Fido2Fault::credential_not_found) break;
  }
  log.warn("[FIDO2] {}", error.describe());
  co_return std::unexpected(std::move(error));
}

}  // namespace vostel::connect
