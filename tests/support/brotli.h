#pragma once

#include <brotli/encode.h>

#include "base/bytes.h"

namespace vostel::test {

/// Compresses a text in the way the build compresses the front end's files.
inline std::string compressed(std::string_view text) {
  std::string out(BrotliEncoderMaxCompressedSize(text.size()), '\0');
  size_t size = out.size();
  BrotliEncoderCompress(5, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_TEXT, text.size(), as_bytes(text).data(), &size,
                        reinterpret_cast<uint8_t*>(out.data()));
  out.resize(size);
  return out;
}

}  // namespace vostel::test
