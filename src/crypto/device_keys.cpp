/*
 * Derives separate keys from one device seed through HKDF, each under its own label, and signs
 * server challenges with a key from the same seed. The storage keys come from a root that joins
 * the seed with a pepper computed from labels alone, while the attestation key is derived from the
 * seed directly. Nothing is kept between calls.
 */
#include "crypto/device_keys.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/secret.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::crypto {

DeviceKeys derive_device_keys(const Key32& seed) {
  Key32 pepper = derive_key(as_bytes(label::pepper_input), label::pepper, as_bytes(label::pepper_salt));
  Bytes joined;
  // With room for all 64 bytes, appending need not reallocate and leave a copy of the seed in
  // freed memory.
  joined.reserve(2 * Key32::length);
  append(joined, seed);
  append(joined, pepper);
  SecretBytes root(std::move(joined));

  auto key = [&](std::string_view purpose) {
    return derive_key(root, purpose, as_bytes(label::device_root_salt));
  };
  return {
      .cache = key(label::cache_key),
      .device_state_mac = key(label::device_state_key),
      .column_seal = key(label::column_key),
      .offline_session_mac = key(label::offline_session_key),
      .remembered_session_mac = key(label::remembered_session_key),
      .local_accounts = key(label::local_accounts_key),
      .local_vault = key(label::local_vault_key),
      .known_hosts = key(label::known_hosts_key),
      .agent_access = key(label::agent_access_key),
      .session_log_folder = key(label::session_log_folder_key),
      .device_id = to_hex(key(label::device_id).view().first(16)),
  };
}

Result<DeviceAttestation> attest_device(const Key32& seed, std::string_view server_origin,
                                        std::string_view user_id, std::string_view challenge) {
  // With a "|" allowed, origin "a|b" with user "c" and origin "a" with user "b|c" would derive the
  // same key.
  auto is_plain = [](std::string_view text) { return !text.empty() && !text.contains('|'); };
  if (challenge.empty() || challenge.size() > 200) return fail("Not a device challenge");
  if (!is_plain(server_origin) || !is_plain(user_id))
    return fail("A device key needs a plain server and account");
  SigningKey identity(derive_key(seed, fmt::format("device-identity|{}|{}", server_origin, user_id),
                                 as_bytes(label::device_identity)));
  return DeviceAttestation{
      identity.public_key(),
      identity.sign(as_bytes(fmt::format("{}{}", label::device_attestation, challenge)))};
}

}  // namespace vostel::crypto
