/*
 * Checks how the keys of vault entries are sealed for a team, sealed again when the team's key has
 * changed, and carried over when the team gets a new one. The first test works directly on a
 * TeamKeyManagerState and moves it through two keys and two roles. The others have a fixture build
 * a TeamRotation, run it, and open the results with the keys of those who should be able to read
 * them, or compare the error. The fixture's state keeps the two old keys, because a rotation gets
 * a clone.
 */
#include "vault/sharing/team_entries.h"

#include <gmock/gmock.h>

#include "crypto/entry_binding.h"
#include "crypto/host_lookup.h"
#include "people/teams/own_key.h"
#include "people/teams/team.h"
#include "people/teams/team_payload.h"
#include "vault/sharing/rotation.h"

namespace vostel::vault {
namespace {

using people::Person, people::Role, test::must, testing::HasSubstr;

// Joins the two text halves in which results carry a sealed value. Text that doesn't parse ends
// the test here through value().
crypto::Sealed read(const std::string& ciphertext, const std::string& nonce) {
  return crypto::from_text({ciphertext, nonce}).value();
}

TEST(TeamWrite, SealsTheEntryKeyAgainUnderTheCurrentTeamKey) {
  people::TeamKeyManagerState teams;
  teams.load("t1", {Person::key_of(1), 1}, Role::maintainer);
  // This reference stays in use after the later load and set_role, so the test relies on both
  // changing the team in place.
  auto& team = *teams.find("t1");
  auto before = must(encrypt_for_team(team, as_bytes("text"), "aad"));
  // The key is already sealed under version 1, the current one, so there is nothing to seal again
  // and the optional stays empty.
  EXPECT_FALSE(must(bind_team_write(team, "t1", before.key)).encryptedCek);

  // Version 2 becomes current, but version 1 must remain usable for opening: before.key is still
  // sealed under it.
  teams.load("t1", {Person::key_of(2), 2}, Role::maintainer);
  auto bound = must(bind_team_write(team, "t1", before.key));
  EXPECT_EQ(bound.tekVersion, 2);
  // Combines the newly sealed key with the old payload. This opens only if binding kept the entry
  // key itself and changed just its wrapping.
  auto entry = must(crypto::open_entry({read(*bound.encryptedCek, *bound.cekNonce), before.payload}, "aad",
                                       crypto::EntryOwner::team(team.key())));
  EXPECT_EQ(as_text(entry.payload), "text");

  // A viewer may still bind a key that is already under version 2, but not one that would have to
  // be sealed again.
  teams.set_role("t1", Role::viewer);
  auto current = read(*bound.encryptedCek, *bound.cekNonce);
  EXPECT_TRUE(bind_team_write(team, "t1", current)) << "nothing is written anew";
  EXPECT_EQ(bind_team_write(team, "t1", before.key).error().detail, "Insufficient permissions to encrypt");
  EXPECT_EQ(encrypt_for_team(team, as_bytes("text"), "aad").error().detail,
            "Insufficient permissions to encrypt");
  // Neither key was loaded for t1. The role is still viewer, yet the error is about the key, so
  // opening is tried before the role is checked.
  auto foreign = crypto::seal(Person::key_of(3), Person::key_of(4), "cek_wrap");
  EXPECT_THAT(bind_team_write(team, "t1", foreign).error().detail, HasSubstr("this device does not hold"));
}

// Anna gives the team its third key.
class TeamRotationTest : public testing::Test {
 protected:
  // The load order matters: the second key comes last and is the current one. Its link hash must
  // be that of the verified chain, which the rotation extends.
  TeamRotationTest() {
    teams.load("team-1", {team.first_key.clone(), 1, "link"}, Role::admin);
    teams.load("team-1", {team.second_key.clone(), 2, people::verified(team.chain).current_key().link_hash},
               Role::admin);
  }
  // Makes an entry as a member would have stored it, with its key sealed under the given team key.
  // The binding that sealed the payload is returned along with it, because the payload can't be
  // opened without it.
  RotateTeamTekEntryInput entry(std::string kind, std::string id, std::string_view payload,
                                const crypto::Key32& under) {
    auto bound_to = must(crypto::team_binding("team-1", id, ""));
    auto sealed = must(crypto::seal_entry(as_bytes(payload), bound_to, crypto::EntryOwner::team(under)));
    auto key = crypto::to_text(sealed.key), text = crypto::to_text(sealed.payload);
    return {kind, id, key.ciphertext, key.nonce, text.ciphertext, text.nonce, bound_to};
  }
  static people::KeyRecipient recipient(const Person& person) {
    return {person.id, person.exchange_key(), {}};
  }

