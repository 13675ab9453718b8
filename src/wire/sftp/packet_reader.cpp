/*
 * Cuts a byte stream into packets without copying their bodies. The caller writes into what
 * space() returns, reports the count to filled(), then calls next() until it yields nothing. The
 * bytes of block_ from begin_ to end_ are unread. A packet shares ownership of its block, so a
 * block is filled from its start again only when no packet holds it.
 */
#include "wire/sftp/packet_reader.h"

#include <atomic>
#include <cstring>

namespace vostel::wire::sftp {
namespace {

constexpr size_t resting_block = 16 * 1024;
constexpr size_t busy_block = 512 * 1024;
constexpr size_t smallest_space = 4 * 1024;

}  // namespace

std::span<uint8_t> PacketReader::space(size_t expected) {
  size_t size = std::max(packet_size_, expected > resting_block ? busy_block : resting_block);
  // A block is replaced once its part from begin_ on can't hold the packet under way or at least 4
  // KiB. The first call has no block and a size of 0, so it ends up here too.
  bool full = begin_ + std::max(packet_size_, smallest_space) > block_size_;
  bool oversized = unread() == 0 && block_size_ > size;
  if (full || oversized) {
    // free_block() runs while block_ still holds the old block, whose use count is thus above one,
    // so the copy below never has the same block on both sides.
    auto old = std::exchange(block_, free_block(size));
    block_size_ = size;
    if (unread() > 0) std::memcpy(block_.get(), old.get() + begin_, unread());
    end_ = unread();
    begin_ = 0;
  }
  return {block_.get() + end_, block_size_ - end_};
}

std::shared_ptr<uint8_t[]> PacketReader::free_block(size_t size) {
  if (size == resting_block) busy_blocks_.clear();
  if (size != busy_block) return std::make_shared_for_overwrite<uint8_t[]>(size);
  for (auto& block : busy_blocks_) {
    if (block.use_count() > 1) continue;
    std::atomic_thread_fence(std::memory_order_acquire);  // its last user may have been another thread
    return block;
  }
  return busy_blocks_.emplace_back(std::make_shared_for_overwrite<uint8_t[]>(size));
}

Result<std::optional<Packet>, std::string> PacketReader::next() {
  while (true) {
    size_t dropped = std::min(to_drop_, unread());
    begin_ += dropped;
    to_drop_ -= dropped;

    if (packet_size_ == 0) {
      auto start = TRY(read_start());
      if (!start) return std::nullopt;
      size_t size = size_t{start->length} + 4;
      if (!wanted_(*start)) {
        to_drop_ = size;
        continue;
      }
      packet_size_ = size;
    }
    if (unread() < packet_size_) return std::nullopt;

    ByteView whole(block_.get() + begin_, packet_size_);
    begin_ += std::exchange(packet_size_, 0);
    BlobReader id(whole.subspan(5));
    return Packet{Type(whole[4]), id.u32(), Slice{block_, whole.subspan(packet_start)}};
  }
}

Result<std::optional<PacketReader::Start>, std::string> PacketReader::read_start() const {
  BlobReader in({block_.get() + begin_, unread()});
  Start start{in.u32(), Type(in.u8()), in.u32()};
  if (unread() < 4) return std::nullopt;
  if (start.length > largest_packet)
    return std::unexpected(fmt::format("SFTP server sent a {} byte packet, more than the {} allowed",
                                       start.length, largest_packet));
  if (start.length < packet_start - 4)
    return std::unexpected(fmt::format("SFTP server sent a {} byte packet, too short", start.length));
  if (!in.ok()) return std::nullopt;
  // The length counts type, id and the handle's own length field, 9 bytes together, so a handle of
  // 256 bytes gives 265 and still passes.
  if (start.type == Type::handle && start.length > packet_start + longest_handle)
    return std::unexpected(
        fmt::format("SFTP server sent a handle longer than the {} bytes allowed", longest_handle));
  if (start.type == Type::name && start.length >= packet_start) {
    start.names = in.u32();
    if (!in.ok()) return std::nullopt;
  }
  return start;
}

}  // namespace vostel::wire::sftp
