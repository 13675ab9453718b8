#pragma once

#include <optional>
#include <string>
#include <vector>

#include "record/record.h"
#include "update/program.h"

/// What the publisher says of a release and has signed. Pages fetch manifests and hand them in; those that
/// are kept are checked again whenever they are read.
namespace vostel::update {

struct ReleaseManifest {
  std::string version;
  std::vector<std::string> digests;            ///< SHA-256 of the release's files, lower-case hexadecimal
  std::optional<std::string> minimum_version;  ///< nobody may go back below it
  std::optional<bool> rollback_allowed;
};

/// Nothing when the text is no manifest.
std::optional<ReleaseManifest> deserialize_release_manifest(std::string_view message);

/// A manifest's text as it came, with what proves it.
struct SignedReleaseManifest {
  std::string message, signature, keyId;
};
BOOST_DESCRIBE_STRUCT(SignedReleaseManifest, (), (message, signature, keyId))

/// Whether one of the keys ("id:base64,…") made the signature. An error only for a text that is no signature.
Result<bool> verify_manifest_signature(std::string_view trusted_keys, const SignedReleaseManifest& manifest);

// All below block.

/// Keeps a manifest whose signature has been checked, in the place of an earlier one of its version.
Result<void> store_verified_manifest(const Program& program, const SignedReleaseManifest& manifest);

/// The manifest kept of a version; nothing when there is none, or somebody has changed it.
std::optional<ReleaseManifest> load_verified_manifest(const Program& program, std::string_view version);

/// Refuses a file that no kept manifest of the version lists. The error begins with "checksum_mismatch: ".
Result<void> verify_release_manifest(const Program& program, std::string_view version,
                                     std::string_view sha256);

/// The digest of a file that has the expected one.
Result<std::string> verify_artifact_sha256(ByteView file, std::string_view expected);

}  // namespace vostel::update
