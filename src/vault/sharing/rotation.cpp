/*
 * Gives a team a new key and seals again what depended on the old ones. TeamRotation::run draws
 * the key, makes the chain link for it and derives from that link the binding that goes into the
 * members' invites and the account's own copy. Entry payloads stay as they are, because only the
 * entry keys are wrapped anew; the team's own payload is sealed directly under the team key and
 * has to be encrypted again. The methods are const and only return data, and an error in any step
 * ends the run without a partial result, except for a fingerprint's lookup value.
 */
#include "vault/sharing/rotation.h"

#include "base/log.h"
#include "crypto/entry_binding.h"
#include "people/teams/sealed_input.h"
#include "people/teams/team_payload.h"
#include "vault/fingerprint.h"
#include "vault/sharing/team_entries.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::teams::commands"};

using crypto::Key32;

/// The value that a known host's record is found by under the new key.
Result<std::string> lookup_value(const RotateTeamTekEntryInput& entry, const std::string& team_id,
                                 const Key32& entry_key, const Key32& new_key) {
  // The three optional fields are read without a check here; rotate makes sure beforehand that
  // they are set.
  auto& bound_to = *entry.payloadAad;
  if (auto bound = crypto::check_team_binding(bound_to, entry.id, team_id, crypto::entry_type("")); !bound)
    return fail(bound.error().reason);
  auto sealed = TRY(people::read_sealed({*entry.encryptedPayload, *entry.payloadNonce}, "payload"));
  // The payload opens with the entry's own key, which doesn't change. The new team key only goes
  // into the hash.
  return compute_hostname_hash(TRY(crypto::open(sealed, entry_key, bound_to)), team_id, new_key);
}

}  // namespace

Result<RotatedTeamEntry> TeamRotation::rotate(const RotateTeamTekEntryInput& entry,
                                              const Key32& new_key) const {
  auto wrapped = people::read_sealed({entry.encryptedCek, entry.cekNonce}, "CEK");
  if (!wrapped)
    return fail(wrapped.error().text, fmt::format("Failed to decode the CEK of {} {}: {}", entry.kind,
                                                  entry.id, wrapped.error().text));
  // Gets the whole team rather than one key, as an entry may still be wrapped under an earlier
  // version.
  auto opened = open_team_cek(team, *wrapped);
  if (!opened)
    return fail(fmt::format("None of this team's keys can decrypt the key of {} {}", entry.kind, entry.id));
  auto [ciphertext, nonce] = crypto::to_text(TRY(crypto::EntryOwner::team(new_key).wrap(opened->key)));
  RotatedTeamEntry rotated{entry.kind, entry.id, std::move(ciphertext), std::move(nonce), {}};
  if (entry.kind != "fingerprint") return rotated;

  // A missing payload fails the whole rotation, while one that is present but can't be read only
  // costs the entry its lookup value.
  if (!entry.encryptedPayload || !entry.payloadNonce || !entry.payloadAad)
    return fail(fmt::format("Fingerprint {} needs its payload to be re-keyed", entry.id));
  auto hash = lookup_value(entry, chain.team_id, opened->key, new_key);
  // On failure hostnameHash stays empty, which is how run finds the fingerprints to report.
  if (hash)
    rotated.hostnameHash = std::move(*hash);
  else
    log.warn("[Teams] tm_rotate_team_tek: Fingerprint {} of team {} keeps its lookup value: {}", entry.id,
             chain.team_id, hash.error().text);
  return rotated;
}

Result<RotatedTeamMember> TeamRotation::invite(const people::KeyRecipient& member, const Key32& new_key,
                                               const people::TeamKeyBinding& binding) const {
  // Sealed from this account's exchange key to the member's, with the binding and both user ids as
  // context, so each member needs a blob of their own.
  auto blob = people::create_invite_blob(new_key, exchange_key, member.exchange_key,
                                         {binding, own_id, member.user_id});
  if (!blob)
    return fail(
        fmt::format("The new key cannot be sealed for {}: {}", member.user_id, blob.error().user_text()),
        fmt::format("Failed to wrap the new TEK for member {} of team {}: {}", member.user_id, chain.team_id,
                    blob.error().description()));
  auto [ciphertext, nonce] = crypto::to_text(*blob);
  return RotatedTeamMember{member.user_id, std::move(ciphertext), std::move(nonce)};
}

Result<crypto::SealedText> TeamRotation::rotate_payload(const Key32& new_key) const {
  auto sealed = TRY(people::read_sealed(payload, "team payload"));
  std::string reason;
  // Tries the held versions in order and stops at the first that opens the payload. If none does,
  // the error carries the reason of the last one tried.
  for (auto& held : team.versions) {
    auto opened = people::open_team_payload(sealed, held.key, chain.team_id);
    if (opened) return crypto::to_text(people::seal_team_payload(*opened, new_key, chain.team_id));
    reason = opened.error().description();
  }
  return fail(fmt::format("The team payload does not open with the current key: {}", reason));
}

Result<TeamRotation::Outcome> TeamRotation::run() const {
  if (team.role == people::Role::viewer)
    return crypto::refuse(crypto::Kind::invalid_key, "Insufficient permissions to rotate the team key");
  auto new_key = Key32::random();
  // The link has to exist before anything is sealed for a person, as its hash and version make up
  // the binding.
  auto link = TRY(people::make_rotation_link(chain, {own_id, signing_key}, new_key));
  people::TeamKeyBinding binding{chain.team_id, people::link_hash(chain.team_id, link), link.tekVersion};
  RotateTeamTekResult result{.newTekVersion = link.tekVersion,
                             .verification = {.head = {link.seq, binding.link_hash},
                                              .tekVersion = link.tekVersion,
                                              .keySignerUserId = own_id,
                                              .firstUse = team.first_use}};
  std::vector<std::string> unreadable;
  for (auto& entry : entries) {
    // Results keep the order of the input, and one entry whose key can't be opened ends the run.
    result.entries.push_back(TRY(rotate(entry, new_key)));
    if (entry.kind == "fingerprint" && !result.entries.back().hostnameHash) unreadable.push_back(entry.id);
  }
  if (!unreadable.empty()) result.unreadableFingerprints = std::move(unreadable);
  for (auto& member : members) result.members.push_back(TRY(invite(member, new_key, binding)));

  // The account's own copy is wrapped with its data key instead of an invite, but carries the same
  // binding.
  auto own_copy = crypto::to_text(TRY(people::wrap_tek(new_key, data_key, binding, team.first_use)));
  result.selfEncryptedTek = std::move(own_copy.ciphertext);
  result.selfTekNonce = std::move(own_copy.nonce);
  auto team_payload = TRY(rotate_payload(new_key));
  result.encryptedPayload = std::move(team_payload.ciphertext);
  result.payloadNonce = std::move(team_payload.nonce);
  // Moved only now, since the binding and the verification above were filled from its fields.
  result.keyLink = std::move(link);
  // The key itself is returned next to the result, not within it: the result is what the page gets
  // and holds the key only in sealed form.
  return Outcome{{std::move(new_key), binding.version, binding.link_hash}, std::move(result)};
}

}  // namespace vostel::vault
