/*
 * Translates between the bodies of SFTP packets and the client's types. put() and seal() write
 * attributes and complete a request's header, while the read functions decode answers, most of
 * them through read_body(), which turns a refusal into a failure. Values are read without checking
 * each one; whole() checks the reader once, before the result is handed out.
 */
#include "wire/sftp/packet.h"

namespace vostel::wire::sftp {
namespace {

enum AttributeFlags : uint32_t {
  has_size = 0x1,
  has_owner = 0x2,
  has_permissions = 0x4,
  has_times = 0x8,
  has_extensions = 0x80000000,
};

std::unexpected<Failure> unexpected_packet() { return std::unexpected(Failure{Failure::Kind::unexpected}); }

template <class T>
Result<T, Failure> whole(const BlobReader& in, T value) {
  // Bytes left over after the value are accepted.
  if (!in.ok()) return unexpected_packet();
  return value;
}

Attributes get_attributes(BlobReader& in) {
  Attributes value;
  uint32_t flags = in.u32();
  if (flags & has_size) value.size = in.u64();
  // Braces evaluate from left to right, so the uid is read before the gid. Parentheses would not
  // guarantee that.
  if (flags & has_owner) value.owner = Attributes::Owner{in.u32(), in.u32()};
  if (flags & has_permissions) value.permissions = in.u32();
  if (flags & has_times) value.times = Attributes::Times{in.u32(), in.u32()};
  // Extensions are skipped in pairs of strings, so that the reader stands at the next entry.
  // Checking ok() ends the loop early when the count is larger than the packet can hold.
  if (flags & has_extensions)
    for (uint32_t left = in.u32(); left > 0 && in.ok(); --left) in.string(), in.string();
  return value;
}

/// The owner's name in a line of "ls -l". The protocol recommends that form but doesn't require it.
std::optional<std::string> owner_in(std::string_view line) {
  auto next_word = [&] {
    // With nothing but spaces left the search returns npos, and removing more than the line holds
    // is undefined.
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    auto word = line.substr(0, line.find(' '));
    line.remove_prefix(word.size());
    return word;
  };
  auto is_number = [](std::string_view word) { return word.find_first_not_of("0123456789") == word.npos; };
  auto mode = next_word(), links = next_word(), owner = next_word();
  // "-rw-r--r-- 1 root root 42" passes and gives "root". Something must follow the owner, which
  // also rules out lines of fewer than three words.
  bool is_listing = mode.size() >= 10 && (is_number(links) || links == "?") && !line.empty();
  if (!is_listing || is_number(owner)) return std::nullopt;
  return std::string(owner);
}

}  // namespace

// The fields must follow in the order of their flags. With only permissions set, this writes the
// flags 4 and then the mode, eight bytes in all.
void put(BlobWriter& out, const Attributes& value) {
  out.u32((value.size ? has_size : 0) | (value.owner ? has_owner : 0) |
          (value.permissions ? has_permissions : 0) | (value.times ? has_times : 0));
  if (value.size) out.u64(*value.size);
  if (value.owner) out.u32(value.owner->uid).u32(value.owner->gid);
  if (value.permissions) out.u32(*value.permissions);
  if (value.times) out.u32(value.times->accessed).u32(value.times->modified);
}

// Expects the header's nine bytes to be in place: length, type, id. The length doesn't count its
// own four bytes, so a packet of 20 bytes gets 16.
void seal(Bytes& packet, uint32_t id) {
  auto set = [&](size_t at, uint32_t value) {
    for (int i = 0; i < 4; ++i) packet[at + i] = uint8_t(value >> (24 - 8 * i));
  };
  set(0, uint32_t(packet.size() - 4));
  set(5, id);
}

Result<void, Failure> read_ok(const Packet& packet) {
  BlobReader in(packet.body.bytes);
  auto status = Status(in.u32());
  // Checked before the message is read, so that a missing message doesn't hide the status.
  if (packet.type != Type::status || !in.ok()) return unexpected_packet();
  if (status == Status::ok) return {};
  std::string message(in.text());  // some servers omit everything after the number
  return std::unexpected(Failure{Failure::Kind::status, std::move(message), status});
}

Result<BlobReader, Failure> read_body(const Packet& packet, Type type) {
  if (packet.type == type) return BlobReader(packet.body.bytes);
  // A refusal returns here. A status of ok gets past and is still unexpected, because the caller
  // needs a body.
  TRY(read_ok(packet));
  return unexpected_packet();
}

Result<std::string, Failure> read_handle(const Packet& packet) {
  auto in = TRY(read_body(packet, Type::handle));
  std::string handle(in.text());
  return whole(in, std::move(handle));
}

Result<Attributes, Failure> read_attributes(const Packet& packet) {
  auto in = TRY(read_body(packet, Type::attrs));
  auto attributes = get_attributes(in);
  return whole(in, attributes);
}

Result<Slice, Failure> read_data(const Packet& packet) {
  auto in = TRY(read_body(packet, Type::data));
  ByteView bytes = in.string();
  // Nothing is copied: the bytes point into the packet, and the slice takes its owner along.
  return whole(in, Slice{packet.body.owner, bytes});
}

Result<std::vector<Entry>, Failure> read_entries(const Packet& packet) {
  auto in = TRY(read_body(packet, Type::name));
  std::vector<Entry> entries;
  constexpr size_t smallest_entry = 12;  // two lengths and the attributes' flags
  uint32_t count = in.u32();
  // Checked before reserving memory, since the count comes from the server: with 120 bytes left,
  // 10 entries are possible and 11 are refused.
  if (count > in.left() / smallest_entry) return unexpected_packet();
  entries.reserve(count);
  while (count-- > 0) {
    std::string name(in.text());
    auto owner = owner_in(in.text());
    entries.push_back({std::move(name), get_attributes(in), std::move(owner)});
  }
  return whole(in, std::move(entries));
}

Result<std::string, Failure> read_one_name(const Packet& packet) {
  auto entries = TRY(read_entries(packet));
  // Names after the first are ignored.
  if (entries.empty()) return std::unexpected(Failure{Failure::Kind::no_file});
  return std::move(entries.front().name);
}

Result<FileSystem, Failure> read_file_system(const Packet& packet) {
  auto in = TRY(read_body(packet, Type::extended_reply));
  // Here too the braces keep the eleven numbers in the order in which they arrive.
  FileSystem value{in.u64(), in.u64(), in.u64(), in.u64(), in.u64(), in.u64(),
                   in.u64(), in.u64(), in.u64(), in.u64(), in.u64()};
  return whole(in, value);
}

}  // namespace vostel::wire::sftp
