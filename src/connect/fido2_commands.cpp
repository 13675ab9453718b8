/*
 * Lets pages list security keys, check or verify a PIN and generate an SSH key pair on a device.
 * Device work runs in functions handed to HidWorker::run, which the coroutines await. Generation
 * chooses a key type and a device, finds out whether that device has a PIN, makes the key through
 * SecurityKeyPrompts and converts the result to OpenSSH's public and private forms. The answer to
 * a PIN prompt arrives through a command of its own, matched by the prompt's id.
 */
#include "connect/fido2_commands.h"

#include <algorithm>

#include "base/encoding.h"
#include "connect/security_key_prompts.h"
#include "vault/payload.h"
#include "wire/keys/blob.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::connect {
namespace {

using Fido2Fault = platform::Fido2Error::Kind;
using platform::HidWorker;
using platform::SecurityKeys;
template <class T = void>
using Outcome = SecurityKeyPrompts::Outcome<T>;

// The path is what the other commands take as `devicePath`.
struct Fido2Device {
  std::string path, name;
};
BOOST_DESCRIBE_STRUCT(Fido2Device, (), (path, name))

enum class SecurityKeyType { sk_ed25519, sk_ecdsa };
// The texts follow the order of the enumerators. They must equal the names in `key_types`, by
// which fido2_generate_key finds the type.
constexpr std::array<std::string_view, 2> texts_of(SecurityKeyType) { return {"sk-ed25519", "sk-ecdsa"}; }

struct Fido2KeyGenOptions {
  std::optional<std::string> devicePath;  ///< by default the first one
  record::TextOf<SecurityKeyType> keyType;
  // Must start with "ssh:", which is also the value if it is absent.
  std::optional<std::string> applicationId;
  record::OrDefault<bool> resident, verifyRequired;
  std::optional<std::string> comment;
};
BOOST_DESCRIBE_STRUCT(Fido2KeyGenOptions, (),
                      (devicePath, keyType, applicationId, resident, verifyRequired, comment))

/// The data that a page needs to create a vault entry.
struct Fido2Key {
  record::TextOf<SecurityKeyType> keyType;
  std::string publicKey, fingerprint;
  std::string keyHandle;    ///< base64
  SecureString privateKey;  ///< a key file for OpenSSH, which only works with the device
  std::string applicationId;
  vault::DeviceInfo deviceInfo;
  // The first repeats what was asked for. The second is what the device reported about the new
  // key, so the two can differ.
  bool verifyRequired, pinEnforcedByKey;
};
BOOST_DESCRIBE_STRUCT(Fido2Key, (),
                      (keyType, publicKey, fingerprint, keyHandle, privateKey, applicationId, deviceInfo,
                       verifyRequired, pinEnforcedByKey))

struct KeyType {
  std::string_view name;
  SecurityKeys::Algorithm algorithm;
  wire::KeyType type;
};
// Ties a page's name for a type to the device's algorithm and to SSH's type. A type without a row
// here fails with `unsupported_algorithm`.
constexpr KeyType key_types[] = {
    {"sk-ed25519", SecurityKeys::Algorithm::ed25519, wire::KeyType::sk_ed25519},
    {"sk-ecdsa", SecurityKeys::Algorithm::ecdsa_p256, wire::KeyType::sk_ecdsa_p256},
};

/// Converts the key to SSH's form.
Result<wire::PublicKey, wire::KeyError> public_key_of(const KeyType& type, const std::string& application,
                                                      const SecurityKeys::NewKey& key, std::string comment) {
  auto& kind = wire::kind_of(type.type);
  Bytes blob, point = key.public_key;
  wire::BlobWriter writer(blob);
  // SSH fixes the order of the fields: algorithm, curve (for ECDSA only), point, application. As
  // the application is part of the blob, it also affects the fingerprint.
  writer.string(kind.algorithm);
  if (!kind.is_ed25519()) {
    writer.string(kind.curve);
    point.insert(point.begin(), 4);  // marks an uncompressed point
  }
  writer.string(point).string(application);
  return wire::PublicKey::from_blob(blob, std::move(comment));
}

/// Formats the model's id as a UUID. Returns null if it is all zeros, which means unknown.
record::Nullable<std::string> aaguid_text(ByteView aaguid) {
  // An id of any length but 16 bytes also gives null, so the dashes below always have 32 digits to
  // go between.
  if (aaguid.size() != 16 || std::ranges::count(aaguid, 0) == 16) return {};
  auto text = to_hex(aaguid);
  // Each position counts the dashes inserted before it: 13 is 8 + 1 + 4, and 18 is 13 + 1 + 4. The
  // groups become 8-4-4-4-12 digits.
  for (size_t dash : {8, 13, 18, 23}) text.insert(dash, "-");
  return text;
}

/// Returns the security keys that are plugged in.
Task<std::vector<Fido2Device>> fido2_list_devices(HidWorker& worker) {
  auto devices = co_await worker.run([](SecurityKeys& keys, std::stop_token) { return keys.devices(); });
  std::vector<Fido2Device> list;
  for (auto& device : devices) list.push_back({std::move(device.path), std::move(device.name)});
  co_return list;
}

Task<Outcome<bool>> fido2_check_pin_required(HidWorker& worker, std::string devicePath) {
  // Captures the path by value, so that the function doesn't depend on this coroutine's parameter.
  co_return co_await worker.run(
      [=](SecurityKeys& keys, std::stop_token) { return keys.has_pin(devicePath); });
}

Task<Outcome<>> fido2_verify_pin(HidWorker& worker, std::string devicePath, SecureString pin) {
  // The PIN is moved into the function, which avoids another copy of the secret here.
  co_return co_await worker.run([=, pin = std::move(pin)](SecurityKeys& keys, std::stop_token) {
    return keys.verify_pin(devicePath, pin);
  });
}

/// Without a PIN, cancels the request.
Result<void> fido2_answer_pin_prompt(SecurityKeyPrompts& prompts, std::string promptId,
                                     std::optional<SecureString> pin) {
  return prompts.answer_pin(promptId, std::move(pin));
}

/// Generates a key pair on a security key, which waits for a touch.
Task<Result<Fido2Key>> fido2_generate_key(HidWorker& worker, SecurityKeyPrompts& prompts,
                                          Fido2KeyGenOptions options) {
  auto type = std::ranges::find(key_types, options.keyType, &KeyType::name);
  if (type == std::end(key_types))
    co_return platform::fail(Fido2Fault::unsupported_algorithm, options.keyType);
  SecurityKeys::KeyWish wish{type->algorithm, options.applicationId.value_or("ssh:"), options.resident,
                             options.verifyRequired};
  // OpenSSH expects this prefix for its keys. An application such as "web:login" is refused before
  // any device is asked.
  if (!wish.application.starts_with("ssh:"))
    co_return platform::fail(Fido2Fault::application_not_allowed, wish.application);

  // Lists the devices anew, since one that a page saw earlier may have been unplugged.
  auto devices = co_await worker.run([](SecurityKeys& keys, std::stop_token) { return keys.devices(); });
  // In an empty list, begin() equals end(), so the check below covers both a missing default
  // device and an unknown path.
  auto device = options.devicePath
                    ? std::ranges::find(devices, *options.devicePath, &SecurityKeyPrompts::Device::path)
                    : devices.begin();
  if (device == devices.end()) co_return platform::fail(Fido2Fault::no_device_found);
  auto path = device->path;
  bool has_pin = CO_TRY(co_await fido2_check_pin_required(worker, path));

  // The outer lambda may refer to locals, because this coroutine stays suspended until with_pin
  // has finished. The inner one goes to the worker and takes copies. It passes on the stop token,
  // so that make_key can notice a request to stop while it waits.
  auto key = CO_TRY(co_await prompts.with_pin({}, *device, has_pin, [&](SecurityKeys::Pin pin) {
    return worker.run([=](SecurityKeys& keys, std::stop_token stop) {
      return keys.make_key(path, wish, pin, std::move(stop));
    });
  }));
  auto public_key = CO_TRY(public_key_of(*type, wish.application, key, options.comment.value_or("")));

  // OpenSSH's values.
  uint8_t flags = 0x01 | (wish.verify_required ? 0x04 : 0) | (wish.resident ? 0x20 : 0);
  // The private part holds the device's handle for the key, not the secret itself. `flags` is 0x01
  // for a plain key, and 0x25 if it is both resident and requires verification.
  auto file = wire::PrivateKeyParts::join(public_key, {key.handle, wish.application, flags}).to_openssh();
  co_return Fido2Key{
      .keyType = std::move(options.keyType),
      .publicKey = public_key.line(),
      .fingerprint = public_key.fingerprint(),
      .keyHandle = to_base64(key.handle),
      .privateKey = std::move(file),
      .applicationId = wish.application,
      .deviceInfo = {std::move(device->name), aaguid_text(key.aaguid)},
      .verifyRequired = wish.verify_required,
      .pinEnforcedByKey = key.verification_forced,
  };
}

}  // namespace

// The names in braces belong to the parameters that a page supplies, in their order; the worker
// and the prompts are not among them. Only the answer to a PIN prompt is accepted from all
// windows.
void add_fido2_commands(bridge::Commands& commands) {
  commands.add("fido2_list_devices", bridge::main_window, fido2_list_devices);
  commands.add("fido2_check_pin_required", bridge::main_window, fido2_check_pin_required, {"devicePath"});
  commands.add("fido2_verify_pin", bridge::main_window, fido2_verify_pin, {"devicePath", "pin"});
  commands.add("fido2_answer_pin_prompt", bridge::all_windows, fido2_answer_pin_prompt, {"promptId", "pin"});
  commands.add("fido2_generate_key", bridge::main_window, fido2_generate_key, {"options"});
}

}  // namespace vostel::connect
