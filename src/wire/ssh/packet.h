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

/// Turns payloads into packets, one behind the other in one buffer, ready for the wire.
class PacketWriter {
 public:
  PacketWriter() : cipher_(make_no_cipher()) {}

  /// Appends one packet: `head`, then `data`, which is encrypted right from where it lies.
  void add(ByteView head, ByteView data = {});
  /// Appends bytes that are no packet.
  void add_raw(ByteView bytes) { buffer_.insert(buffer_.end(), bytes.begin(), bytes.end()); }

  /// All packets made so far; the caller gives the buffer back for more, or drops it.
  using Buffer = boost::container::vector<uint8_t>;
  Buffer take(Buffer next = {});
  size_t size() const { return buffer_.size(); }

  /// From here on packets go out under new keys, and uncompressed until told otherwise.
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

/// Finds the packets in what comes from the wire and opens them where they lie.
class PacketReader {
 public:
  PacketReader() : cipher_(make_no_cipher()) {}

  /// Where to put the next bytes that come; then say how many did. Ends all views given before.
  std::span<uint8_t> room();
  void filled(size_t count);

  /// The payload of the next packet, valid until the next call of anything here. Nothing while more bytes are
  /// needed.
  Result<std::optional<ByteView>> next();

  /// The next line, before there are packets. Nothing while more bytes are needed.
  Result<std::optional<std::string>> next_line(size_t limit);

  /// From here on packets come under new keys, and uncompressed until told otherwise.
  void change_keys(std::unique_ptr<PacketCipher> cipher);
  void restart_sequence() { sequence_ = 0; }
  void start_compression() { inflater_ = std::make_unique<Inflater>(); }

  /// The number of the next packet.
  uint32_t sequence() const { return sequence_; }
  uint64_t bytes_under_these_keys() const { return bytes_; }

 private:
  ByteView here() const { return {buffer_.get() + begin_, end_ - begin_}; }

  std::unique_ptr<PacketCipher> cipher_;
  std::unique_ptr<Inflater> inflater_;
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_ = 0;
  size_t grown_ = 0;     ///< the capacity that a long transfer is worth
  size_t begin_ = 0;     ///< what hasn't been taken lies from here
  size_t end_ = 0;       ///< to here
  size_t expected_ = 0;  ///< the size of the packet at the front, once known
  uint32_t sequence_ = 0;
  uint64_t bytes_ = 0;
};

}  // namespace vostel::wire::ssh
