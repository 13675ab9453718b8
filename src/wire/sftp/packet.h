#pragma once

#include <memory>

#include "wire/keys/blob.h"
#include "wire/sftp/attributes.h"
#include "wire/sftp/failure.h"

/// The packets of protocol version 3 (draft-ietf-secsh-filexfer-02), written and read.
namespace vostel::wire::sftp {

inline constexpr uint32_t protocol_version = 3;

enum class Type : uint8_t {
  init = 1,
  version = 2,
  open = 3,
  close = 4,
  read = 5,
  write = 6,
  lstat = 7,
  fstat = 8,
  setstat = 9,
  fsetstat = 10,
  opendir = 11,
  readdir = 12,
  remove = 13,
  mkdir = 14,
  rmdir = 15,
  realpath = 16,
  stat = 17,
  rename = 18,
  readlink = 19,
  status = 101,
  handle = 102,
  data = 103,
  name = 104,
  attrs = 105,
  extended = 200,
  extended_reply = 201,
};

enum OpenFlags : uint32_t {
  flag_read = 0x01,
  flag_write = 0x02,
  flag_append = 0x04,
  flag_create = 0x08,
  flag_truncate = 0x10,
  flag_exclusive = 0x20,
};

/// Length, type and id, which begin every packet.
inline constexpr size_t packet_start = 9;

inline void put(BlobWriter& out, ByteView value) { out.string(value); }
inline void put(BlobWriter& out, std::string_view value) { out.string(value); }
inline void put(BlobWriter& out, uint32_t value) { out.u32(value); }
inline void put(BlobWriter& out, uint64_t value) { out.u64(value); }
void put(BlobWriter& out, const Attributes& value);

/// The most bytes that a field needs.
inline size_t room_for(ByteView value) { return value.size() + 4; }
inline size_t room_for(std::string_view value) { return value.size() + 4; }
inline size_t room_for(uint64_t) { return 8; }
inline size_t room_for(const Attributes&) { return 32; }

/// A request with these fields; `seal` must add its length and id before it is sent.
template <class... Fields>
Bytes packet_in(Bytes buffer, Type type, const Fields&... fields) {
  buffer.clear();
  buffer.reserve((packet_start + ... + room_for(fields)));
  buffer.resize(packet_start);
  buffer[4] = uint8_t(type);
  BlobWriter out(buffer);
  (put(out, fields), ...);
  return buffer;
}
template <class... Fields>
Bytes packet(Type type, const Fields&... fields) {
  return packet_in({}, type, fields...);
}
void seal(Bytes& packet, uint32_t id);

/// Bytes in a shared buffer, which they keep alive.
struct Slice {
  std::shared_ptr<const uint8_t[]> owner;
  ByteView bytes;
};

/// A packet from the server; `body` is what follows the id.
struct Packet {
  Type type;
  uint32_t id;
  Slice body;
};

/// Each returns the content of an answer, the failure that the server reports, or Kind::unexpected.
Result<void, Failure> read_ok(const Packet& packet);
Result<std::string, Failure> read_handle(const Packet& packet);
Result<Attributes, Failure> read_attributes(const Packet& packet);
Result<Slice, Failure> read_data(const Packet& packet);
Result<std::vector<Entry>, Failure> read_entries(const Packet& packet);
Result<std::string, Failure> read_one_name(const Packet& packet);
Result<FileSystem, Failure> read_file_system(const Packet& packet);

/// The body of an answer of this type, for content that the functions above don't read.
Result<BlobReader, Failure> read_body(const Packet& packet, Type type);

}  // namespace vostel::wire::sftp
