/*
 * Emulates a security key behind the port interface, down to the HID reports. A link's write()
 * passes a report to the device, which joins reports into a message, decodes its CBOR and runs the
 * command within that same call; the answer is cut into reports that read() later takes from a
 * queue. A command that needs a touch is stored as a function instead and runs on touch(). Keys,
 * ports and links share one device, so credentials, PIN tries and a pending touch outlive a link.
 */
#include "support/software_key.h"

#include <openssl/core_names.h>

#include <boost/json.hpp>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "base/random.h"
#include "crypto/hash.h"
#include "wire/keys/blob.h"
#include "wire/keys/evp_key.h"

namespace vostel::test {
namespace {

namespace json = boost::json;
using namespace std::chrono_literals;

constexpr size_t report_size = platform::SecurityKeyPort::report_size;
constexpr auto blink_interval = 20ms;

// Each of these codes has the high bit, 0x80, by which receive() tells the first report of a
// message from those that continue it.
enum Hid : uint8_t { init = 0x86, cbor = 0x90, cancel = 0x91, keep_alive = 0xbb, error = 0xbf };
enum Command : uint8_t { make_credential = 1, get_assertion = 2, get_info = 4, client_pin = 6 };
// `channel_busy` is sent as the data of an `error` message. The others are the first byte of a
// `cbor` answer.
enum Status : uint8_t {
  ok = 0,
  invalid_command = 0x01,
  channel_busy = 0x06,
  unsupported_algorithm = 0x26,
  cancelled = 0x2d,
  no_credentials = 0x2e,
  pin_invalid = 0x31,
  pin_blocked = 0x32,
  pin_auth_invalid = 0x33,
  pin_not_set = 0x35,
  pin_required = 0x36,
};
enum Flag : uint8_t {
  user_present = 0x01,
  user_verified = 0x04,
  has_credential = 0x40,
  has_extensions = 0x80
};
enum Algorithm : int { es256 = -7, eddsa = -8, ecdh = -25 };
constexpr int needs_verification = 3;  // the strictest protection of a credential

// Appends CBOR to `out`, in calls that can be chained. list() and map() write only the count, so
// the caller must then write exactly that many items or pairs: map(2) is followed by four values.
struct CborWriter {
  Bytes out;

