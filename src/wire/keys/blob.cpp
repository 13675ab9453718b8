/*
 * Reads and writes SSH's length-prefixed big-endian fields. All reads go through `bytes()`, so its
 * bounds check serves every type, and all writes append to the caller's buffer.
 */
#include "wire/keys/blob.h"

namespace vostel::wire {

ByteView BlobReader::bytes(size_t count) {
  if (count > rest_.size()) {
    ok_ = false;
    // Dropping the rest makes later fields fail too, instead of being read from the wrong
    // position, and ends loops that run while bytes are left.
    rest_ = {};
    return {};
  }
  ByteView taken = rest_.first(count);
  rest_ = rest_.subspan(count);
  return taken;
}

uint8_t BlobReader::u8() {
  ByteView b = bytes(1);
  return b.empty() ? 0 : b[0];
}

uint32_t BlobReader::u32() {
  ByteView b = bytes(4);
  return b.empty() ? 0 : uint32_t{b[0]} << 24 | uint32_t{b[1]} << 16 | uint32_t{b[2]} << 8 | b[3];
}

uint64_t BlobReader::u64() {
  // The halves are read in separate statements because C++ doesn't fix the order in which the
  // operands of `|` are evaluated.
  uint64_t high = u32();
  return high << 32 | u32();
}

ByteView BlobReader::string() { return bytes(u32()); }

ByteView BlobReader::mpint() {
  ByteView number = string();
  if (!number.empty() && number[0] >= 0x80) {
    ok_ = false;
    return {};
  }
  while (!number.empty() && number[0] == 0) number = number.subspan(1);
  return number;
}

ByteView BlobReader::rest() { return bytes(rest_.size()); }

BlobWriter& BlobWriter::u8(uint8_t value) {
  out_.push_back(value);
  return *this;
}

BlobWriter& BlobWriter::u32(uint32_t value) {
  uint8_t b[] = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
  return bytes(b);
}

BlobWriter& BlobWriter::u64(uint64_t value) { return u32(uint32_t(value >> 32)).u32(uint32_t(value)); }

BlobWriter& BlobWriter::string(ByteView value) { return u32(uint32_t(value.size())).bytes(value); }

BlobWriter& BlobWriter::bytes(ByteView value) {
  append(out_, value);
  return *this;
}

BlobWriter& BlobWriter::mpint(ByteView magnitude) {
  while (!magnitude.empty() && magnitude[0] == 0) magnitude = magnitude.subspan(1);
  // A set top bit would mean a negative number, so 0x80 is written as 00 00 00 02 00 80. Zero
  // becomes an empty string.
  bool needs_sign = !magnitude.empty() && magnitude[0] >= 0x80;
  u32(uint32_t(magnitude.size() + needs_sign));
  if (needs_sign) u8(0);
  return bytes(magnitude);
}

}  // namespace vostel::wire
