#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "base/secret.h"
#include "wire/ssh/mac.h"

namespace vostel::wire::ssh {

/// The size of the length field that begins each packet.
inline constexpr size_t length_size = 4;

/// Protects the packets of one direction. A packet (RFC 4253, section 6) is one run of bytes: its length, the
/// length of its padding, the payload, the padding, and the authentication tag.
class PacketCipher {
 public:
  /// The layout that this cipher requires.
  struct Form {
    size_t block;      ///< packets are padded to a multiple of this
    size_t head;       ///< how many bytes of a packet are needed to read its length
    size_t tag;        ///< the size of the tag
    bool pads_length;  ///< whether the length field is included in what is padded
  };

  /// A part of the payload in other memory, which is encrypted from there into its place in the packet.
  struct Insert {
    size_t at;
    ByteView bytes;
  };

  explicit PacketCipher(Form form) : form_(form) {}
  virtual ~PacketCipher() = default;
  const Form& form() const { return form_; }

  /// Encrypts a packet in place and writes its tag.
  virtual void seal(uint32_t sequence, std::span<uint8_t> packet, Insert insert) = 0;

  /// The length field of the packet whose first `form().head` bytes have arrived. Called once per packet.
  virtual uint32_t read_length(uint32_t sequence, uint8_t* packet) = 0;

  /// Checks the tag and decrypts in place what follows the length field. Returns false if the tag is wrong.
  virtual bool open(uint32_t sequence, std::span<uint8_t> packet) = 0;

 private:
  Form form_;
};

enum class Direction { out, in };

/// The secrets of one direction, each of the length that its algorithm requires.
struct DirectionKeys {
  SecretBytes iv;
  SecretBytes key;
  SecretBytes mac;
};

struct CipherAlgorithm {
  std::string_view name;
  size_t iv_size;
  size_t key_size;
  bool needs_mac;
  std::unique_ptr<PacketCipher> (*make)(Direction, const DirectionKeys&, const MacAlgorithm*);
};

/// All supported ones, best first.
std::span<const CipherAlgorithm> cipher_algorithms();

/// Leaves packets unencrypted, as before the first key exchange.
std::unique_ptr<PacketCipher> make_no_cipher();

}  // namespace vostel::wire::ssh
