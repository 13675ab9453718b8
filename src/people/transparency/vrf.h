#pragma once

#include <array>
#include <optional>

#include "crypto/key_pairs.h"

/// The log's verifiable random function (ECVRF-EDWARDS25519-SHA512-TAI of RFC 9381). It hides whose keys lie
/// where in the tree, and proves the place to who asks for one account.
namespace vostel::people {

using VrfOutput = std::array<uint8_t, 64>;

/// The output for this label, if the proof is the log's; the proof has 80 bytes.
std::optional<VrfOutput> vrf_verify(const crypto::PublicKey& log_key, ByteView label, ByteView proof);

/// The point that stands for a label, encoded.
std::optional<std::array<uint8_t, 32>> vrf_encode_to_curve(const crypto::PublicKey& log_key, ByteView label);

}  // namespace vostel::people
