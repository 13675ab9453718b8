/*
 * Turns payloads into encrypted packets and received bytes back into payloads. The writer
 * compresses if asked to, pads, and encrypts each packet at the end of its buffer. The reader's
 * caller fills room(), reports the count to filled(), then calls next() until it returns nothing.
 * Each side counts its packets in `sequence_`, which goes into the cipher, so both ends must agree
 * on it.
 */
#include "wire/ssh/packet.h"

#include <cstring>

namespace vostel::wire::ssh {
namespace {

constexpr size_t least_padding = 4;  // RFC 4253 requires it

/// An idle connection's buffer has this size. It grows while reads fill it.
constexpr size_t least_capacity = 8 * 1024;
constexpr size_t most_capacity = 512 * 1024;
/// A read of fewer bytes isn't part of a long transfer, so the buffer may shrink again.
constexpr size_t small_read = 2 * 1024;
/// If less than this is free, the buffer's content is moved to its front.
constexpr size_t least_read = 16 * 1024;

std::unexpected<Error> broken(std::string_view what) {
  return fail(Error::Kind::protocol, fmt::format("The server sent {}", what));
}

}  // namespace

void PacketWriter::add(ByteView head, ByteView data) {
  if (!deflater_) return seal(head, data);
  compressed_.clear();
  // The flag is true for the last part only, so `head` gets it just when no `data` follows.
  deflater_->add(head, data.empty(), compressed_);
  if (!data.empty()) deflater_->add(data, true, compressed_);
  seal(compressed_, {});
}

void PacketWriter::seal(ByteView head, ByteView data) {
  const PacketCipher::Form& form = cipher_->form();
  size_t payload = head.size() + data.size();
  size_t filled = (form.pads_length ? length_size : 0) + 1 + payload;
  // With blocks of 16, a counted length field and a payload of 10, `filled` is 4 + 1 + 10 = 15.
  // One byte of padding would be too few, so it becomes 17 and the total 32.
  size_t padding = form.block - filled % form.block;
  if (padding < least_padding) padding += form.block;
  size_t length = 1 + payload + padding;
  size_t size = length_size + length + form.tag;

  size_t start = buffer_.size();
  buffer_.resize(start + size, boost::container::default_init);
  std::span<uint8_t> packet(buffer_.data() + start, size);
  for (size_t i = 0; i < length_size; ++i) packet[i] = uint8_t(length >> (24 - 8 * i));
  packet[length_size] = uint8_t(padding);
  std::copy(head.begin(), head.end(), packet.begin() + length_size + 1);
  // Random padding would add no security with these ciphers.
  std::memset(packet.data() + length_size + 1 + payload, 0, padding);
  // `data` isn't in the buffer yet: the cipher gets its source and the place where it belongs.
  cipher_->seal(sequence_++, packet, {.at = length_size + 1 + head.size(), .bytes = data});
  bytes_ += size;
}

PacketWriter::Buffer PacketWriter::take(Buffer next) {
  next.clear();
  return std::exchange(buffer_, std::move(next));
}

void PacketWriter::change_keys(std::unique_ptr<PacketCipher> cipher) {
  cipher_ = std::move(cipher);
  deflater_.reset();
  bytes_ = 0;
}

void PacketReader::filled(size_t count) {
  end_ += count;
  // A read that reaches the buffer's end suggests that more is waiting. The capacity can thus go
  // from 8 to 32, 128 and 512 KiB.
  if (end_ == capacity_) grown_ = std::min(4 * capacity_, most_capacity);
  if (count < small_read) grown_ = 0;
}

std::span<uint8_t> PacketReader::room() {
  size_t left = end_ - begin_;
  size_t capacity = std::max({least_capacity, grown_, expected_});
  // Growing is possible at any time, shrinking only when no unread bytes are left.
  if (capacity_ < capacity || (left == 0 && capacity_ > capacity)) {
    auto other = std::make_unique_for_overwrite<uint8_t[]>(capacity);
    if (left) std::memcpy(other.get(), buffer_.get() + begin_, left);
    buffer_ = std::move(other);
    capacity_ = capacity;
    begin_ = 0;
  } else if (left == 0) {
    begin_ = 0;
  } else if (begin_ + std::max(expected_, left + least_read) > capacity_) {
    std::memmove(buffer_.get(), buffer_.get() + begin_, left);
    begin_ = 0;
  }
  end_ = begin_ + left;
  return {buffer_.get() + end_, capacity_ - end_};
}

Result<std::optional<ByteView>> PacketReader::next() {
  const PacketCipher::Form& form = cipher_->form();
  // The size is remembered between calls, so the length is read only once for each packet, even if
  // its bytes arrive in many pieces.
  if (expected_ == 0) {
    if (here().size() < form.head) return std::nullopt;
    size_t length = cipher_->read_length(sequence_, buffer_.get() + begin_);
    size_t padded = length + (form.pads_length ? length_size : 0);
    // The least is 6: the padding's length, one byte of payload and 4 of padding. This check must
    // come before `expected_` is set, because room() allocates that much.
    if (length < 2 + least_padding || length > largest_packet || padded % form.block != 0)
      return broken("a packet with an invalid length");
    expected_ = length_size + length + form.tag;
  }
  if (here().size() < expected_) return std::nullopt;

  std::span<uint8_t> packet(buffer_.get() + begin_, expected_);
  if (!cipher_->open(sequence_, packet)) return broken("a corrupted packet");
  begin_ += expected_;
  bytes_ += expected_;
  ++sequence_;
  size_t body = expected_ - length_size - form.tag;
  expected_ = 0;

  size_t padding = packet[length_size];
  // `body` includes the byte that holds the padding's length. If it is 12, a padding of 10 leaves
  // one byte of payload, and 11 leaves none.
  if (padding < least_padding || padding + 2 > body) return broken("an empty packet");
  ByteView payload = packet.subspan(length_size + 1, body - 1 - padding);
  if (!inflater_) return payload;
  auto inflated = inflater_->inflate(payload, largest_packet);
  if (!inflated || inflated->empty()) return broken("a message that could not be decompressed");
  return *inflated;
}

Result<std::optional<std::string>> PacketReader::next_line(size_t limit) {
  std::string_view text = as_text(here());
  size_t end = text.find('\n');
  // Without a line end, the bytes so far are measured, so an endless line fails early too.
  if (std::min(end, text.size()) > limit) return broken("an identification line that is too long");
  if (end == text.npos) return std::nullopt;
  begin_ += end + 1;
  text = text.substr(0, end);
  if (text.ends_with('\r')) text.remove_suffix(1);
  return std::string(text);
}

void PacketReader::change_keys(std::unique_ptr<PacketCipher> cipher) {
  cipher_ = std::move(cipher);
  inflater_.reset();
  bytes_ = 0;
}

}  // namespace vostel::wire::ssh
