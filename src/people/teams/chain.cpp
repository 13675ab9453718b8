/*
 * Turns the links of a team's key chain into the bytes that get signed, and into the hashes that
 * join one link to the next. A link's hash takes the members and the signature only through the
 * digest, so a stub's seq and digest are enough to go on computing the chain once the previous
 * hash is known.
 */
#include "people/teams/chain.h"

#include "base/encoding.h"
#include "crypto/fields.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::people {

using crypto::SignedFields;

Result<ChainEntry> ChainEntry::from_json(const json::value& value) {
  // A value is read as a stub only after it has failed to parse as a full link.
  if (auto link = record::from_json<TeamKeyLink>(value)) return std::move(*link);
  if (auto stub = record::from_json<LinkStub>(value)) return std::move(*stub);
  return fail("data did not match any variant of untagged enum ChainEntry");
}

Bytes signed_bytes(std::string_view team_id, const TeamKeyLink& link) {
  // The members are packed on their own and then added as one field. Their order changes the
  // bytes, so signer and verifier need the same sorting.
  SignedFields members;
  for (auto& member : link.members)
    members.add(member.userId, member.signingPublicKey, member.admin ? "1" : "0");
  return SignedFields()
      .add(crypto::label::team_link, team_id, std::to_string(link.seq), link.prevHash,
           std::to_string(link.tekVersion), link.tekCommitment, as_text(members.bytes()), link.signerUserId)
      .bytes();
}

std::string link_digest(ByteView signed_bytes, std::string_view signature) {
  return to_base64(crypto::sha256(SignedFields().add(as_text(signed_bytes), signature).bytes()));
}

std::string link_hash(std::string_view team_id, uint32_t seq, std::string_view previous,
                      std::string_view digest) {
  SignedFields fields;
  fields.add(crypto::label::team_link_hash, team_id, std::to_string(seq), previous, digest);
  return to_base64(crypto::sha256(fields.bytes()));
}

std::string link_hash(std::string_view team_id, const TeamKeyLink& link) {
  return link_hash(team_id, link.seq, link.prevHash,
                   link_digest(signed_bytes(team_id, link), link.signature));
}

std::string tek_commitment(std::string_view team_id, int32_t version, const crypto::Key32& team_key) {
  // A zero byte parts the label, the team id and the version: team "t1" at version 2 gives the
  // label, 0, "t1", 0, "2".
  constexpr char zero = 0;
  auto purpose = fmt::format("{}{}{}{}{}", crypto::label::tek_commitment, zero, team_id, zero, version);
  return to_base64(crypto::derive_key(team_key, purpose));
}

}  // namespace vostel::people
