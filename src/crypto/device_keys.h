#pragma once

#include <array>

#include "crypto/key_pairs.h"

namespace vostel::crypto {

/// Every key that protects what stays on this device. All follow from the device seed, so a restart derives
/// the same ones and none is ever written.
struct DeviceKeys {
  Key32 cache;  ///< the database itself
  Key32 device_state_mac;
  Key32 column_seal;  ///< names, profiles and snapshots inside rows
  Key32 offline_session_mac;
  Key32 remembered_session_mac;
  Key32 local_accounts;  ///< MACs of registry, local accounts and local vaults; the e-mail lookup
  Key32 local_vault;     ///< wraps the data key of vaults without a password
  Key32 known_hosts;     ///< these three: input of SealedDocument
  Key32 agent_access;
  Key32 session_log_folder;
  std::string device_id;  ///< 32 hexadecimal digits
};

DeviceKeys derive_device_keys(const Key32& seed);

struct DeviceAttestation {
  PublicKey public_key;
  Signature signature;
};
/// Proves this device to one server for one account: each pair sees a key of its own, always the same.
Result<DeviceAttestation> attest_device(const Key32& seed, std::string_view server_origin,
                                        std::string_view user_id, std::string_view challenge);

}  // namespace vostel::crypto
