#include "base/encoding.h"
#include "update/manifest.h"
#include "update/release_signature.h"

using namespace vostel;

/// Texts from the release service and from pages.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  ByteView input(data, size);
  auto manifest = update::deserialize_release_manifest(as_text(input));
  if (manifest && manifest->version.find('/') != std::string::npos) __builtin_trap();

  std::string key = "a comment\n" + to_base64(Bytes(42, 'E')) + "\n";
  key.replace(10, 4, "RWRF");  // begins with "Ed", as keys do
  if (update::verify_release_signature({}, to_base64(input), "1.0.0", to_base64(as_bytes(key))))
    __builtin_trap();
  return 0;
}