  // Anna (user-a) rotates for Ben (user-b) and Cleo (user-c), in this order, which the tests use
  // as indexes. Secrets are cloned so that one fixture can build several rotations.
  TeamRotation rotation(std::vector<RotateTeamTekEntryInput> entries) {
    auto payload = people::seal_team_payload(as_bytes("about the team"), team.second_key, "team-1");
    return {.chain = people::verified(team.chain),
            .team = teams.find("team-1")->clone(),
            .own_id = "user-a",
            .signing_key = crypto::SigningKey(team.anna.signing.secret().clone()),
            .exchange_key = crypto::ExchangeKey(team.anna.exchange.secret().clone()),
            .data_key = team.anna.data_key.clone(),
            .entries = std::move(entries),
            .members = {recipient(team.ben), recipient(team.cleo)},
            .payload = crypto::to_text(payload)};
  }
  people::Team team;
  people::TeamKeyManagerState teams;
};

TEST_F(TeamRotationTest, SealsAllEntryKeysUnderTheNewTeamKey) {
  std::string known_host = R"({"hostname":"box","port":22})";
  // The results keep the order of these entries: index 1 below is f1.
  auto rotated = must(rotation({entry("host", "h1", "one", team.second_key),
                                entry("fingerprint", "f1", known_host, team.second_key),
                                // Written by a member who didn't have the second key yet.
                                entry("identity", "i1", "late", team.first_key),
                                entry("fingerprint", "f2", "not JSON", team.second_key)})
                          .run());
  auto& [key, result] = rotated;
  // The rotation only returns its link. It has to be appended before the chain can be verified
  // with version 3 at its head.
  team.chain.push_back(result.keyLink);
  auto chain = people::verified(team.chain);
  EXPECT_EQ(result.newTekVersion, 3);
  EXPECT_TRUE(people::verify_chain_key_commitment(chain, 3, key.key));
  EXPECT_EQ(key.link_hash, chain.head.hash);
  EXPECT_EQ(record::to_text(result.verification), record::to_text(people::chain_root(chain, false)));

  // The fixture's state holds just versions 1 and 2, so it shows what a removed member could still
  // open.
  for (auto& each : result.entries) {
    auto wrapped = read(each.encryptedCek, each.cekNonce);
    EXPECT_TRUE(crypto::EntryOwner::team(key.key).unwrap(wrapped)) << each.id;
    EXPECT_FALSE(open_team_cek(*teams.find("team-1"), wrapped)) << "who was removed still has the old keys";
  }
  // The lookup hash depends on the team key, so a rotation has to read the payload and compute it
  // anew, here from box and 22.
  EXPECT_EQ(result.entries[1].hostnameHash, crypto::host_lookup_hash(key.key, "box", 22, "team-1"));
  // The payload of f2 can be decrypted but has no host to hash. It is reported and doesn't stop
  // the rotation.
  EXPECT_THAT(result.unreadableFingerprints.value(), testing::ElementsAre("f2"));

  // Ben's blob is tied to the team, the new head, version 3, the sender and the recipient, so
  // opening it takes the same values.
  people::TeamKeyBinding binding{"team-1", chain.head.hash, 3};
  auto& for_ben = result.members[0];
  EXPECT_EQ(must(people::open_invite_blob({for_ben.inviteBlob, for_ben.inviteBlobNonce}, team.ben.exchange,
                                          team.anna.exchange_key(), {binding, "user-a", "user-b"})),
            key.key);
  // Anna gets her own copy under her data key and not as an invitation.
  EXPECT_EQ(must(people::open_team_tek(chain, team.anna.data_key,
                                       {result.selfEncryptedTek, result.selfTekNonce, 3}))
                .key,
            key.key);
  auto about =
      people::open_team_payload(read(result.encryptedPayload, result.payloadNonce), key.key, "team-1");
  EXPECT_EQ(as_text(must(std::move(about))), "about the team");
}

TEST_F(TeamRotationTest, NamesTheEntryOrMemberThatPreventsIt) {
  // The good entry comes first in each attempt, so the message has to name the second one.
  auto good = entry("host", "h1", "one", team.second_key);
  auto attempt = [&](RotateTeamTekEntryInput bad) {
    return rotation({good, std::move(bad)}).run().error().text;
  };
  EXPECT_EQ(attempt(entry("host", "h2", "two", Person::key_of(9))),
            "None of this team's keys can decrypt the key of host h2");
  // Without its binding the payload can't be opened, and so the lookup hash can't follow the new
  // key.
  auto bare = entry("fingerprint", "f1", "{}", team.second_key);
  bare.payloadAad.reset();
  EXPECT_EQ(attempt(bare), "Fingerprint f1 needs its payload to be re-keyed");
  auto short_nonce = good;
  short_nonce.cekNonce = to_base64(std::array<uint8_t, 16>{});
  EXPECT_EQ(attempt(short_nonce), "Invalid CEK nonce length: expected 12 bytes, got 16");

  // Cleo is the second member. One member who can't be sealed for fails the whole rotation, which
  // would otherwise lock her out.
  auto unusable = rotation({});
  unusable.members[1].exchange_key = to_base64(std::array<uint8_t, 32>{});
  EXPECT_EQ(unusable.run().error().text, "The new key cannot be sealed for user-c: Key derivation failed.");

  auto foreign = rotation({});
  foreign.payload = crypto::to_text(people::seal_team_payload(as_bytes("x"), Person::key_of(9), "team-1"));
  EXPECT_THAT(foreign.run().error().text, HasSubstr("The team payload does not open with the current key: "));
}

}  // namespace
}  // namespace vostel::vault
