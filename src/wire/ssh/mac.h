#pragma once

#include <span>
#include <string_view>

#include "base/bytes.h"
#include "wire/ssh/openssl.h"

namespace vostel::wire::ssh {

struct MacAlgorithm {
  std::string_view name;
  const char* digest;
  size_t size;             ///< of the key and of the tag
  bool covers_ciphertext;  ///< "encrypt then MAC": the packet's length is sent in the clear
};

/// All supported ones, best first.
std::span<const MacAlgorithm> mac_algorithms();

/// An HMAC that keeps its key from packet to packet.
class Mac {
 public:
  static constexpr size_t largest = 64;

  Mac(const MacAlgorithm& algorithm, ByteView key);

  void begin(uint32_t sequence);
  void add(ByteView bytes);
  void finish(uint8_t* tag);
  bool finish_and_compare(ByteView tag);

  const MacAlgorithm& algorithm() const { return algorithm_; }

 private:
  const MacAlgorithm& algorithm_;
  MacContext context_;
};

}  // namespace vostel::wire::ssh
