#pragma once

#include <string.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/bytes.h"
#include "crypto/error.h"

namespace vostel::crypto {

/// A secret key or seed of 32 bytes. It is wiped when destroyed or moved from, and copied only by an explicit
/// call.
class Key32 {
 public:
  static constexpr size_t length = 32;

  static Key32 random();
  /// Copies the bytes; fails unless there are exactly 32.
  static Result<Key32, CryptoError> from(ByteView bytes);

  explicit Key32(std::span<const uint8_t, length> bytes) { std::ranges::copy(bytes, bytes_.begin()); }
  /// Moves the bytes: the source is wiped.
  explicit Key32(std::array<uint8_t, length>&& bytes) : bytes_(bytes) { wipe(bytes); }
  Key32(Key32&& other) noexcept : Key32(std::move(other.bytes_)) {}
  Key32& operator=(Key32&& other) noexcept {
    if (this != &other) {
      bytes_ = other.bytes_;
      wipe(other.bytes_);
    }
    return *this;
  }
  ~Key32() { wipe(bytes_); }

  Key32 clone() const { return Key32(std::span(bytes_)); }
  ByteView view() const { return bytes_; }
  operator ByteView() const { return bytes_; }

  /// Compares in a time that doesn't depend on where the difference is.
  friend bool operator==(const Key32& a, const Key32& b) { return equal_in_constant_time(a, b); }

 private:
  static void wipe(std::array<uint8_t, length>& bytes) { explicit_bzero(bytes.data(), length); }
  std::array<uint8_t, length> bytes_;
};

}  // namespace vostel::crypto
