#include <cstring>

#include "wire/ssh/packet.h"

using namespace vostel;
using namespace vostel::wire::ssh;

/// The first two bytes choose the cipher, whether packets are compressed, and how many bytes arrive at a
/// time.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  ByteView input(data + 2, size - 2);
  PacketReader reader;
  if (size_t choice = data[0] % 32; choice < cipher_algorithms().size()) {
    const auto& cipher = cipher_algorithms()[choice];
    const auto& mac = mac_algorithms()[data[0] / 32 % mac_algorithms().size()];
    DirectionKeys keys{SecretBytes(Bytes(cipher.iv_size)), SecretBytes(Bytes(cipher.key_size)),
                       SecretBytes(Bytes(mac.size))};
    reader.change_keys(cipher.make(Direction::in, keys, &mac));
  } else if (data[0] & 1) {
    reader.start_compression();
  }
  size_t step = 1 + data[1] * 8;
  while (!input.empty()) {
    auto room = reader.room();
    size_t count = std::min({room.size(), input.size(), step});
    std::memcpy(room.data(), input.data(), count);
    reader.filled(count);
    input = input.subspan(count);
    for (;;) {
      auto message = reader.next();
      if (!message) return 0;
      if (!*message) break;
      if ((*message)->empty()) __builtin_trap();
      volatile uint8_t last = (*message)->back();  // the whole message must be readable memory
      (void)last;
    }
  }
  return 0;
}
