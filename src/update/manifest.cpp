/*
 * Ties downloaded files to the publisher's signature. A manifest is kept as its exact signed text
 * with signature and key id, because the signature covers those bytes and is checked again on each
 * load before the text is parsed. store_verified_manifest checks no signature itself, so
 * verify_manifest_signature has to succeed first. verify_release_manifest looks a digest up in the
 * kept manifest, and verify_artifact_sha256 compares a file's bytes with a digest.
 */
#include "update/manifest.h"

#include <ranges>

#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/key_pairs.h"
#include "update/folder.h"
#include "update/version.h"

namespace vostel::update {

namespace {

constexpr Log log{"vostel_lib::update::commands"};
constexpr Log kept_log{"vostel_lib::update::verified_manifest"};

constexpr size_t largest_manifest = 4 << 20;

// Brings digests from outside into one form, so that " AB12 " and "ab12" compare equal.
std::string digest_text(std::string_view text) {
  std::string digest(trimmed(text));
  std::ranges::transform(digest, digest.begin(), ascii_lower);
  return digest;
}

/// The key with this id; empty if the list doesn't contain it, or it isn't valid.
std::optional<crypto::PublicKey> find_key(std::string_view trusted_keys, std::string_view id) {
  // In "a:KEY1, b:KEY2" the id "b" selects KEY2. Entries without a colon or a key are passed over,
  // and an empty id matches none.
  for (auto part : std::views::split(trusted_keys, ',')) {
    std::string_view entry(part);
    size_t colon = entry.find(':');
    auto encoded = colon == entry.npos ? std::string_view() : trimmed(entry.substr(colon + 1));
    if (encoded.empty() || id.empty() || trimmed(entry.substr(0, colon)) != id) continue;
    crypto::PublicKey key;
    auto decoded = from_base64(encoded);
    // The key is an array of fixed size, so the length is tested before the copy.
    if (decoded && decoded->size() == key.size()) {
      std::ranges::copy(*decoded, key.begin());
      if (crypto::is_signing_public_key(key)) return key;
    }
    // The first entry with the id decides; a later one with the same id isn't tried.
    log.warn("Release manifest key {} does not decode", id);
    return {};
  }
  return {};
}

const json::string* find_text(const json::object& object, std::string_view key) {
  auto* value = object.if_contains(key);
  return value ? value->if_string() : nullptr;
}

}  // namespace

// Reads the text without checking a signature. Only a valid version and the list of artifacts are
// required; an optional field of the wrong type counts as absent, so a minimumVersion given as a
// number leaves minimum_version empty.
std::optional<ReleaseManifest> deserialize_release_manifest(std::string_view message) {
  auto parsed = record::parse(message);
  auto* payload = parsed ? parsed->if_object() : nullptr;
  auto* release = payload && payload->contains("release") ? payload->at("release").if_object() : nullptr;
  auto* artifacts = payload && payload->contains("artifacts") ? payload->at("artifacts").if_array() : nullptr;
  auto* version = release ? find_text(*release, "version") : nullptr;
  if (!version || !is_version(*version) || !artifacts) return {};

  ReleaseManifest manifest{.version = std::string(*version)};
  if (auto* minimum = find_text(*release, "minimumVersion")) manifest.minimum_version = std::string(*minimum);
  if (auto* allowed = release->if_contains("rollbackAllowed"); allowed && allowed->is_bool())
    manifest.rollback_allowed = allowed->get_bool();
  for (auto& artifact : *artifacts) {
    auto* digest = artifact.is_object() ? find_text(artifact.get_object(), "sha256") : nullptr;
    // Blank digests are left out, so an empty digest from a caller can't match an entry.
    if (digest && !trimmed(*digest).empty()) manifest.digests.push_back(digest_text(*digest));
  }
  return manifest;
}

// An unknown key and a signature that doesn't match both give false. The key is looked up first,
// so with an unknown key even a malformed signature gives false, not an error.
Result<bool> verify_manifest_signature(std::string_view trusted_keys, const SignedReleaseManifest& manifest) {
  auto key = find_key(trusted_keys, manifest.keyId);
  if (!key) return false;
  auto signature = from_base64(trimmed(manifest.signature));
  if (!signature) return fail("Invalid manifest signature encoding: not canonical base64");
  if (signature->size() != std::tuple_size_v<crypto::Signature>)
    return fail(fmt::format("Invalid manifest signature length: {} bytes", signature->size()));
  return crypto::verify(*signature, as_bytes(manifest.message), *key);
}

Result<void> store_verified_manifest(const Program& program, const SignedReleaseManifest& manifest) {
  // Parsing comes first because it validates the version, which becomes part of the file's name.
  // What is written is the signed record, not the parsed fields.
  auto read = deserialize_release_manifest(manifest.message);
  if (!read) return fail("The signed release manifest does not name a version");
  auto file = manifest_file(program.data_folder, read->version);
  TRY(make_private_folder(file.parent_path()));
  TRY(write_file(file, as_bytes(record::to_text(manifest))));
  return {};
}

std::optional<ReleaseManifest> load_verified_manifest(const Program& program, std::string_view version) {
  if (!is_version(version)) return {};
  auto file = read_file(manifest_file(program.data_folder, version), largest_manifest);
  // Each step passes an earlier failure on, so one test below covers them all.
  auto parsed = file ? record::parse_strict(as_text(*file)) : fail("unreadable");
  auto kept = parsed ? record::from_json<SignedReleaseManifest>(*parsed) : std::unexpected(parsed.error());
  if (!kept) return {};
  if (!verify_manifest_signature(program.publisher.manifest_keys, *kept).value_or(false)) {
    kept_log.warn("[Update] Kept manifest for {} does not verify; ignoring it", version);
    return {};
  }
  auto manifest = deserialize_release_manifest(kept->message);
  // The file's name isn't signed but the version in the text is, so a manifest of 2.0.0 stored
  // under the name of 2.1.0 is rejected.
  if (manifest && manifest->version != version) return {};
  return manifest;
}

Result<void> verify_release_manifest(const Program& program, std::string_view version,
                                     std::string_view sha256) {
  auto manifest = load_verified_manifest(program, version);
  if (manifest && std::ranges::find(manifest->digests, digest_text(sha256)) != manifest->digests.end())
    return {};
  return fail(ErrorKind::updateUnusable, "checksum_mismatch: No verified release manifest names this update");
}

Result<std::string> verify_artifact_sha256(ByteView file, std::string_view expected) {
  if (trimmed(expected).empty()) return fail("The release manifest has no SHA-256 for this update");
  auto digest = crypto::sha256_hex(file);
  // Only the expected text is normalised, so sha256_hex has to give lower-case digits.
  if (digest != digest_text(expected))
    return fail(ErrorKind::updateUnusable,
                "checksum_mismatch: Downloaded update checksum did not match the signed release manifest");
  return digest;
}

}  // namespace vostel::update
