#pragma once

#include <functional>

#include "wire/sftp/packet.h"

namespace vostel::wire::sftp {

/// Splits a server's bytes into packets. It asks whether a packet is wanted as soon as its start has arrived,
/// so that unwanted ones never use memory.
class PacketReader {
 public:
  static constexpr uint32_t largest_packet = 4 * 1024 * 1024;
  static constexpr uint32_t longest_handle = 256;  ///< the protocol's own limit

  struct Start {
    uint32_t length;  ///< of all that follows the length itself
    Type type;
    uint32_t id;
    uint32_t names;  ///< the number that a name packet announces; otherwise 0
  };

  explicit PacketReader(std::function<bool(const Start&)> wanted) : wanted_(std::move(wanted)) {}

  /// Where to put the next bytes. The more are `expected`, the larger it is.
  std::span<uint8_t> space(size_t expected);
  /// Reports how many bytes were put there.
  void filled(size_t count) { end_ += count; }

  /// The next whole packet, if there is one. An error is a sentence that says how the server broke the
  /// protocol; nothing after it can be read.
  Result<std::optional<Packet>, std::string> next();

 private:
  size_t unread() const { return end_ - begin_; }
  Result<std::optional<Start>, std::string> read_start() const;

  /// A block of this size in which no packet is in use any more.
  std::shared_ptr<uint8_t[]> free_block(size_t size);

  std::function<bool(const Start&)> wanted_;
  std::vector<std::shared_ptr<uint8_t[]>> busy_blocks_;  ///< reused while much data arrives
  std::shared_ptr<uint8_t[]> block_;
  size_t block_size_ = 0, begin_ = 0, end_ = 0;
  size_t packet_size_ = 0;  ///< of a wanted packet that has begun to arrive
  size_t to_drop_ = 0;      ///< what is left of an unwanted one
};

}  // namespace vostel::wire::sftp
