// Splits a hostile server's bytes into packets, and reads each as every kind of answer.
#include "wire/sftp/listing_guard.h"

using namespace vostel;
using namespace vostel::wire::sftp;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  // The first byte sets how many bytes arrive at a time, from 1 to 256, so packets get split at
  // varying places.
  size_t step = size_t{data[0]} + 1;
  ByteView rest(data + 1, size - 1);

  ListingGuard guard;
  // Ids that are multiples of 4 are refused here, so the loop traps if one comes out anyway. Ids
  // with remainder 1 are kept, next to a copy of their body.
  PacketReader reader(
      [&](const PacketReader::Start& start) { return start.id % 4 != 0 && guard.admits(start); });
  std::vector<std::pair<Packet, Bytes>> kept;
  while (!rest.empty()) {
    auto space = reader.space(step * 1024);
    size_t count = std::min({step, rest.size(), space.size()});
    std::copy_n(rest.begin(), count, space.begin());
    reader.filled(count);
    rest = rest.subspan(count);
    while (true) {
      // An error ends the run, an empty result asks for more bytes, and otherwise a packet is
      // ready.
      auto packet = reader.next();
      if (!packet) return 0;
      if (!*packet) break;
      if ((*packet)->id % 4 == 0) __builtin_trap();
      if ((*packet)->id % 4 == 1) kept.emplace_back(**packet, to_bytes((*packet)->body.bytes));
      (void)read_ok(**packet);
      (void)read_handle(**packet);
      (void)read_attributes(**packet);
      (void)read_data(**packet);
      (void)read_entries(**packet);
      (void)read_one_name(**packet);
      (void)read_file_system(**packet);
    }
  }
  // Packets that are kept must not change when later ones arrive.
  for (auto& [packet, copy] : kept)
    if (!std::ranges::equal(packet.body.bytes, copy)) __builtin_trap();
  return 0;
}