  CborWriter& head(uint8_t kind, uint64_t number) {
    // Numbers below 24 fit in the first byte; larger ones follow it in 1, 2 or 4 bytes, highest
    // first. A byte string of 500 bytes begins with 0x59 (2 << 5 | 25), 0x01, 0xf4.
    int bytes = number < 24 ? 0 : number < 256 ? 1 : number < 65536 ? 2 : 4;
    out.push_back(uint8_t(kind << 5 | (bytes == 0 ? number : bytes == 1 ? 24 : bytes == 2 ? 25 : 26)));
    while (bytes-- > 0) out.push_back(uint8_t(number >> (8 * bytes)));
    return *this;
  }
  CborWriter& number(int64_t value) {
    // CBOR stores a negative number as its distance from -1: -7 becomes kind 1 with the number 6,
    // the single byte 0x26.
    return value < 0 ? head(1, uint64_t(-1 - value)) : head(0, uint64_t(value));
  }
  CborWriter& bytes(ByteView value) {
    head(2, value.size());
    append(out, value);
    return *this;
  }
  CborWriter& text(std::string_view value) {
    head(3, value.size());
    append(out, as_bytes(value));
    return *this;
  }
  CborWriter& list(size_t size) { return head(4, size); }
  CborWriter& map(size_t size) { return head(5, size); }
  CborWriter& boolean(bool value) { return head(7, value ? 21 : 20); }
};

/// Converts CBOR to JSON: byte strings become strings of raw bytes, and numeric keys of maps their decimal
/// text.
json::value read_cbor(wire::BlobReader& in) {
  uint8_t first = in.u8(), small = first & 31;
  uint64_t number = small;
  if (small >= 24) {
    number = 0;
    // 24, 25, 26 and 27 announce 1, 2, 4 and 8 more bytes.
    for (int bytes = 1 << (small - 24); bytes-- > 0;) number = number << 8 | in.u8();
  }
  switch (first >> 5) {
    case 0:
      return int64_t(number);
    case 1:
      return -1 - int64_t(number);
    case 2:
    case 3:
      return json::string(as_text(in.bytes(number)));
    case 4: {
      json::array list;
      while (number-- > 0 && in.ok()) list.push_back(read_cbor(in));
      return list;
    }
    case 5: {
      json::object map;
      // The count is the sender's claim, so the loop also ends once the reader is no longer ok.
      while (number-- > 0 && in.ok()) {
        // The key needs its own statement: in an assignment the right side is evaluated first, so
        // a single expression would read the value before the key.
        auto key = read_cbor(in);
        map[key.is_string() ? std::string(key.get_string()) : std::to_string(key.as_int64())] = read_cbor(in);
      }
      return map;
    }
    default:
      return number == 21;
  }
}

// An absent entry gives an empty view, which callers treat as "not sent". The view points into
// `map`, so whatever must outlive the request has to be copied.
ByteView bytes_in(const json::object& map, std::string_view key) {
  auto* value = map.if_contains(key);
  return value ? as_bytes(value->as_string()) : ByteView();
}

bool is_set(const json::object& map, std::string_view options, std::string_view name, bool otherwise) {
  auto* found = map.if_contains(options);
  auto* value = found ? found->as_object().if_contains(name) : nullptr;
  return value ? value->as_bool() : otherwise;
}

// Any algorithm but `eddsa` gets a P-256 key, so this serves both `es256` signatures and the
// `ecdh` agreement.
wire::EvpKey new_key(int algorithm) {
  return wire::own(algorithm == eddsa ? EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519")
                                      : EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"));
}

void write_cose(CborWriter& out, EVP_PKEY* key, int algorithm) {
  if (algorithm == eddsa) {
    Bytes point(32);
    size_t size = point.size();
    EVP_PKEY_get_raw_public_key(key, point.data(), &size);
    out.map(4).number(1).number(1).number(3).number(algorithm).number(-1).number(6).number(-2).bytes(point);
    return;
  }
  out.map(5).number(1).number(2).number(3).number(algorithm).number(-1).number(1);
  for (auto [label, name] : {std::pair(-2, OSSL_PKEY_PARAM_EC_PUB_X), {-3, OSSL_PKEY_PARAM_EC_PUB_Y}}) {
    auto number = wire::number_in(key, name);
    // A coordinate with leading zeros can come out shorter than 32 bytes. It is filled up in
    // front: 31 bytes get one zero.
    Bytes padded(32 - number.size());
    append(padded, number);
    out.number(label).bytes(padded);
  }
}

Bytes sign(EVP_PKEY* key, ByteView data) {
  wire::DigestContext context(EVP_MD_CTX_new());
  // Ed25519 hashes the data itself, and OpenSSL wants no digest for it. It also signs only in one
  // call, hence EVP_DigestSign without updates.
  const EVP_MD* digest = EVP_PKEY_get_base_id(key) == EVP_PKEY_ED25519 ? nullptr : EVP_sha256();
  EVP_DigestSignInit(context.get(), nullptr, digest, nullptr, key);
  Bytes signature(128);
  size_t size = signature.size();
  EVP_DigestSign(context.get(), signature.data(), &size, data.data(), data.size());
  signature.resize(size);
  return signature;
}

/// The shared secret of a PIN exchange: the hash of the point that both keys agree on.
Bytes shared_secret(EVP_PKEY* ours, const json::object& theirs) {
  // 4 marks an uncompressed point; the two coordinates of 32 bytes follow, 65 bytes in all.
  Bytes point{4};
  append(point, bytes_in(theirs, "-2"));
  append(point, bytes_in(theirs, "-3"));
  auto peer = wire::ecdsa_key(wire::kind_of(wire::KeyType::ecdsa_p256), point);
  wire::KeyContext context(EVP_PKEY_CTX_new(ours, nullptr));
  Bytes secret(32);
  size_t size = secret.size();
  EVP_PKEY_derive_init(context.get());
  EVP_PKEY_derive_set_peer(context.get(), peer.get());
  EVP_PKEY_derive(context.get(), secret.data(), &size);
  return to_bytes(crypto::sha256(secret));
}

// Encrypts or decrypts whole blocks of 16 bytes, and the result is as long as `data`. Padding must
// be off, since there is no final call: with padding, decryption would hold back the last block.
Bytes aes(ByteView key, ByteView data, bool encrypt) {
  wire::CipherContext context(EVP_CIPHER_CTX_new());
  uint8_t no_iv[16]{};
  EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, key.data(), no_iv, encrypt);
  EVP_CIPHER_CTX_set_padding(context.get(), 0);
  Bytes out(data.size() + 16);
  int size = 0;
  EVP_CipherUpdate(context.get(), out.data(), &size, data.data(), int(data.size()));
  out.resize(size_t(size));
  return out;
}

Bytes refuse(Status status) { return {uint8_t(status)}; }
Bytes succeed(const CborWriter& answer) {
  Bytes out{ok};
  append(out, answer.out);
  return out;
}

}  // namespace

// The state behind SoftwareKey. Public methods that use changing state take `mutex_`, and private
// ones expect it to be held. The mutex isn't recursive, so a private method must not call a public
// one that locks.
class SoftwareKey::Device {
 public:
  explicit Device(Options options) : options_(std::move(options)) {}
  const std::string& name() const { return options_.name; }

