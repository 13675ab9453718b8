/*
 * Makes test keys from one repeated byte, so results can be reproduced.
 */
#pragma once

#include "crypto/key32.h"

namespace vostel::crypto {

inline Key32 filled(uint8_t byte) {
  std::array<uint8_t, Key32::length> bytes;
  bytes.fill(byte);
  return Key32(std::move(bytes));
}

}  // namespace vostel::crypto
