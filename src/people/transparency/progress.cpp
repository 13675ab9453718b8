/*
 * Seals a revision number into a base64 token and opens it again. Both directions derive the same
 * key from the data key and bind the token to the account, so they must change together.
 */
#include "people/transparency/progress.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "crypto/fields.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "crypto/seal.h"

namespace vostel::people {
namespace {

crypto::Key32 key_from(const crypto::Key32& data_key) {
  return crypto::derive_key(data_key, crypto::label::kt_progress);
}

// Passed to both seal() and open(), so a token copied from one account doesn't open for another.
std::string bound_to(std::string_view account) {
  return fmt::format("{}:{}", crypto::label::kt_progress, account);
}

}  // namespace

std::string kt_progress_seal(const crypto::Key32& data_key, std::string_view account, uint32_t revision) {
  auto sealed =
      crypto::seal(crypto::RowFields().add(revision).bytes(), key_from(data_key), bound_to(account));
  // The nonce goes in front in plain form, because opening needs it first.
  Bytes token(sealed.nonce.begin(), sealed.nonce.end());
  append(token, sealed.bytes);
  return to_base64(token);
}

std::optional<uint32_t> kt_progress_open(const crypto::Key32& data_key, std::string_view account,
                                         std::string_view token) {
  constexpr size_t nonce_length = std::tuple_size_v<crypto::Nonce>;
  auto bytes = from_base64(token);
  // first() and subspan() below require at least a full nonce.
  if (!bytes || bytes->size() < nonce_length) return {};
  ByteView view = *bytes;
  crypto::Sealed sealed{to_bytes(view.subspan(nonce_length)), *crypto::nonce_from(view.first(nonce_length))};
  auto opened = crypto::open(sealed, key_from(data_key), bound_to(account));
  if (!opened || opened->size() != sizeof(uint32_t)) return {};
  uint32_t revision = 0;
  // The first byte is the highest: 0, 0, 1, 44 gives 1 * 256 + 44 = 300.
  for (uint8_t byte : opened->view()) revision = revision << 8 | byte;
  return revision;
}

}  // namespace vostel::people
