#include "wire/web/web_address.h"

using namespace vostel;

/// Reading the result of read_web_address() again must not change it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  auto address = wire::web::read_web_address({reinterpret_cast<const char*>(data), size});
  if (!address) return 0;
  auto again = wire::web::read_web_address(address->buffer());
  if (!again || again->buffer() != address->buffer()) __builtin_trap();
  return 0;
}
