#pragma once

#include <array>
#include <optional>

#include "crypto/key_pairs.h"

/// The log's verifiable random function (ECVRF-EDWARDS25519-SHA512-TAI of RFC 9381). It determines an
/// account's position in the tree. The log can prove the position of one account without revealing the
/// others.
namespace vostel::people {

using VrfOutput = std::array<uint8_t, 64>;

/// Returns the output for this label if the proof is valid. The proof has 80 bytes.
std::optional<VrfOutput> vrf_verify(const crypto::PublicKey& log_key, ByteView label, ByteView proof);

/// Returns the encoded point for a label.
std::optional<std::array<uint8_t, 32>> vrf_encode_to_curve(const crypto::PublicKey& log_key, ByteView label);

}  // namespace vostel::people
