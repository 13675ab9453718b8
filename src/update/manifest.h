#pragma once

#include <optional>
#include <string>
#include <vector>

#include "record/record.h"
#include "update/program.h"

/// The publisher's signed description of a release. Pages download manifests and pass them on. Stored
/// manifests are verified again each time they are read.
namespace vostel::update {

struct ReleaseManifest {
  std::string version;
  std::vector<std::string> digests;            ///< SHA-256 of the release's files, lower-case hexadecimal
  std::optional<std::string> minimum_version;  ///< the oldest version that a rollback may install
  std::optional<bool> rollback_allowed;
};

/// Returns nothing if the text isn't a manifest.
std::optional<ReleaseManifest> deserialize_release_manifest(std::string_view message);

/// A manifest's unchanged text, with its signature.
struct SignedReleaseManifest {
  std::string message, signature, keyId;
};
BOOST_DESCRIBE_STRUCT(SignedReleaseManifest, (), (message, signature, keyId))

/// Whether the signature was made with the key `keyId` in the list of trusted keys ("id:base64,…"). Fails
/// only if the text isn't a signature.
Result<bool> verify_manifest_signature(std::string_view trusted_keys, const SignedReleaseManifest& manifest);

// The functions below block.

/// Stores a manifest whose signature has been verified, and replaces an earlier one of the same version.
Result<void> store_verified_manifest(const Program& program, const SignedReleaseManifest& manifest);

/// The stored manifest of a version; empty if there is none, or if it was changed.
std::optional<ReleaseManifest> load_verified_manifest(const Program& program, std::string_view version);

/// Fails unless the version's stored manifest lists a file with this digest. The error begins with
/// "checksum_mismatch: ".
Result<void> verify_release_manifest(const Program& program, std::string_view version,
                                     std::string_view sha256);

/// Returns the file's digest; fails unless it is the expected one.
Result<std::string> verify_artifact_sha256(ByteView file, std::string_view expected);

}  // namespace vostel::update
