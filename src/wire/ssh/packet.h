#pragma once

#include <boost/container/vector.hpp>
#include <memory>
#include <optional>
#include <string>

#include "wire/keys/blob.h"
#include "wire/ssh/cipher.h"
#include "wire/ssh/compression.h"
#include "wire/ssh/error.h"

namespace vostel::wire::ssh {

/// No packet may be longer than this, whatever its length field says.
constexpr size_t largest_packet = 256 * 1024;

/// Turns payloads into packets, one after the other in one buffer, ready to be sent.
class PacketWriter {
 public:
  PacketWriter() : cipher_(make_no_cipher()) {}

  /// Appends one packet: `head`, then `data`, which is encrypted directly from the caller's memory.
  void add(ByteView head, ByteView data = {});
  /// Appends bytes outside of any packet.
  void add_raw(ByteView bytes) { buffer_.insert(buffer_.end(), bytes.begin(), bytes.end()); }

  /// Returns all packets so far. The caller may pass the buffer back later, so that it is reused.
  using Buffer = boost::container::vector<uint8_t>;
  Buffer take(Buffer next = {});
  size_t size() const { return buffer_.size(); }

  /// From here on, packets are encrypted with the new keys, and uncompressed until start_compression() is
  /// called.
  void change_keys(std::unique_ptr<PacketCipher> cipher);
  void restart_sequence() { sequence_ = 0; }
  void start_compression() { deflater_ = std::make_unique<Deflater>(); }

  uint64_t bytes_under_these_keys() const { return bytes_; }

 private:
  void seal(ByteView head, ByteView data);

  std::unique_ptr<PacketCipher> cipher_;
  std::unique_ptr<Deflater> deflater_;
  Bytes compressed_;
  Buffer buffer_;
  uint32_t sequence_ = 0;
  uint64_t bytes_ = 0;
};

/// Finds the packets in the received bytes and decrypts them in place.
class PacketReader {
 public:
  PacketReader() : cipher_(make_no_cipher()) {}

  /// Where to put the next received bytes; then pass their number to filled(). Invalidates all views returned
  /// before.
  std::span<uint8_t> room();
  void filled(size_t count);

  /// The payload of the next packet, valid until the next call of any function here. Returns nothing while
  /// more bytes are needed.
  Result<std::optional<ByteView>> next();

  /// The next line, for the time before the first packet. Returns nothing while more bytes are needed.
  Result<std::optional<std::string>> next_line(size_t limit);

  /// From here on, packets are decrypted with the new keys, and uncompressed until start_compression() is
  /// called.
  void change_keys(std::unique_ptr<PacketCipher> cipher);
  void restart_sequence() { sequence_ = 0; }
  void start_compression() { inflater_ = std::make_unique<Inflater>(); }

  /// The next packet's sequence number.
  uint32_t sequence() const { return sequence_; }
  uint64_t bytes_under_these_keys() const { return bytes_; }

 private:
  ByteView here() const { return {buffer_.get() + begin_, end_ - begin_}; }

  std::unique_ptr<PacketCipher> cipher_;
  std::unique_ptr<Inflater> inflater_;
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_ = 0;
  size_t grown_ = 0;     ///< the capacity wanted during a long transfer
  size_t begin_ = 0;     ///< unread bytes start here
  size_t end_ = 0;       ///< and end here
  size_t expected_ = 0;  ///< the size of the packet at the front, once known
  uint32_t sequence_ = 0;
  uint64_t bytes_ = 0;
};

}  // namespace vostel::wire::ssh
