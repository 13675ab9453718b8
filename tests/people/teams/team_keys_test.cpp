/*
 * Checks the state that holds a team's loaded keys: which offered keys it takes, how many earlier
 * ones it keeps and when a rotated key becomes the current one. A key goes through
 * check_offered_tek before load, and a verified chain then goes to check_loaded_key_chain, which
 * can switch to a rotated key that is waiting. The last tests cover which earlier keys stay in use
 * once members have left, and the format of the sealed team payload.
 */
#include "people/teams/team_keys.h"

#include <gmock/gmock.h>

#include "people/teams/team_payload.h"
#include "team.h"

namespace vostel::people {
namespace {

using testing::ElementsAre;

class TeamKeys : public testing::Test {
 protected:
  /// Loads a key as the commands do.
  std::string load(uint8_t key, int32_t version, std::string link = "link", bool proven = false) {
    // Asks before loading, as load itself returns no refusal here. A refused key leaves the state
    // as it was.
    auto allowed = teams.check_offered_tek("t", version, Person::key_of(key));
    if (!allowed) return allowed.error().text;
    teams.load("t", {Person::key_of(key), version, std::move(link), proven}, Role::admin);
    return "loaded";
  }
  // Lists the held versions in their stored order, the current one first. The team must have been
  // loaded before, since the result of find is used unchecked.
  std::vector<int32_t> versions() const {
    std::vector<int32_t> list;
    for (auto& held : teams.find("t")->versions) list.push_back(held.version);
    return list;
  }
  TeamKeyManagerState teams;
};

TEST_F(TeamKeys, RejectOlderRetiredAndConflictingKeys) {
  EXPECT_EQ(load(1, 1), "loaded");
  EXPECT_EQ(load(2, 2, "link", true), "loaded");
  // Offers the same key again without proof, which must not take away the proof it already has.
  EXPECT_EQ(load(2, 2), "loaded");
  EXPECT_TRUE(teams.find("t")->versions[0].proven) << "the same key stays proven";
  EXPECT_EQ(load(1, 1), "Team key v1 refused: older than the loaded key");
  EXPECT_EQ(load(3, 2), "Team key v2 refused: another key under the loaded version");
  // The version is new but the key is the one from v1, so a retired key can't come back under a
  // higher number.
  EXPECT_EQ(load(1, 3), "Team key v3 refused: a key this team already retired");
  EXPECT_EQ(load(3, 3), "loaded");
  EXPECT_FALSE(teams.find("t")->versions[0].proven);
}

TEST_F(TeamKeys, KeepTheFourBeforeTheCurrentOne) {
  // Seven is current after the loop, with 6, 5, 4 and 3 behind it. Version 2 has been pushed out.
  for (uint8_t version = 2; version <= 7; ++version) EXPECT_EQ(load(version, version), "loaded");
  EXPECT_THAT(versions(), ElementsAre(7, 6, 5, 4, 3));
  // Accepted, but older than the four that are kept, so the list stays the same. The calls after
  // it return false: v5 is already held, v7 is not a retired version, and the other team was never
  // loaded.
  EXPECT_TRUE(teams.add_retired_tek("t", {Person::key_of(1), 1}));
  EXPECT_THAT(versions(), ElementsAre(7, 6, 5, 4, 3));
  EXPECT_FALSE(teams.add_retired_tek("t", {Person::key_of(5), 5}));
  EXPECT_FALSE(teams.add_retired_tek("t", {Person::key_of(8), 7}));
  EXPECT_FALSE(teams.add_retired_tek("other", {Person::key_of(1), 1}));
}

TEST_F(TeamKeys, ReadRolesInAnyCase) {
  load(1, 1);
  EXPECT_TRUE(teams.set_role("t", must(read_role("VIEWER"))));
  EXPECT_EQ(teams.find("t")->role, Role::viewer);
  EXPECT_FALSE(teams.set_role("other", Role::owner));
  EXPECT_EQ(read_role("Guest").error().text, "Invalid role: Guest");
}

// Anna gives the team a new key. The server may never receive it.
class Rotation : public testing::Test {
 protected:
  Rotation() {
    // Takes the rotation off the copy, so before is the chain as the server still has it. The new
    // key is then installed under the hash of the link that was taken off.
    before.pop_back();
    take(before, team.first_key, 1);
    auto link = std::get<TeamKeyLink>(team.chain.back());
    teams.install_rotated_tek("team-1", {team.second_key.clone(), 2, link_hash("team-1", link)});
    EXPECT_EQ(teams.find("team-1")->key(), team.first_key) << "nobody else has the new one yet";
  }
  // Like load above, but with the hash of the link that introduced the chain's current key, so a
  // later chain check can match the two.
  std::string take(const KeyChain& chain, const crypto::Key32& key, int32_t version) {
    auto allowed = teams.check_offered_tek("team-1", version, key);
    if (!allowed) return allowed.error().text;
    teams.load("team-1", {key.clone(), version, verified(chain).current_key().link_hash}, Role::admin);
    return "loaded";
  }
  // Not a mere question: if the chain contains the waiting rotation, this call makes its key the
  // current one. The order of calls in the tests matters for that reason.
  bool accepts(const KeyChain& chain) { return teams.check_loaded_key_chain(verified(chain)).has_value(); }

