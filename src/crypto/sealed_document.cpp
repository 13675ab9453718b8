/*
 * Stores a JSON value as an encrypted file and reads it back. Sealing wraps the value in an object
 * with a version, serializes and encrypts it, and puts the nonce in front. Opening undoes these
 * steps in reverse and checks the version before it hands out the contents.
 */
#include "crypto/sealed_document.h"

#include <fmt/format.h>

#include "crypto/hash.h"

namespace vostel::crypto {

SealedDocument::SealedDocument(const DocumentKind& kind, const Key32& device_key, std::string bound_to)
    : kind_(kind), key_(derive_key(device_key, kind.label)), bound_to_(std::move(bound_to)) {}

Bytes SealedDocument::seal(const json::value& contents) const {
  json::object document({{"version", kind_.version}, {kind_.member, contents}}, record::wiped_storage());
  SecureString text(json::serialize(document));
  auto sealed = crypto::seal(as_bytes(text), key_, bound_to_);
  // The layout is 12 bytes of nonce, the ciphertext, then 16 bytes of tag: 28 bytes more than the
  // JSON text.
  Bytes file = to_bytes(sealed.nonce);
  append(file, sealed.bytes);
  return file;
}

Result<json::value> SealedDocument::open(ByteView file) const {
  constexpr size_t nonce_length = std::tuple_size_v<Nonce>;
  // Guarantees the 12 bytes that the split below takes. Files of 12 to 27 bytes get past this and
  // fail in decryption, for lack of a tag.
  if (file.size() < nonce_length) return fail("too short");
  Sealed sealed{to_bytes(file.subspan(nonce_length)), *nonce_from(file.first(nonce_length))};
  auto text = crypto::open(sealed, key_, bound_to_);
  if (!text) return fail(text.error().description());

  auto document = TRY(record::parse_strict(as_text(*text), record::wiped_storage()));
  auto* object = document.if_object();
  auto* version = object ? object->if_contains("version") : nullptr;
  // The parser stores a small number such as 1 as a signed integer, so both integer types are
  // accepted, but nothing negative.
  if (!version || !(version->is_uint64() || (version->is_int64() && version->get_int64() >= 0)))
    return fail("no version");
  if (auto found = version->to_number<uint64_t>(); found != kind_.version)
    return fail(fmt::format("format {}", found));
  auto* contents = object->if_contains(kind_.member);
  if (!contents) return fail(fmt::format("no {}", kind_.member));
  return std::move(*contents);
}

}  // namespace vostel::crypto