  bool wait_until_blinking(bool blinking) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 10s, [&] { return (after_touch_ != nullptr) == blinking; });
  }

  void touch_by_hand() {
    std::lock_guard lock(mutex_);
    touched_at_once_ = false;
  }

  void touch() {
    std::lock_guard lock(mutex_);
    // The function is taken out before it runs, so the key counts as no longer blinking when
    // finish() wakes the waiting threads. Without a pending request, a touch does nothing.
    if (after_touch_) finish(std::exchange(after_touch_, nullptr)());
  }

  void receive(std::span<const uint8_t, report_size> report) {
    std::lock_guard lock(mutex_);
    wire::BlobReader in(report);
    uint32_t channel = in.u32();
    uint8_t command = in.u8();
    if (command & 0x80) {
      // The size is in the first report only, high byte first. Later reports have one byte after
      // the channel, which has been read as `command` by now.
      uint16_t size = uint16_t(in.u8() << 8);
      size |= in.u8();
      message_ = {channel, command, size, {}};
    }
    append(message_.data, in.rest());
    if (message_.data.size() < message_.size) return;
    // The last report is filled up to its full size, and this cuts off the filling.
    message_.data.resize(message_.size);
    handle();
  }

  std::optional<Bytes> next_report(std::chrono::milliseconds limit) {
    std::unique_lock lock(mutex_);
    if (out_.empty() && after_touch_) {
      // While the key blinks, a read waits for 20 ms at most and then gets a keep-alive report
      // instead of nothing, so the client knows that the key still waits for its user.
      limit = std::min<std::chrono::milliseconds>(limit, blink_interval);
      if (!changed_.wait_for(lock, limit, [&] { return !out_.empty(); })) {
        constexpr uint8_t user_needed[] = {2};
        send(asker_, keep_alive, user_needed);
      }
    } else {
      changed_.wait_for(lock, limit, [&] { return !out_.empty(); });
    }
    if (out_.empty()) return {};
    auto report = std::move(out_.front());
    out_.pop_front();
    return report;
  }

  // Called for each new link, so that it doesn't read answers meant for an earlier one.
  // `after_touch_` stays, and the key remains busy.
  void forget_reports() {
    std::lock_guard lock(mutex_);
    out_.clear();
  }

 private:
  struct Message {
    uint32_t channel;
    uint8_t command;
    size_t size;
    Bytes data;
  };
  struct Credential {
    std::string application;
    int algorithm;
    int64_t protection;
    wire::EvpKey key;
  };

  void send(uint32_t channel, uint8_t command, ByteView data) {
    // The first pass runs even without data, so an empty message still makes one report. The first
    // report has 7 bytes before its data, the others 5: with reports of 64 bytes, 100 bytes are
    // sent as 57 and 43.
    for (uint8_t next = 0; next == 0 || !data.empty(); ++next) {
      Bytes report;
      wire::BlobWriter out(report);
      out.u32(channel);
      if (next == 0)
        out.u8(command).u8(uint8_t(data.size() >> 8)).u8(uint8_t(data.size()));
      else
        out.u8(uint8_t(next - 1));
      auto part = data.first(std::min(data.size(), report_size - report.size()));
      data = data.subspan(part.size());
      out.bytes(part);
      // Reports have a fixed size; the rest is zeros.
      report.resize(report_size);
      out_.push_back(std::move(report));
    }
    // Wakes readers and also wait_until_blinking(false), as a blinking key stops with an answer.
    changed_.notify_all();
  }

  void finish(Bytes answer) { send(asker_, cbor, answer); }

  void handle() {
    auto& [channel, command, size, data] = message_;
    // The order of these cases matters: a new channel can be opened and the asker can cancel while
    // the key waits for a touch, but anything else is then refused as busy. Other messages that
    // fit no case get no answer.
    if (command == init) {
      // The client's own data comes back in front of the new channel's number, so it can tell its
      // answer from that to another client.
      Bytes answer = data;
      wire::BlobWriter(answer).u32(++last_channel_).u8(2).u8(1).u8(0).u8(0).u8(0x04 | 0x08);
      send(channel, init, answer);
    } else if (command == cancel) {
      if (after_touch_ && channel == asker_) {
        after_touch_ = nullptr;
        finish(refuse(cancelled));
      }
    } else if (after_touch_) {
      constexpr uint8_t busy[] = {channel_busy};
      send(channel, error, busy);
    } else if (command == cbor && !data.empty()) {
      // Set only after the busy check, since the pending answer must still go to the channel that
      // asked for it.
      asker_ = channel;
      wire::BlobReader in(ByteView(data).subspan(1));
      auto request = in.left() ? read_cbor(in) : json::value(json::object());
      answer(data[0], request.as_object());
    }
  }

  void answer(uint8_t command, const json::object& request) {
    if (command == get_info) return finish(info());
    if (command == client_pin) return finish(use_pin(request));
    if (command != make_credential && command != get_assertion) return finish(refuse(invalid_command));

    // Both commands carry the client's hash and the PIN's proof, but under different numbers.
    bool makes = command == make_credential;
    auto hash = bytes_in(request, makes ? "1" : "2"), proof = bytes_in(request, makes ? "8" : "6");
    bool verified = false;
    if (!proof.empty()) {
      // The proof is the first 16 bytes of an HMAC of the hash, under the token that use_pin()
      // hands out for the right PIN.
      auto expected = crypto::hmac_sha256(pin_token_, {hash});
      if (!std::ranges::equal(proof, std::span(expected).first(16))) return finish(refuse(pin_auth_invalid));
      verified = true;
    } else if (makes && !options_.pin.empty()) {
      // With a PIN set, making a credential needs the proof. An assertion goes on without it, just
      // not as verified, and assert_key() decides whether that is enough.
      return finish(refuse(pin_required));
    }
    uint8_t flags = verified ? user_verified : 0;
    makes ? make(request, hash, flags) : assert_key(request, hash, flags);
  }

  Bytes info() const {
    CborWriter out;
    out.map(6)
        .number(1)
        .list(1)
        .text("FIDO_2_0")
        .number(2)
        .list(1)
        .text("credProtect")
        .number(3)
        .bytes(aaguid_);
    out.number(4)
        .map(3)
        .text("rk")
        .boolean(true)
        .text("up")
        .boolean(true)
        .text("clientPin")
        .boolean(!options_.pin.empty());
    return succeed(out.number(5).number(1200).number(6).list(1).number(1));
  }

  Bytes use_pin(const json::object& request) {
    CborWriter out;
    switch (request.at("2").as_int64()) {
      case 1:
        return succeed(out.map(1).number(3).number(pin_tries_));
      case 2:
        out.map(1).number(1);
        write_cose(out, agreement_.get(), ecdh);
        return succeed(out);
      case 5: {
        if (options_.pin.empty()) return refuse(pin_not_set);
        // Checked before the PIN, so once the tries are used up even the right PIN is refused.
        // With `pin_tries` 2, two wrong PINs get `pin_invalid` and the third attempt
        // `pin_blocked`.
        if (pin_tries_ == 0) return refuse(pin_blocked);
        auto secret = shared_secret(agreement_.get(), request.at("3").as_object());
        auto right = crypto::sha256(as_bytes(options_.pin));
        // The client sends the first 16 bytes of the PIN's hash, encrypted with the shared secret.
        if (!std::ranges::equal(aes(secret, bytes_in(request, "6"), false), std::span(right).first(16))) {
          --pin_tries_;
          // The former key's secret is void after a wrong PIN; the client must ask for the new
          // public key, with subcommand 2, before it tries again.
          agreement_ = new_key(ecdh);
          return refuse(pin_invalid);
        }
        pin_tries_ = options_.pin_tries;
        return succeed(out.map(1).number(2).bytes(aes(secret, pin_token_, true)));
      }
      default:
        return refuse(invalid_command);
    }
  }

  /// Sends the answer immediately or after the touch.
  void touched(std::function<Bytes()> work) {
    if (touched_at_once_) return finish(work());
    // Nothing can be pending here, because handle() has refused such requests as busy.
    after_touch_ = std::move(work);
    changed_.notify_all();
  }

  // Makes 37 bytes: 32 of the hash, the flags and a counter of 4 bytes. All credentials share the
  // counter, which grows only when an answer is really made, not for a cancelled request.
  Bytes signed_data(std::string_view application, uint8_t flags) {
    Bytes data = to_bytes(crypto::sha256(as_bytes(application)));
    wire::BlobWriter(data).u8(flags).u32(++counter_);
    return data;
  }

  void make(const json::object& request, ByteView hash, uint8_t flags) {
    int algorithm = int(request.at("4").at(0).at("alg").as_int64());
    if (algorithm != es256 && algorithm != eddsa) return finish(refuse(unsupported_algorithm));
    auto* extensions = request.if_contains("6");
    int64_t protection = extensions ? extensions->at("credProtect").as_int64() : 0;
    Credential credential{std::string(request.at("2").at("id").as_string()), algorithm, protection,
                          new_key(algorithm)};
    // The work may run long after the request is gone, so it owns copies. The credential is stored
    // only in here, and a cancelled request leaves none behind.
    touched([this, credential = std::move(credential), hash = to_bytes(hash), flags] {
      auto handle = random_bytes(48);
      CborWriter key;
      // `has_extensions` must be set exactly when the extension map is written below. A verified
      // user and protection 3 give 0x04 | 0x01 | 0x40 | 0x80 = 0xc5, an unverified one without
      // protection 0x41.
      key.out = signed_data(credential.application, uint8_t(flags | user_present | has_credential |
                                                            (credential.protection ? has_extensions : 0)));
      append(key.out, aaguid_);
      wire::BlobWriter(key.out).u8(0).u8(uint8_t(handle.size())).bytes(handle);
      write_cose(key, credential.key.get(), credential.algorithm);
      if (credential.protection) key.map(1).text("credProtect").number(credential.protection);

      // The signature covers this data followed by the client's hash. The hash isn't part of the
      // answer, since the client has it.
      auto covered = key.out;
      append(covered, hash);
      CborWriter out;
      out.map(3).number(1).text("packed").number(2).bytes(key.out).number(3).map(2);
      out.text("alg").number(credential.algorithm).text("sig").bytes(sign(credential.key.get(), covered));
      credentials_.emplace(std::move(handle), credential);
      return succeed(out);
    });
  }

  void assert_key(const json::object& request, ByteView hash, uint8_t flags) {
    auto handle = to_bytes(bytes_in(request.at("3").at(0).as_object(), "id"));
    auto found = credentials_.find(handle);
    // A handle of another application, or one that needs a verified user, gets the same answer as
    // an unknown one.
    if (found == credentials_.end() || found->second.application != request.at("1").as_string() ||
        (found->second.protection == needs_verification && !(flags & user_verified)))
      return finish(refuse(no_credentials));

    // A client can set "up" to false to ask without a touch; it then gets its answer at once,
    // without the `user_present` flag.
    bool touch = is_set(request, "5", "up", true);
    if (touch) flags |= user_present;
    // The reference stays valid until the touch: a std::map doesn't move its entries, and none is
    // ever erased.
    auto work = [this, handle, &credential = found->second, hash = to_bytes(hash), flags] {
      auto data = signed_data(credential.application, flags), covered = data;
      append(covered, hash);
      CborWriter out;
      out.map(3).number(1).map(2).text("id").bytes(handle).text("type").text("public-key");
      return succeed(out.number(2).bytes(data).number(3).bytes(sign(credential.key.get(), covered)));
    };
    touch ? touched(std::move(work)) : finish(work());
  }

  // Must stay before `pin_tries_`, which is initialized from it. Being const, it can be read
  // without the lock, as name() does.
  const Options options_;
  const Bytes aaguid_ = random_bytes(16), pin_token_ = random_bytes(32);
  wire::EvpKey agreement_ = new_key(ecdh);
  std::map<Bytes, Credential> credentials_;  ///< by handle
  int pin_tries_ = options_.pin_tries;
  uint32_t counter_ = 0, last_channel_ = 0;

  std::mutex mutex_;
  std::condition_variable changed_;
  bool touched_at_once_ = true;
  Message message_{};
  uint32_t asker_ = 0;                  ///< the channel that is being served, or was served last
  std::function<Bytes()> after_touch_;  ///< set while the key blinks
  std::deque<Bytes> out_;
};

