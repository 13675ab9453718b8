/*
 * Turns requests for keys, signatures and PIN checks into exchanges with a device through
 * libfido2, and the library's codes into Fido2Error. The methods open a Session, which lends the
 * library its link and closes the device when it is destroyed. While the library waits for an
 * answer, it calls back into Session::read, where a stop is noticed. The time of the last wrong
 * PIN outlasts a call: verify_pin sets it and checks it.
 */
#include "platform/security_keys.h"

#include <fido.h>

#include <algorithm>

#include "base/random.h"

namespace vostel::platform {
namespace {

using namespace std::chrono_literals;
using Kind = Fido2Error::Kind;
using Clock = std::chrono::steady_clock;

constexpr int kept_pin_tries = 1;  // after the last one, the device must be reset
constexpr auto pause_after_wrong_pin = 1s;
// A device that is busy or waits for a touch sends a report ten times per second.
constexpr auto longest_silence = 10s;

struct Free {
  void operator()(fido_dev_t* device) const {
    fido_dev_close(device);
    fido_dev_free(&device);
  }
  void operator()(fido_cred_t* credential) const { fido_cred_free(&credential); }
  void operator()(fido_assert_t* assertion) const { fido_assert_free(&assertion); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

struct Meaning {
  int code;
  Kind kind;
  const char* detail = nullptr;  ///< by default the library's own name for it
};
constexpr Meaning meanings[] = {
    {FIDO_ERR_KEEPALIVE_CANCEL, Kind::user_cancelled},
    {FIDO_ERR_ACTION_TIMEOUT, Kind::user_cancelled},
    {FIDO_ERR_USER_ACTION_TIMEOUT, Kind::user_cancelled},
    {FIDO_ERR_OPERATION_DENIED, Kind::user_cancelled},
    {FIDO_ERR_PIN_INVALID, Kind::invalid_pin},
    {FIDO_ERR_PIN_REQUIRED, Kind::invalid_pin},
    {FIDO_ERR_UV_INVALID, Kind::invalid_pin},  // the fingerprint wasn't recognized: ask for the PIN
    {FIDO_ERR_UV_BLOCKED, Kind::invalid_pin},
    {FIDO_ERR_PIN_BLOCKED, Kind::pin_locked},
    {FIDO_ERR_PIN_AUTH_BLOCKED, Kind::pin_locked},
    {FIDO_ERR_NO_CREDENTIALS, Kind::credential_not_found},
    {FIDO_ERR_INVALID_CREDENTIAL, Kind::credential_not_found},
    {FIDO_ERR_CREDENTIAL_EXCLUDED, Kind::credential_not_found},  // the response of devices without CTAP 2
    {FIDO_ERR_UNSUPPORTED_ALGORITHM, Kind::unsupported_algorithm},
    {FIDO_ERR_UNSUPPORTED_OPTION, Kind::unsupported_algorithm},
    {FIDO_ERR_UNSUPPORTED_EXTENSION, Kind::unsupported_algorithm},
    {FIDO_ERR_INVALID_ARGUMENT, Kind::unsupported_algorithm},
    {FIDO_ERR_PIN_NOT_SET, Kind::key_format_error, "a PIN must be set on it first"},
    {FIDO_ERR_KEY_STORE_FULL, Kind::key_format_error, "it has no room for another key"},
    {FIDO_ERR_TX, Kind::communication_error},
    {FIDO_ERR_RX, Kind::communication_error},
};

/// An open device. The library reads and writes through this class, so that a stop can end a wait for a
/// touch. Only this thread ever communicates with the device.
class Session {
 public:
  using Opened = std::expected<std::unique_ptr<Session>, Fido2Error>;

  static Opened open(SecurityKeyPort& port, const std::string& path, std::stop_token stop = {}) {
    auto link = port.open(path);
    if (!link)
      return port.has(path) ? fail(Kind::communication_error, "the device could not be opened")
                            : fail(Kind::no_device_found);
    std::unique_ptr<Session> session(new Session(std::move(link), std::move(stop)));
    // During fido_dev_open, the library calls the open function set in the constructor, which
    // returns this pointer as the library's handle. So it must be set first, and on the same
    // thread. Being thread_local, it can't be mixed up with a session that another thread opens.
    opening = session.get();
    if (int code = fido_dev_open(session->device(), path.c_str()); code != FIDO_OK)
      return session->failure(code);
    return session;
  }

  fido_dev_t* device() const { return device_.get(); }

  std::unexpected<Fido2Error> failure(int code) const {
    // Must come first: a wait that a stop has ended may arrive here as a plain read error such as
    // FIDO_ERR_RX, which would otherwise be reported as communication_error.
    if (stop_.stop_requested()) return fail(Kind::user_cancelled);
    auto* meaning = std::ranges::find(meanings, code, &Meaning::code);
    if (meaning == std::end(meanings)) return fail(Kind::signing_failed, fido_strerr(code));
    Fido2Error error{meaning->kind, meaning->detail ? meaning->detail : fido_strerr(code)};
    // Asks the device again, so the session must still be open. A count that can't be read becomes
    // 0.
    if (code == FIDO_ERR_PIN_INVALID) error.retries = pin_tries().value_or(0);
    return std::unexpected(std::move(error));
  }

  std::optional<uint8_t> pin_tries() const {
    int tries = 0;
    if (fido_dev_get_retry_count(device(), &tries) != FIDO_OK) return {};
    return uint8_t(std::clamp(tries, 0, 255));
  }

 private:
  static constexpr size_t size = SecurityKeyPort::report_size;

  Session(std::unique_ptr<SecurityKeyPort::Link> link, std::stop_token stop)
      : link_(std::move(link)), stop_(std::move(stop)), device_(fido_dev_new()) {
    // The handle from open comes back as the first argument of read and write. Closing does
    // nothing, because link_ closes the device when the session is destroyed. Lengths must match
    // exactly: a read asks for 64 bytes, and a write brings 65, of which the first is skipped
    // because the link takes reports without a number.
    static constexpr fido_dev_io_t through_session{
        .open = [](const char*) -> void* { return opening; },
        .close = [](void*) {},
        .read =
            [](void* session, unsigned char* report, size_t length, int limit) {
              return length == size ? static_cast<Session*>(session)->read(report, limit) : -1;
            },
        .write =
            [](void* session, const unsigned char* report, size_t length) {
              // The library adds the report's number at the front.
              bool sent = length == 1 + size && static_cast<Session*>(session)->link_->write(
                                                    std::span<const uint8_t, size>(report + 1, size));
              return sent ? int(length) : -1;
            },
    };
    fido_dev_set_io_functions(device(), &through_session);
  }

  // Waits in slices of at most 50 ms, so that a stop is noticed soon even if the library allows a
  // much longer wait. Returns 64 for a report, otherwise -1.
  int read(uint8_t* report, int limit) {
    // A negative limit means that the library would wait forever; here it becomes 10 s. Each
    // report ends the call, so a device that keeps reporting while it waits for a touch isn't cut
    // off.
    auto deadline = Clock::now() + (limit < 0 ? longest_silence : limit * 1ms);
    bool told_device = false;
    while (Clock::now() < deadline) {
      if (stop_.stop_requested()) {
        // The device ends its prompt and confirms that. Devices of the oldest kind end it without being
        // asked.
        if (!fido_dev_is_fido2(device())) return -1;
        if (!std::exchange(told_device, true)) fido_dev_cancel(device());
        // Kept in the session, because the reports of a waiting device end one call after another.
        // If the stop is noticed at 5 s, this becomes 7 s; a call at 6.9 s computes 8.9 s, and the
        // minimum keeps 7 s.
        give_up_at_ = std::min(give_up_at_, Clock::now() + 2s);
        deadline = std::min(deadline, give_up_at_);
      }
      auto read = link_->read(std::span<uint8_t, size>(report, size), 50ms);
      if (read == SecurityKeyPort::Link::Read::report) return size;
      if (read == SecurityKeyPort::Link::Read::failed) return -1;
    }
    return -1;
  }

  static thread_local Session* opening;  // the library's open() gets no other reference to its session

  std::unique_ptr<SecurityKeyPort::Link> link_;
  std::stop_token stop_;
  Clock::time_point give_up_at_ = Clock::time_point::max();
  Owned<fido_dev_t> device_;  // last member, since closing it uses the others
};

thread_local Session* Session::opening = nullptr;

const char* text_of(const SecureString& pin) { return pin.view().data(); }  // a std::string: ends with a 0
const char* text_of(const SecurityKeys::Pin& pin) { return pin ? text_of(*pin) : nullptr; }

// Builds a request for a signature by one particular key. Without `touch` the device needn't wait
// for the user, which lets find() and verify_pin() ask without a prompt.
Owned<fido_assert_t> assertion_of(const SecurityKeys::Key& key, ByteView data, bool touch) {
  Owned<fido_assert_t> assertion(fido_assert_new());
  fido_assert_set_rp(assertion.get(), key.application.c_str());
  fido_assert_set_clientdata(assertion.get(), data.data(), data.size());
  fido_assert_allow_cred(assertion.get(), key.handle.data(), key.handle.size());
  fido_assert_set_up(assertion.get(), touch ? FIDO_OPT_TRUE : FIDO_OPT_FALSE);
  return assertion;
}

Bytes copy(const unsigned char* data, size_t size) { return data ? Bytes(data, data + size) : Bytes(); }

}  // namespace

SecurityKeys::Result<bool> SecurityKeys::has_pin(const std::string& device) {
  auto session = TRY(Session::open(*port_, device));
  return fido_dev_has_pin(session->device());
}

SecurityKeys::Result<> SecurityKeys::verify_pin(const std::string& device, const SecureString& pin) {
  // Checked before the device is opened, so a call 0.4 s after a wrong PIN costs no try.
  if (Clock::now() - wrong_pin_at_ < pause_after_wrong_pin) return fail(Kind::pin_attempt_too_soon);
  auto session = TRY(Session::open(*port_, device));
  auto tries = session->pin_tries();
  if (!tries) return fail(Kind::pin_retries_unknown);
  if (*tries == 0) return fail(Kind::pin_locked);
  // With 2 tries left, a wrong PIN leaves 1. With 1 left, the PIN isn't sent, and the error
  // carries that 1.
  if (*tries <= kept_pin_tries) return std::unexpected(Fido2Error{Kind::pin_retries_kept, {}, tries});

  // Asks for a signature with a key that doesn't exist, because the device checks the PIN first.
  auto nobodys = assertion_of({"ssh:", random_bytes(32), false}, random_bytes(32), false);
  int code = fido_dev_get_assert(session->device(), nobodys.get(), text_of(pin));
  // With the right PIN the device gets as far as looking for the key, so not finding it is the
  // success here. Other codes are failures.
  if (code == FIDO_ERR_NO_CREDENTIALS || code == FIDO_ERR_INVALID_CREDENTIAL) return {};
  if (code == FIDO_ERR_PIN_INVALID) wrong_pin_at_ = Clock::now();
  return session->failure(code);
}

SecurityKeys::Result<SecurityKeys::NewKey> SecurityKeys::make_key(const std::string& device,
                                                                  const KeyWish& wish, const Pin& pin,
                                                                  std::stop_token stop) {
  auto session = TRY(Session::open(*port_, device, std::move(stop)));
  bool protects = fido_dev_supports_cred_prot(session->device());
  bool knows_fingers = fido_dev_has_uv(session->device());
  // Without protection, anyone who finds the device could use its resident keys.
  if (wish.resident && !protects)
    return fail(Kind::unsupported_algorithm, "a resident key without protection");
  if (wish.verify_required && !pin && !knows_fingers) return session->failure(FIDO_ERR_PIN_NOT_SET);

  Owned<fido_cred_t> owner(fido_cred_new());
  auto* credential = owner.get();
  auto challenge = random_bytes(32);
  auto user = random_bytes(32);  // a resident key would replace an existing one of the same user
  fido_cred_set_type(credential, wish.algorithm == Algorithm::ed25519 ? COSE_EDDSA : COSE_ES256);
  fido_cred_set_clientdata(credential, challenge.data(), challenge.size());
  fido_cred_set_rp(credential, wish.application.c_str(), nullptr);
  fido_cred_set_user(credential, user.data(), user.size(), "vostel", "vostel", nullptr);
  if (wish.resident) fido_cred_set_rk(credential, FIDO_OPT_TRUE);
  // With a PIN, the library verifies the user through it. Without one, the check above has made
  // sure that the device can do so itself.
  if (wish.verify_required && !pin) fido_cred_set_uv(credential, FIDO_OPT_TRUE);
  // A key with verify_required gets the strictest level: the device won't use it without verifying
  // the user. One that is only resident works without that, but only for a caller that already has
  // its handle. On a device without protection, a key with verify_required is still made, but
  // verification_forced is false.
  if (protects && (wish.resident || wish.verify_required))
    fido_cred_set_prot(
        credential, wish.verify_required ? FIDO_CRED_PROT_UV_REQUIRED : FIDO_CRED_PROT_UV_OPTIONAL_WITH_ID);

  if (int code = fido_dev_make_cred(session->device(), credential, text_of(pin)); code != FIDO_OK)
    return session->failure(code);
  // A response with a certificate is signed by the certificate's key, one without it by the new
  // key itself. The format "none" has no signature to check.
  auto verify = fido_cred_x5c_ptr(credential) ? fido_cred_verify : fido_cred_verify_self;
  if (fido_cred_fmt(credential) != std::string_view("none") && verify(credential) != FIDO_OK)
    return fail(Kind::key_format_error, "it sent an invalid response");
  return NewKey{
      .handle = copy(fido_cred_id_ptr(credential), fido_cred_id_len(credential)),
      .public_key = copy(fido_cred_pubkey_ptr(credential), fido_cred_pubkey_len(credential)),
      .aaguid = copy(fido_cred_aaguid_ptr(credential), fido_cred_aaguid_len(credential)),
      .verification_forced = protects && wish.verify_required,
  };
}

// Asks each device without a PIN or a touch, and sorts the devices by how clear the answer is. A
// failing device doesn't end the search: the last error is returned only if no device qualifies.
SecurityKeys::Result<std::vector<SecurityKeys::Holder>> SecurityKeys::find(const Key& key) {
  std::vector<Holder> sure, perhaps;
  Fido2Error error{Kind::no_device_found};
  for (auto& device : devices()) {
    auto session = Session::open(*port_, device.path);
    if (!session) {
      error = std::move(session.error());
      continue;
    }
    bool fingers = fido_dev_has_uv((*session)->device()), pin = fido_dev_has_pin((*session)->device());
    auto question = assertion_of(key, random_bytes(32), false);
    int code = fido_dev_get_assert((*session)->device(), question.get(), nullptr);
    bool has_it = code == FIDO_OK || code == FIDO_ERR_USER_PRESENCE_REQUIRED || code == FIDO_ERR_UP_REQUIRED;
    // A key with verify_required on a device with a PIN but no fingerprints needs the PIN,
    // whatever the answer was. If such a key is protected, the device may deny having it until the
    // user is verified. So a denial still makes the device a possible holder if it has a PIN or
    // fingerprints, and rules it out if it has neither.
    Holder holder{std::move(device), code == FIDO_ERR_PIN_REQUIRED || (key.verify_required && !fingers)};
    if (has_it)
      sure.push_back(std::move(holder));
    else if (code == FIDO_ERR_PIN_REQUIRED || (key.verify_required && (fingers || pin)))
      perhaps.push_back(std::move(holder));
    else
      error = std::move((*session)->failure(code).error());
  }
  std::ranges::move(perhaps, std::back_inserter(sure));
  if (sure.empty()) return std::unexpected(std::move(error));
  return sure;
}

SecurityKeys::Result<SecurityKeys::Signature> SecurityKeys::sign(const std::string& device, const Key& key,
                                                                 ByteView data, const Pin& pin,
                                                                 std::stop_token stop) {
  auto session = TRY(Session::open(*port_, device, std::move(stop)));
  auto owner = assertion_of(key, data, true);
  auto* assertion = owner.get();
  if (key.verify_required && !pin) fido_assert_set_uv(assertion, FIDO_OPT_TRUE);
  // Waits for the touch. A stop makes Session::read end the wait, and failure() then reports
  // user_cancelled.
  if (int code = fido_dev_get_assert(session->device(), assertion, text_of(pin)); code != FIDO_OK)
    return session->failure(code);
  // The request allows a single handle, so one signature is expected, and index 0 below needs it
  // to exist.
  if (fido_assert_count(assertion) != 1) return fail(Kind::signing_failed, "not one signature");
  return Signature{copy(fido_assert_sig_ptr(assertion, 0), fido_assert_sig_len(assertion, 0)),
                   fido_assert_flags(assertion, 0), fido_assert_sigcount(assertion, 0)};
}

}  // namespace vostel::platform
