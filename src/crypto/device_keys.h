#pragma once

#include <array>

#include "crypto/key_pairs.h"

namespace vostel::crypto {

/// The keys that protect data stored only on this device. All are derived from the device seed, so they are
/// the same after a restart and never need to be stored.
struct DeviceKeys {
  Key32 cache;  ///< encrypts the database
  Key32 device_state_mac;
  Key32 column_seal;  ///< encrypts names, profiles and snapshots inside rows
  Key32 offline_session_mac;
  Key32 remembered_session_mac;
  Key32 local_accounts;  ///< MACs of registry, local accounts and local vaults; the e-mail lookup
  Key32 local_vault;     ///< wraps the data key of vaults without a password
  Key32 known_hosts;     ///< this key and the next two are passed to SealedDocument
  Key32 agent_access;
  Key32 session_log_folder;
  std::string device_id;  ///< 32 hexadecimal digits
};

DeviceKeys derive_device_keys(const Key32& seed);

struct DeviceAttestation {
  PublicKey public_key;
  Signature signature;
};
/// Proves the identity of this device to one server for one account. Each pair of server and account gets a
/// key of its own, which never changes.
Result<DeviceAttestation> attest_device(const Key32& seed, std::string_view server_origin,
                                        std::string_view user_id, std::string_view challenge);

}  // namespace vostel::crypto
