#include "connect/security_key.h"

#include <fmt/format.h>

#include <optional>

#include "platform/fido2_error.h"
#include "wire/keys/blob.h"

namespace vostel::connect {
namespace {

using Fido2Fault = platform::Fido2Error::Kind;

/// Reads the subset of DER that ECDSA signatures use.
struct Der {
  ByteView rest;

  /// Returns the next value's content; nothing if it is truncated, or if its length needs more than one byte.
  std::optional<ByteView> next(uint8_t& tag) {
    if (rest.size() < 2) return {};
    tag = rest[0];
    size_t length = rest[1], header = 2;
    if (length >= 0x80) {
      if (length != 0x81 || rest.size() < 3) return {};
      length = rest[2];
      header = 3;
    }
    if (length > rest.size() - header) return {};
    auto content = rest.subspan(header, length);
    rest = rest.subspan(header + length);
    return content;
  }
};

/// Returns a number of a P-256 signature without leading zeros; nothing if it isn't valid.
std::optional<ByteView> magnitude(ByteView number) {
  if (number.empty() || number[0] & 0x80) return {};
  while (!number.empty() && number[0] == 0) number = number.subspan(1);
  if (number.empty() || number.size() > 32) return {};
  return number;
}

Result<Bytes, std::string_view> read_ecdsa(ByteView signature) {
  using Bad = std::unexpected<std::string_view>;
  constexpr uint8_t sequence = 0x30, integer = 0x02;
  uint8_t tag, r_tag, s_tag;
  Der outer{signature};
  auto content = outer.next(tag);
  if (!content) return Bad("unreadable sequence");
  if (tag != sequence || !outer.rest.empty()) return Bad("not a single SEQUENCE");
  Der numbers{*content};
  auto r = numbers.next(r_tag);
  if (!r) return Bad("unreadable r");
  auto s = numbers.next(s_tag);
  if (!s) return Bad("unreadable s");
  if (r_tag != integer || s_tag != integer || !numbers.rest.empty()) return Bad("not two INTEGERs");
  r = magnitude(*r);
  s = magnitude(*s);
  if (!r || !s) return Bad("integer out of range");
  Bytes both;
  wire::BlobWriter(both).mpint(*r).mpint(*s);
  return both;
}

}  // namespace

Result<Bytes> convert_sk_signature(std::string_view algorithm, const SecurityKeySignature& signature) {
  Bytes inner;
  if (algorithm == "sk-ssh-ed25519@openssh.com") {
    inner = signature.signature;
    if (inner.size() != 64)
      return platform::fail(
          Fido2Fault::signing_failed,
          fmt::format("an Ed25519 signature is 64 bytes, the key returned {}", inner.size()));
  } else if (algorithm == "sk-ecdsa-sha2-nistp256@openssh.com") {
    auto numbers = read_ecdsa(signature.signature);
    if (!numbers)
      return platform::fail(Fido2Fault::signing_failed,
                            fmt::format("invalid DER signature: {}", numbers.error()));
    inner = std::move(*numbers);
  } else {
    return platform::fail(Fido2Fault::unsupported_algorithm, std::string(algorithm));
  }
  Bytes blob;
  wire::BlobWriter(blob).string(algorithm).string(inner).u8(signature.flags).u32(signature.counter);
  return blob;
}

}  // namespace vostel::connect
