#pragma once

#include <optional>
#include <string_view>

#include "base/bytes.h"

namespace vostel::wire {

/// Reads SSH's binary forms (RFC 4251, section 5) from untrusted bytes. A read past the end returns zeros or
/// an empty view and is remembered: read a whole message, then check `ok()` or `at_end()` once.
class BlobReader {
 public:
  explicit BlobReader(ByteView bytes) : rest_(bytes) {}

  uint8_t u8();
  uint32_t u32();
  uint64_t u64();
  bool boolean() { return u8() != 0; }
  ByteView string();  ///< a view into the reader's bytes
  std::string_view text() { return as_text(string()); }
  ByteView mpint();              ///< a number's magnitude without leading zeros; a negative one is an error
  ByteView bytes(size_t count);  ///< without a length in front
  ByteView rest();               ///< all that is left
  size_t left() const { return rest_.size(); }

  bool ok() const { return ok_; }
  bool at_end() const { return ok_ && rest_.empty(); }

 private:
  ByteView rest_;
  bool ok_ = true;
};

/// Writes SSH's binary forms to the end of a buffer.
class BlobWriter {
 public:
  explicit BlobWriter(Bytes& out) : out_(out) {}

  BlobWriter& u8(uint8_t value);
  BlobWriter& u32(uint32_t value);
  BlobWriter& u64(uint64_t value);
  BlobWriter& boolean(bool value) { return u8(value ? 1 : 0); }
  BlobWriter& string(ByteView bytes);
  BlobWriter& string(std::string_view text) { return string(as_bytes(text)); }
  BlobWriter& bytes(ByteView bytes);      ///< without a length in front
  BlobWriter& mpint(ByteView magnitude);  ///< a positive number, big-endian, any leading zeros

 private:
  Bytes& out_;
};

}  // namespace vostel::wire