namespace {

class SoftwareLink final : public platform::SecurityKeyPort::Link {
 public:
  explicit SoftwareLink(std::shared_ptr<SoftwareKey::Device> device) : device_(std::move(device)) {
    device_->forget_reports();
  }
  bool write(std::span<const uint8_t, report_size> report) override {
    device_->receive(report);
    return true;
  }
  Read read(std::span<uint8_t, report_size> report, std::chrono::milliseconds limit) override {
    auto next = device_->next_report(limit);
    if (!next) return Read::nothing_yet;
    std::ranges::copy(*next, report.begin());
    return Read::report;
  }

 private:
  std::shared_ptr<SoftwareKey::Device> device_;
};

}  // namespace

SoftwareKey::SoftwareKey(Options options) : device_(std::make_shared<Device>(std::move(options))) {}
bool SoftwareKey::wait_until_blinking(bool blinking) { return device_->wait_until_blinking(blinking); }
void SoftwareKey::touch_by_hand() { device_->touch_by_hand(); }
void SoftwareKey::touch() { device_->touch(); }

SoftwareKeyPort::SoftwareKeyPort(const std::vector<SoftwareKey>& keys) {
  for (auto& key : keys) keys_.push_back(key.device_);
}

std::vector<platform::SecurityKeyPort::Device> SoftwareKeyPort::devices() {
  std::vector<Device> devices;
  // The path is the key's position, "software:0" for the first, and open() relies on the same
  // order to find the device again.
  for (auto& key : keys_) devices.push_back({"software:" + std::to_string(devices.size()), key->name()});
  return devices;
}

std::unique_ptr<platform::SecurityKeyPort::Link> SoftwareKeyPort::open(const std::string& path) {
  auto all = devices();
  auto found = std::ranges::find(all, path, &Device::path);
  if (found == all.end()) return nullptr;
  return std::make_unique<SoftwareLink>(keys_[size_t(found - all.begin())]);
}

}  // namespace vostel::test
