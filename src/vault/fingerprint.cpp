/*
 * Converts host key fingerprints between their sealed records and the form that the pages see, and
 * computes the lookup value that a record is filed under. The lookup value is a keyed hash of host
 * name and port: a team's key and id go into it for a team, the account's data key for a personal
 * record. Opening goes through EntryCipher and then strict JSON parsing, with faults of the cipher
 * turned into this module's own messages. Sealing expects the caller to have computed the lookup
 * value already.
 */
#include "vault/fingerprint.h"

#include "crypto/host_lookup.h"

namespace vostel::vault {
namespace {

/// The part of a payload that its record is found by.
struct Endpoint {
  std::string hostname;
  uint16_t port;
};
BOOST_DESCRIBE_STRUCT(Endpoint, (), (hostname, port))

template <class T>
Result<T> read(ByteView payload) {
  return record::from_json<T>(TRY(record::parse_strict(as_text(payload), record::wiped_storage())));
}

/// Fingerprints have their own messages for faults of an entry.
Error in_detail(const EntryFault& fault, const EncryptedFingerprintRecord& record) {
  using At = EntryFault::At;
  auto& cause = fault.cause;
  switch (fault.at) {
    case At::account:
    case At::entry_key_nonce:
    case At::payload_nonce:
      return {cause.detail};
    case At::binding:
      return {"Crypto error: " + cause.detail};
    case At::team_key:
      // The team id is read without a check, so this fault must come only from a record that names
      // a team.
      return {"Team key not loaded for team " + *record.teamId};
    case At::entry_key_text:
      return {"Failed to decode encrypted CEK: " + cause.detail};
    case At::entry_key_nonce_text:
      return {"Failed to decode CEK nonce: " + cause.detail};
    case At::payload_text:
      return {"Failed to decode encrypted payload: " + cause.detail};
    case At::payload_nonce_text:
      return {"Failed to decode payload nonce: " + cause.detail};
    case At::entry_key:
      return {"Failed to unwrap CEK: " + cause.description()};
    case At::payload:
      return {"Failed to decrypt payload: " + cause.description()};
  }
  // Every case above returns. A new value of At needs its own case, because reaching this line is
  // undefined behaviour.
  std::unreachable();
}

}  // namespace

json::value DecryptedFingerprintPayload::to_json() const {
  auto value = record::to_json<FingerprintDetails>(*this);
  if (!history.empty()) value.get_object().emplace("history", record::to_json(history));
  return value;
}

json::value DecryptedFingerprint::to_json() const {
  json::object object{{"id", id}};
  if (teamId) object.emplace("teamId", *teamId);
  auto details = payload.to_json();
  // The payload's members are put beside id and teamId, so the pages get one flat object and no
  // nested payload.
  object.insert(details.get_object().begin(), details.get_object().end());
  return object;
}

FingerprintEndpoint endpoint_of(const DecryptedFingerprint& fingerprint) {
  return {fingerprint.payload.hostname, fingerprint.payload.port, fingerprint.teamId};
}

Result<std::string> compute_lookup_hash(const FingerprintEndpoint& endpoint,
                                        const account::KeyManagerState& keys,
                                        const people::TeamKeyManagerState& teams) {
  auto& [hostname, port, team_id] = endpoint;
  // A team endpoint depends on the loaded team key and not on a session, while a personal one
  // needs the session's data key. Callers that require a login for team lookups must check that
  // themselves.
  if (team_id) {
    auto* team = teams.find(*team_id);
    if (!team) return fail("Team key not loaded for team " + *team_id);
    return crypto::host_lookup_hash(team->key(), hostname, port, *team_id);
  }
  if (!keys.session()) return fail("Not logged in");
  return crypto::host_lookup_hash(keys.session()->data_key, hostname, port);
}

Result<std::string> compute_hostname_hash(ByteView payload, std::string_view team_id,
                                          const crypto::Key32& team_key) {
  // Host name and port come from the decrypted payload, so the value matches what the record
  // really seals.
  auto endpoint = read<Endpoint>(payload);
  if (!endpoint) return fail("Invalid fingerprint payload: " + endpoint.error().text);
  return crypto::host_lookup_hash(team_key, endpoint->hostname, endpoint->port, team_id);
}

Result<DecryptedFingerprint> decrypt_fingerprint(const EncryptedFingerprintRecord& record,
                                                 const EntryCipher& cipher) {
  EncryptedEntry entry{record, record.id, record.teamId};
  auto opened = cipher.open(entry, EntryKind::fingerprint);
  if (!opened) return std::unexpected(in_detail(opened.error(), record));
  auto payload = read<DecryptedFingerprintPayload>(opened->payload);
  if (!payload) return fail("Failed to deserialize payload: " + payload.error().text);
  DecryptedFingerprint fingerprint{.id = record.id, .payload = std::move(*payload)};
  // A personal record leaves teamId unset. endpoint_of then equals an endpoint without a team,
  // which the lookup in the manager compares against.
  if (!entry.is_personal()) fingerprint.teamId = *record.teamId;
  return fingerprint;
}

Result<EncryptedFingerprintRecord> encrypt_fingerprint(FingerprintEncryptInput input, std::string lookup_hash,
                                                       int32_t dek_version, const EntryCipher& cipher) {
  // Naming the base type keeps id, userId and teamId out of the sealed text. They belong to the
  // record around it.
  auto payload = record::to_text<DecryptedFingerprintPayload>(input);
  // The record's id serves as the payload's binding text too. It is copied here, before the next
  // statement moves it out of the input.
  auto sealed = cipher.seal({{.payloadAad = input.id}, input.id}, as_bytes(payload));
  if (!sealed) return fail("Failed to wrap CEK: " + sealed.error().cause.description());
  EncryptedFingerprintRecord record{std::move(*sealed), std::move(input.id), std::move(input.userId)};
  record.hostnameHash = std::move(lookup_hash);
  // The entry key and the schema both start at version 1, while dekVersion is the version of the
  // data key that the caller's session holds.
  record.cekVersion = record.schemaVersion = 1;
  record.dekVersion = dek_version;
  return record;
}

}  // namespace vostel::vault
