/*
 * Checks proofs of the verifiable random function and computes its output. vrf_verify splits a
 * proof into a point, a challenge and a scalar, maps the label to a curve point, and recomputes
 * the two points that the prover had hashed. The proof holds only if hashing them gives the same
 * challenge again. The helpers return nothing if libsodium refuses an input, which ends the
 * verification, whereas vrf_encode_to_curve goes on to its next attempt.
 */
#include "people/transparency/vrf.h"

#include <sodium.h>

namespace vostel::people {
namespace {

using Point = std::array<uint8_t, crypto_core_ed25519_BYTES>;
using Scalar = std::array<uint8_t, crypto_core_ed25519_SCALARBYTES>;

constexpr uint8_t suite = 3;  // ECVRF-EDWARDS25519-SHA512-TAI in RFC 9381
enum Purpose : uint8_t { encode_to_curve = 1, challenge = 2, output = 3 };
constexpr Point identity{1};

std::array<uint8_t, 64> hash(Purpose purpose, std::initializer_list<ByteView> parts) {
  const uint8_t begin[] = {suite, purpose}, end[] = {0};
  crypto_hash_sha512_state state;
  crypto_hash_sha512_init(&state);
  crypto_hash_sha512_update(&state, begin, sizeof begin);
  for (auto part : parts) crypto_hash_sha512_update(&state, part.data(), part.size());
  crypto_hash_sha512_update(&state, end, sizeof end);
  std::array<uint8_t, 64> digest;
  crypto_hash_sha512_final(&state, digest.data());
  return digest;
}

std::optional<Point> sum(const Point& a, const Point& b) {
  Point result;
  if (crypto_core_ed25519_add(result.data(), a.data(), b.data()) != 0) return {};
  return result;
}

std::optional<Point> difference(const Point& a, const Point& b) {
  Point result;
  if (crypto_core_ed25519_sub(result.data(), a.data(), b.data()) != 0) return {};
  return result;
}

/// Returns eight times the point. Uses three additions, since the scalar multiplication accepts only points
/// of the main subgroup.
std::optional<Point> without_cofactor(const Point& point) {
  auto twice = [](const Point& point) { return sum(point, point); };
  return twice(point).and_then(twice).and_then(twice);
}

/// Rejects points that aren't canonical or not in the main subgroup. Honest keys and proofs contain none.
std::optional<Point> product(const Scalar& scalar, const Point& point) {
  Point result;
  if (crypto_scalarmult_ed25519_noclamp(result.data(), scalar.data(), point.data()) != 0) return {};
  return result;
}

std::optional<Point> base_product(const Scalar& scalar) {
  Point result;
  if (crypto_scalarmult_ed25519_base_noclamp(result.data(), scalar.data()) != 0) return {};
  return result;
}

bool is_canonical(const Scalar& scalar) {
  // Scalars are little-endian, so the zeros behind the 32 bytes keep the value. Reducing leaves it
  // unchanged only if it is below the group's order. Otherwise s and s plus the order would both
  // pass, and one proof would have two forms.
  std::array<uint8_t, crypto_core_ed25519_NONREDUCEDSCALARBYTES> wide{};
  std::ranges::copy(scalar, wide.begin());
  Scalar reduced;
  crypto_core_ed25519_scalar_reduce(reduced.data(), wide.data());
  return reduced == scalar;
}

}  // namespace

std::optional<Point> vrf_encode_to_curve(const crypto::PublicKey& log_key, ByteView label) {
  for (int attempt = 0; attempt < 256; ++attempt) {
    const uint8_t counter[] = {static_cast<uint8_t>(attempt)};
    Point candidate;
    std::ranges::copy_n(hash(encode_to_curve, {log_key, label, counter}).begin(), candidate.size(),
                        candidate.begin());
    // Adding the neutral element decodes and encodes the candidate again. About half of all hashes
    // are no point, so a second or third attempt is normal.
    if (sum(candidate, identity) != candidate) continue;  // not a point, or not in its canonical encoding
    auto point = without_cofactor(candidate);
    // A candidate of small order becomes the neutral element when multiplied by eight, and must
    // not be used.
    if (point && *point != identity) return point;
  }
  return {};
}

std::optional<VrfOutput> vrf_verify(const crypto::PublicKey& log_key, ByteView label, ByteView proof) {
  constexpr size_t challenge_length = 16;
  if (proof.size() != 80 || !crypto_core_ed25519_is_valid_point(log_key.data())) return {};
  Point gamma;
  // The challenge fills only the lower 16 bytes of its scalar, so the upper ones must be zero.
  Scalar c{}, s;
  std::ranges::copy(proof.first(gamma.size()), gamma.begin());
  std::ranges::copy(proof.subspan(gamma.size(), challenge_length), c.begin());
  std::ranges::copy(proof.last(s.size()), s.begin());
  if (!is_canonical(s)) return {};

  auto h = vrf_encode_to_curve(log_key, label);
  if (!h) return {};
  auto s_b = base_product(s), c_y = product(c, log_key), s_h = product(s, *h), c_gamma = product(c, gamma);
  if (!s_b || !c_y || !s_h || !c_gamma) return {};
  // An honest prover with the secret x and the nonce k sends s = k + c·x, so both differences
  // leave k times a point. With k = 5, c = 2 and x = 3, s is 11 and u is 11B - 6B = 5B.
  auto u = difference(*s_b, *c_y), v = difference(*s_h, *c_gamma);
  if (!u || !v) return {};
  auto expected = hash(challenge, {log_key, *h, gamma, *u, *v});
  if (!std::equal(c.begin(), c.begin() + challenge_length, expected.begin())) return {};
  // This can't throw, since product has already accepted gamma as a valid point.
  return hash(output, {without_cofactor(gamma).value()});
}

}  // namespace vostel::people
