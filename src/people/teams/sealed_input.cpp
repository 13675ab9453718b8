/*
 * Decodes the base64 ciphertext and nonce of a sealed value, and reports the actual size of an
 * unfit nonce: 16 bytes give "expected 12 bytes, got 16".
 */
#include "people/teams/sealed_input.h"

#include <fmt/format.h>

namespace vostel::people {

Result<crypto::Sealed> read_sealed(const crypto::SealedText& text, std::string_view what) {
  auto bytes = TRY(crypto::decode_base64(text.ciphertext)),
       nonce_bytes = TRY(crypto::decode_base64(text.nonce));
  if (auto nonce = crypto::nonce_from(nonce_bytes)) return crypto::Sealed{std::move(bytes), *nonce};
  return fail(fmt::format("Invalid {} nonce length: expected 12 bytes, got {}", what, nonce_bytes.size()));
}

}  // namespace vostel::people
