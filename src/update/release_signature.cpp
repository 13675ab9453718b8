/*
 * Checks a release against a signature file that holds two signatures: one over the file's digest,
 * and one over that signature together with the comment. The key is read first, then the
 * signature's four lines, and each check returns its own error, so the first one that fails
 * decides the message. The version is taken from the comment only after the second signature has
 * matched, since until then its text could be anything.
 */
#include "update/release_signature.h"

#include <fmt/format.h>
#include <sodium.h>

#include <algorithm>
#include <ranges>

#include "base/encoding.h"
#include "crypto/key_pairs.h"

namespace vostel::update {
namespace {

constexpr std::string_view trusted_comment = "trusted comment: ", version_field = "version:";

// "ED" signs the BLAKE2b-512 digest of a file. The older "Ed" signs the file itself.
constexpr std::string_view public_key_kind = "Ed", signature_kind = "ED";

// Text that isn't base64 gives no lines at all, so the callers' checks of the number of lines
// reject it too. A final newline adds an empty last line.
std::vector<std::string> lines_of(std::string_view base64) {
  std::vector<std::string> lines;
  auto text = from_base64(base64);
  for (auto line : std::views::split(text ? as_text(*text) : std::string_view(), '\n')) {
    lines.emplace_back(line.begin(), line.end());
    // A '\r' left at the end would become part of the comment and change the bytes that its
    // signature covers.
    if (lines.back().ends_with('\r')) lines.back().pop_back();
  }
  return lines;
}

/// A line with the kind, the key's number, and a key or a signature.
struct Line {
  std::string kind;
  Bytes key_number, value;

  static std::optional<Line> read(std::string_view text, size_t value_size) {
    auto bytes = from_base64(text);
    // Two bytes of kind and eight of key number come before the value, so a 32-byte key needs
    // exactly 42 bytes. The exact size also keeps the ranges below within the data.
    if (!bytes || bytes->size() != 10 + value_size) return {};
    return Line{{bytes->begin(), bytes->begin() + 2},
                {bytes->begin() + 2, bytes->begin() + 10},
                {bytes->begin() + 10, bytes->end()}};
  }
};

Bytes digest_of(ByteView file) {
  Bytes digest(crypto_generichash_BYTES_MAX);
  crypto_generichash(digest.data(), digest.size(), file.data(), file.size(), nullptr, 0);
  return digest;
}

/// The signature names the version in its trusted comment, whose fields are separated by tabs.
std::optional<std::string> signed_version(std::string_view comment) {
  // The first matching field wins: "timestamp:5", a tab and "version:1.2.3" give "1.2.3".
  for (auto part : std::views::split(comment, '\t'))
    if (std::string_view field(part); field.starts_with(version_field))
      return std::string(field.substr(version_field.size()));
  return {};
}

}  // namespace

Result<void> verify_release_signature(ByteView file, std::string_view signature, std::string_view version,
                                      std::string_view public_key) {
  auto key_lines = lines_of(public_key);
  // The first line is a comment, and the key is on the second.
  auto key = key_lines.size() < 2 ? std::nullopt : Line::read(key_lines[1], crypto::PublicKey().size());
  if (!key || key->kind != public_key_kind) return fail("This build's updater key could not be read");
  crypto::PublicKey signer;
  // Fits exactly, because the line was read with the size of this array.
  std::ranges::copy(key->value, signer.begin());

  auto lines = lines_of(signature);
  auto made = lines.size() < 4 ? std::nullopt : Line::read(lines[1], crypto::Signature().size());
  auto whole = lines.size() < 4 ? std::nullopt : from_base64(lines[3]);
  if (!made || !whole || !lines[2].starts_with(trusted_comment))
    return fail("The signature could not be read");
  // Must come before the verification, which uses the digest and so suits this kind only.
  if (made->kind != signature_kind) return fail("This type of signature is not supported");
  // Gives a clearer error than a failed verification would. The number itself proves nothing.
  if (made->key_number != key->key_number) return fail("The signature was made with another key");
  if (!crypto::verify(made->value, digest_of(file), signer))
    return fail("The signature does not match the file");

  auto comment = lines[2].substr(trusted_comment.size());
  // The second signature covers the bytes of the first, followed by the comment without its
  // prefix. This ties the two together: a comment taken from another release's signature fails
  // here.
  auto commented = made->value;
  append(commented, as_bytes(comment));
  if (!crypto::verify(*whole, commented, signer)) return fail("The signature's comment was modified");
  auto named = signed_version(comment);
  if (!named) return fail("The signature does not name a version");
  // Compares the text and not the age, so a correctly signed file of another version, older or
  // newer, is refused.
  if (*named != version) return fail(fmt::format("The signature is for version {}, not {}", *named, version));
  return {};
}

}  // namespace vostel::update
