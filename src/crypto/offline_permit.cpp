/*
 * Decides whether an offline permit fits the expected account, device, expiry and data key version
 * at a given time. The plain fields are compared first, then the key and signature are decoded,
 * and last the signature is verified over the bytes that permit_signed_bytes builds. The first
 * failed check ends the run, so the order of the checks decides which reason is reported. The time
 * comes from the caller, and nothing is kept between calls.
 */
#include "crypto/offline_permit.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/text.h"
#include "crypto/fields.h"
#include "crypto/key_pairs.h"
#include "crypto/seal.h"

namespace vostel::crypto {
namespace {

std::unexpected<PermitRefusal> refused(std::string detail) {
  return std::unexpected(PermitRefusal{std::move(detail)});
}

// The length is checked before the copy, because the key has a fixed size and a longer input would
// be written past its end.
Result<PublicKey, PermitRefusal> read_key(std::string_view text) {
  auto bytes = from_base64(text);
  if (!bytes) return refused(fmt::format("Invalid offline permit public key: {}", base64_fault));
  PublicKey key;
  if (bytes->size() != key.size()) return refused("Invalid offline permit key length");
  std::ranges::copy(*bytes, key.begin());
  return key;
}

}  // namespace

Bytes permit_signed_bytes(const OfflinePermitRecord& permit) {
  // The order of the fields is part of what is signed and differs from the order in the record.
  // Reordering or adding a field makes existing signatures fail.
  return SignedFields()
      .add(permit.version, permit.userId, permit.deviceId, permit.expiresAt, permit.dekVersion,
           permit.sessionId, permit.issuedAt)
      .bytes();
}

Result<void, PermitRefusal> check_permit(const OfflinePermitRecord& permit, const PermitExpectation& expected,
                                         int64_t now_ms) {
  if (permit.version != 1)
    return refused(fmt::format("Unsupported offline permit version: {}", permit.version));
  if (permit.algorithm != "ed25519")
    return refused(fmt::format("Unsupported offline permit algorithm: {}", permit.algorithm));
  if (permit.userId != expected.userId) return refused("Offline permit user mismatch");
  if (permit.deviceId != expected.deviceId) return refused("Offline permit device mismatch");
  if (permit.expiresAt != expected.expiresAt) return refused("Offline permit expiry mismatch");
  if (permit.dekVersion != expected.dekVersion) return refused("Offline permit DEK version mismatch");
  if (trimmed(permit.sessionId).empty()) return refused("Offline permit session ID missing");
  // The moment of expiry already counts as expired: with expiresAt 5000, a now_ms of 4999 passes
  // and 5000 is refused.
  if (now_ms >= permit.expiresAt) return std::unexpected(PermitRefusal{"Offline permit expired", true});

  auto key = TRY(read_key(permit.signingPublicKey));
  // Both texts are decoded first, so this compares key bytes. A recorded key that can't be decoded
  // leads to a refusal too.
  if (expected.serverKey && TRY(read_key(*expected.serverKey)) != key)
    return refused("Offline permit not issued by this account's server");
  if (!is_signing_public_key(key))
    return refused("Invalid offline permit verifying key: not a point of the curve");
  auto signature = from_base64(permit.signature);
  if (!signature) return refused(fmt::format("Invalid offline permit signature: {}", base64_fault));
  if (signature->size() != std::tuple_size_v<Signature>)
    return refused(fmt::format("Invalid offline permit signature length: {} bytes", signature->size()));
  if (!verify(*signature, permit_signed_bytes(permit), key))
    return refused("Offline permit verification failed");
  return {};
}

}  // namespace vostel::crypto