  Team team;
  // Copied from team.chain, so it must be declared after team.
  KeyChain before = team.chain;
  TeamKeyManagerState teams;
};

TEST_F(Rotation, TakesEffectWhenAChainContainsIt) {
  EXPECT_TRUE(accepts(before)) << "the upload is under way";
  EXPECT_EQ(teams.find("team-1")->key(), team.first_key);
  EXPECT_TRUE(accepts(team.chain));
  EXPECT_EQ(teams.find("team-1")->key(), team.second_key);
  EXPECT_FALSE(accepts(before));
  EXPECT_EQ(take(before, team.first_key, 1), "Team key v1 refused: older than the loaded key");
}

TEST_F(Rotation, KeepsTheFormerKeyWhenTheUploadWasLost) {
  // Loading the former key again must not throw away the waiting one, which is still needed if its
  // link turns up later.
  EXPECT_EQ(take(before, team.first_key, 1), "loaded");
  EXPECT_EQ(teams.find("team-1")->key(), team.first_key);
  EXPECT_TRUE(accepts(before));
  // The upload has arrived after all.
  EXPECT_TRUE(accepts(team.chain));
  EXPECT_EQ(teams.find("team-1")->key(), team.second_key);
  EXPECT_FALSE(accepts(before));
}

TEST_F(Rotation, IsReplacedWhenAnotherAdminWasFaster) {
  auto cleos_key = Person::key_of(0x33);
  // Cleo's rotation follows the same link 3 as Anna's, so both claim v2 with different keys. Once
  // Cleo's is loaded, Anna's is a conflict under the same version.
  auto cleos = before;
  cleos.push_back(must(make_rotation_link(verified(before), team.cleo.signer(), cleos_key)));
  EXPECT_FALSE(accepts(cleos)) << "its key isn't there yet";
  EXPECT_EQ(take(cleos, cleos_key, 2), "loaded");
  EXPECT_TRUE(accepts(cleos));
  EXPECT_EQ(take(team.chain, team.second_key, 2),
            "Team key v2 refused: another key under the loaded version");
}

TEST_F(Rotation, KeepsTheTeamsKeyWhenRepeatedUploadsFail) {
  // Nine attempts are more than the five keys a team holds. If each stayed in the list, they would
  // push out v1, which is the key in use.
  for (uint8_t attempt = 0; attempt < 9; ++attempt)
    teams.install_rotated_tek("team-1", {Person::key_of(0x40 + attempt), 2, fmt::format("link {}", attempt)});
  EXPECT_TRUE(accepts(before));
  EXPECT_EQ(take(before, team.first_key, 1), "loaded");
}

TEST_F(Rotation, KeepsTheNewKeyBesideFourEarlierOnes) {
  TeamKeyManagerState full;
  for (uint8_t version = 1; version <= 5; ++version)
    full.load("t", {Person::key_of(version), version}, Role::admin);
  full.install_rotated_tek("t", {Person::key_of(6), 6, "link"});
  // Place 0 still belongs to v5, the current key, and the waiting v6 stands right behind it. The
  // total stays at five, so an earlier key has made room.
  EXPECT_EQ(full.find("t")->versions[1].key, Person::key_of(6));
  EXPECT_EQ(full.find("t")->versions.size(), 5);
}

TEST(EarlierKeys, AreNotTrustedAfterAMemberHasLeft) {
  Team team;
  TeamKeyManagerState teams;
  teams.load("team-1", {team.first_key.clone(), 1}, Role::admin);
  teams.load("team-1", {team.second_key.clone(), 2}, Role::admin);
  // Gives the versions that remain once keys a former member may know are taken out.
  auto trusted = [&](const KeyChain& chain) {
    std::vector<int32_t> list;
    auto keys = teams.find("team-1")->without_keys_known_outside(verified(chain));
    for (auto& held : keys.versions) list.push_back(held.version);
    return list;
  };
  EXPECT_THAT(trusted(team.chain), ElementsAre(2, 1));
  // Link 3 is kept and still has v1, but the members before it can't be read from stubs, so v1
  // goes as a precaution.
  EXPECT_THAT(trusted(drop(team.chain, 2)), ElementsAre(2)) << "nobody can say who was there";
  // Ben held v1 and is now out, so that key is dropped. The current key stays in the list.
  team.chain.push_back(must(sign_team_link(verified(team.chain), team.anna.signer(), Revoke{"user-b"})));
  EXPECT_THAT(trusted(team.chain), ElementsAre(2));
}

TEST(TeamPayload, OpensOnlyForItsTeamAndInItsFormat) {
  auto key = Person::key_of(1);
  auto sealed = seal_team_payload(as_bytes(record::to_text(TeamPayload{"Ops", 7})), key, "t1");
  // The schema version is written although the payload was built without one. The team id is bound
  // to the sealed bytes, so t2 can't open them.
  EXPECT_EQ(as_text(open_team_payload(sealed, key, "t1").value()),
            R"({"name":"Ops","createdAt":7,"schemaVersion":1})");
  EXPECT_FALSE(open_team_payload(sealed, key, "t2"));

  auto name = [](std::string_view text) {
    auto team = read_team_payload(as_bytes(text));
    return team ? team->name : team.error().text;
  };
  // Unknown fields, trailing white space and a missing schema version are accepted. Refused below
  // are a missing or fractional createdAt, text after the object and a repeated name.
  EXPECT_EQ(name(R"({"createdAt":7,"name":"Ops","new":[]} )"), "Ops");
  for (auto text : {R"({"name":"Ops"})", R"({"name":"Ops","createdAt":1.5})",
                    R"({"name":"Ops","createdAt":7}x)", R"({"name":"a","name":"b","createdAt":7})"})
    EXPECT_EQ(name(text), "Invalid team payload format");
  // Bytes that are not UTF-8 get their own error instead of the one for a wrong format.
  EXPECT_EQ(name("\xff"), "Decrypted data is not valid UTF-8");
}

}  // namespace
}  // namespace vostel::people
