#pragma once

#include <optional>
#include <string>
#include <vector>

#include "vault/entry_cipher.h"

/// The host keys that the user has accepted, as records that are synchronized between devices.
namespace vostel::vault {

/// A host key that another one has replaced.
struct FingerprintHistoryEntry {
  std::string fingerprint;
  std::optional<std::string> hostKeyType;
  int64_t firstSeen, lastSeen;
  int32_t seenCount;
  int64_t replacedAt;
};
BOOST_DESCRIBE_STRUCT(FingerprintHistoryEntry, (),
                      (fingerprint, hostKeyType, firstSeen, lastSeen, seenCount, replacedAt))

/// What a record seals. The pages fill it in; the back end doesn't change it.
struct FingerprintDetails {
  std::string hostname;
  uint16_t port;
  std::string fingerprint, algorithm;
  std::optional<std::string> hostName, username, hostKeyType;
  int64_t firstSeen, lastSeen;  ///< milliseconds since 1970
  int32_t seenCount;
  std::optional<std::string> hostEntryId;
};
BOOST_DESCRIBE_STRUCT(FingerprintDetails, (),
                      (hostname, port, fingerprint, algorithm, hostName, username, hostKeyType, firstSeen,
                       lastSeen, seenCount, hostEntryId))
struct DecryptedFingerprintPayload : FingerprintDetails {
  static constexpr std::string_view list_reaches = "hostEntryId";
  record::OrDefault<std::vector<FingerprintHistoryEntry>> history;  ///< not written when empty
  json::value to_json() const;
};
BOOST_DESCRIBE_STRUCT(DecryptedFingerprintPayload, (FingerprintDetails), (history))

/// A fingerprint as the pages see it.
struct DecryptedFingerprint {
  static constexpr std::string_view typescript = R"(Omit<FingerprintEncryptInput, "userId">)";
  std::string id;
  std::optional<std::string> teamId;  ///< both from the record, not from the sealed payload
  DecryptedFingerprintPayload payload;
  json::value to_json() const;
};

struct FingerprintEncryptInput : DecryptedFingerprintPayload {
  static constexpr std::string_view field_order[] = {"id", "userId", "teamId"}, list_reaches = "history";
  std::string id, userId;
  std::optional<std::string> teamId;
};
BOOST_DESCRIBE_STRUCT(FingerprintEncryptInput, (DecryptedFingerprintPayload), (id, userId, teamId))

struct EncryptedFingerprintRecord : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {"id", "userId", "teamId", "hostnameHash"};
  std::string id;
  record::Nullable<std::string> userId, teamId;
  std::string hostnameHash;  ///< the lookup value, see compute_lookup_hash
  int32_t cekVersion, dekVersion, schemaVersion;
};
BOOST_DESCRIBE_STRUCT(EncryptedFingerprintRecord, (crypto::SealedFields),
                      (id, userId, teamId, hostnameHash, cekVersion, dekVersion, schemaVersion))

/// Where a host key was seen. The same server is another endpoint for each team.
struct FingerprintEndpoint {
  std::string hostname;  ///< used as it is, without normalizing
  uint16_t port;
  std::optional<std::string> team_id;  ///< never empty
  bool operator==(const FingerprintEndpoint&) const = default;
};
FingerprintEndpoint endpoint_of(const DecryptedFingerprint& fingerprint);

/// The lookup value of an endpoint's record: 64 hexadecimal digits that reveal nothing about the endpoint.
/// The caller holds the key manager's lock.
Result<std::string> compute_lookup_hash(const FingerprintEndpoint& endpoint,
                                        const account::KeyManagerState& keys,
                                        const people::TeamKeyManagerState& teams);

/// The same for a team's record whose payload is open.
Result<std::string> compute_hostname_hash(ByteView payload, std::string_view team_id,
                                          const crypto::Key32& team_key);

Result<DecryptedFingerprint> decrypt_fingerprint(const EncryptedFingerprintRecord& record,
                                                 const EntryCipher& cipher);

/// Seals a new personal record. The lookup value is that of its endpoint.
Result<EncryptedFingerprintRecord> encrypt_fingerprint(FingerprintEncryptInput input, std::string lookup_hash,
                                                       int32_t dek_version, const EntryCipher& cipher);

}  // namespace vostel::vault
