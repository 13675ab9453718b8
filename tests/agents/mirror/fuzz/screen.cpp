#include <algorithm>

#include "agents/mirror/plain_output.h"
#include "agents/mirror/screen.h"

// The input is the output of a malicious server. 0xFF, rows, columns changes the size in between.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vostel;
  agents::Screen screen;
  ByteView rest(data, size);
  agents::PlainOutput().convert(rest);
  while (!rest.empty()) {
    auto end = std::ranges::find(rest, 0xFF);
    screen.write({rest.begin(), end});
    rest = rest.subspan(static_cast<size_t>(end - rest.begin()));
    if (rest.size() < 3) break;
    screen.resize(rest[1], rest[2]);
    rest = rest.subspan(3);
    screen.text();
  }
  return 0;
}
