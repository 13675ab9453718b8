/*
 * Checks how a team's key chain is verified, pinned, read from JSON and extended, and how team
 * keys are wrapped, opened and handed to other members. Most tests start from a fresh Team, whose
 * four links are the root, Ben's grant, Cleo's grant as an admin and a rotation to the second key.
 * They then change the chain, its pin or a sealed key and compare the outcome, often down to the
 * exact text. Links are signed for team-1, so the helpers here and in team.h must agree on that
 * id.
 */
#include <gmock/gmock.h>

#include "people/teams/own_key.h"
#include "people/teams/recipients.h"
#include "team.h"

namespace vostel::people {
namespace {

using testing::ElementsAre, testing::HasSubstr;

// Turns the outcome into text, so that one EXPECT_EQ covers success and failure. Going through
// Error lets results with different error types share this helper.
template <class T, class E>
std::string error_of(const std::expected<T, E>& result) {
  return result ? "no error" : Error(result.error()).text;
}

// Uses the same team id that Team signs with. Under another id, the signature of the root would
// already fail and hide the reason a test is after.
std::string refusal(const KeyChain& chain, std::optional<ChainPin> pin = {}) {
  return error_of(verify_team_key_chain("team-1", chain, std::move(pin)));
}

// Computed with an independent library: other devices and the server must get the same bytes.
TEST(KeyChain, MatchesVectorsOfAnIndependentLibrary) {
  // Anna's keys are filled from the fixed byte 7 and the first key counts from 0 to 31, so these
  // values are the same in every run. A mismatch means that the signed format or a hash has
  // changed, and chains signed elsewhere would no longer verify.
  Team team;
  auto& root = std::get<TeamKeyLink>(team.chain[0]);
  EXPECT_EQ(root.members[0].signingPublicKey, "6kpsY+KcUgq+9VB7Ey7F+ZVHdq6+vnuSQh7qaRRG0iw=");
  EXPECT_EQ(root.tekCommitment, "g2Mzmff2Asulouv/zHPob0GZJ7v2OwmyAMVKuJOU3h0=");
  auto message = signed_bytes("team-1", root);
  EXPECT_EQ(message.size(), 216);
  EXPECT_EQ(root.signature,
            "jbEvhO7vAgGghuCVcY/723YHgJ5Kh1l0aSSD2Cow+Y+j71g9SwtZE8sOxf4DvlCyIiaMFa2KBjbI3rHiajv7Cw==");
  // The digest is taken from the signed bytes and the signature, and is what drop() leaves in a
  // LinkStub. The link hash is a different value for the same link.
  EXPECT_EQ(link_digest(message, root.signature), "qTVZLHPcGj9AK4GPwJ5Wow9HTbHV2/Vh4wYzM50IsNQ=");
  EXPECT_EQ(link_hash("team-1", root), "2icSwyavjXBF7EQOfrXQvtP3sluueIrGuzeCh5lu/Eg=");
  EXPECT_EQ(link_hash("team-1", std::get<TeamKeyLink>(team.chain[1])),
            "N6a/5w5zL4rm9vbygd5Ui5EKKNYlANZa+5CT4YslRFU=");
}

TEST(KeyChain, ListsTheMembersAndTheCurrentKey) {
  Team team;
  auto chain = verified(team.chain);
  // Four links give sequence number 4, but only the rotation raised the key version, so that
  // stands at 2. Nothing was dropped, hence the first kept link is 1.
  EXPECT_EQ(chain.head.seq, 4);
  EXPECT_EQ(chain.tek_version, 2);
  EXPECT_THAT(chain.members, ElementsAre(team.anna.member(true), team.ben.member(), team.cleo.member(true)));
  EXPECT_EQ(chain.key_versions.size(), 2);
  EXPECT_EQ(chain.first_kept_seq, 1);
  EXPECT_TRUE(verify_chain_key_commitment(chain, 2, team.second_key));
  EXPECT_EQ(error_of(verify_chain_key_commitment(chain, 2, team.first_key)),
            "Team key chain refused: the key is not the one the chain commits to for v2");
  // The first key really was v1, yet it is refused: this check accepts only the current version,
  // whatever the key.
  EXPECT_EQ(error_of(verify_chain_key_commitment(chain, 1, team.first_key)),
            "Team key chain refused: v1 is not the team's current key (v2)");
  // The exact text pins the field names and their order. The key signer is Anna, who signed the
  // rotation in link 4, and firstUse comes from the second argument.
  EXPECT_EQ(record::to_text(chain_root(chain, false)),
            R"({"head":{"seq":4,"hash":")" + chain.head.hash +
                R"("},"tekVersion":2,"keySignerUserId":"user-a","firstUse":false})");
}

// Each case changes one thing in a valid chain. Changed parts that are signed are signed again, so that the
// signature isn't the reason for the rejection.
struct Lie {
  // The text after the common prefix "Team key chain refused: ", which the test adds itself.
  std::string reason;
  std::function<void(Team&)> tell;
};
// GoogleTest calls this to print the parameter, so a failing case shows its reason instead of raw
// bytes.
void PrintTo(const Lie& lie, std::ostream* out) { *out << lie.reason; }

// Counts from 1, as the error texts do: link(team, 3) is chain[2]. It throws if the chain is too
// short or the entry is a stub, so a case that drops links may use it only for those that are
// left.
TeamKeyLink& link(Team& team, size_t number) { return std::get<TeamKeyLink>(team.chain.at(number - 1)); }
// The signer is set before signed_bytes runs, so the signature is made over the link in its final
// state. Later links keep their prevHash, which no longer fits after this; a case must therefore
// expect a refusal at the changed link itself.
void sign_again(Team& team, size_t number, const Person& signer) {
  auto& changed = link(team, number);
  changed.signerUserId = signer.id;
  changed.signature = to_base64(signer.signing.sign(signed_bytes("team-1", changed)));
}

class Lies : public testing::TestWithParam<Lie> {};
// Comparing the whole text also fixes the order of the checks, since a changed link often breaks
// several rules at once.
TEST_P(Lies, AreRejectedWithTheirReason) {
  Team team;
  GetParam().tell(team);
  EXPECT_EQ(refusal(team.chain), "Team key chain refused: " + GetParam().reason);
}

// Cases without sign_again leave an outdated signature behind, so their reason must be found
// before the signature is checked. The number in a reason is the place in the chain: with link 3
// erased, the former link 4 stands third and is reported as "link 3: out of order".
INSTANTIATE_TEST_SUITE_P(
    KeyChain, Lies,
    testing::Values(
        Lie{"the team has no key chain", [](Team& team) { team.chain.clear(); }},
        Lie{"the head of the chain was dropped", [](Team& team) { team.chain = drop(team.chain, 4); }},
        Lie{"link 3: out of order", [](Team& team) { team.chain.erase(team.chain.begin() + 2); }},
        Lie{"link 2: dropped after a link that was kept",
            [](Team& team) { team.chain[1] = drop(team.chain, 2)[1]; }},
        Lie{"link 1: malformed digest", [](Team& team) { team.chain[0] = LinkStub{1, "AAAA"}; }},
        Lie{"link 4: malformed key commitment", [](Team& team) { link(team, 4).tekCommitment.pop_back(); }},
        Lie{"link 2: no signer", [](Team& team) { link(team, 2).signerUserId.clear(); }},
        Lie{"link 2: it lists no members (a link from before key transparency phase 5)",
            [](Team& team) { link(team, 2).members.clear(); }},
        Lie{"link 2: malformed member list", [](Team& team) { std::ranges::reverse(link(team, 2).members); }},
        Lie{"link 3: malformed member list",
            [](Team& team) {
              // The text has 2 + 41 + 1 = 44 characters, the base64 length of a 32-byte key, so
              // its length is not what gets it refused.
              link(team, 3).members[1].signingPublicKey = "AQ" + std::string(41, 'A') + "=";
            }},
        Lie{"link 2: lists no owner or admin", [](Team& team) { link(team, 2).members[0].admin = false; }},
        Lie{"link 3: does not follow the link before",
            [](Team& team) { link(team, 3).prevHash = link(team, 2).prevHash; }},
        Lie{"link 3: another key under the same version",
            [](Team& team) {
              // Link 3 still says v1 but now commits to the second key, so the key changes without
              // a new version.
              link(team, 3).tekCommitment = link(team, 4).tekCommitment;
              sign_again(team, 3, team.anna);
            }},
        Lie{"link 4: the version does not move up by one",
            [](Team& team) {
              // Link 3 has v1, so a rotation must say v2. Here it jumps from 1 to 3.
              link(team, 4).tekVersion = 3;
              sign_again(team, 4, team.anna);
            }},
        Lie{"link 4: signed by someone who may not sign",
            [](Team& team) { sign_again(team, 4, Person("user-d", 10)); }},
        Lie{"link 4: signed by a member who may only take themselves out",
            [](Team& team) { sign_again(team, 4, team.ben); }},
        // Cleo becomes an admin only in this link.
        Lie{"link 3: signed by someone who may not sign", [](Team& team) { sign_again(team, 3, team.cleo); }},
        Lie{"link 1: the root names a predecessor",
            [](Team& team) {
              // The value is the hash of the root itself, so it is well formed. It is refused
              // because a root has nothing before it.
              link(team, 1).prevHash = link(team, 2).prevHash;
              sign_again(team, 1, team.anna);
            }},
        Lie{"link 1: the root is not v1",
            [](Team& team) {
              link(team, 1).tekVersion = 2;
              sign_again(team, 1, team.anna);
            }},
        Lie{"link 1: the root must list exactly its signer",
            [](Team& team) {
              // Anna and Ben are still in the order of their ids, so the list is well formed and
              // only the rule for roots is broken.
              link(team, 1).members.push_back(team.ben.member());
              sign_again(team, 1, team.anna);
            }},
        Lie{"link 3: does not follow the dropped link before",
            [](Team& team) {
              // Links 1 and 2 become stubs. The hash of the second must still match the prevHash
              // of link 3, which here gets the hash of link 3 itself.
              team.chain = drop(team.chain, 2);
              link(team, 3).prevHash = link(team, 4).prevHash;
            }},
        Lie{"link 4: malformed key version",
            [](Team& team) {
              // With links 1 to 3 reduced to stubs, no earlier key version is left to compare
              // with. The version therefore has to be checked by itself, and 0 is refused.
              team.chain = drop(team.chain, 3);
              link(team, 4).tekVersion = 0;
            }},
        Lie{"link 2: malformed signature", [](Team& team) { link(team, 2).signature = "AAAA"; }},
        Lie{"link 2: the signature does not verify",
            [](Team& team) { link(team, 2).members[1].admin = true; }},
        // Under a key of small order, OpenSSL would accept this signature for every text. So members can't
        // have such a key.
        Lie{"link 1: malformed member list", [](Team& team) {
              // The array starts with 1 and the rest is zero. The key takes its first 32 bytes and
              // the signature all 64. The reason names the member list, so the key has to be
              // refused before the signature is tried.
              std::array<uint8_t, 64> forgery{1};
              link(team, 1).members[0].signingPublicKey = to_base64(std::span(forgery).first<32>());
              link(team, 1).signature = to_base64(forgery);
            }}));

TEST(KeyChain, IsAcceptedOnlyForItsTeam) {
  Team team;
  // The team id is part of the signed bytes, so a valid chain can't be passed off as another
  // team's. An empty id gets its own reason.
  EXPECT_EQ(error_of(verify_team_key_chain("team-2", team.chain, {})),
            "Team key chain refused: link 1: the signature does not verify");
  EXPECT_EQ(error_of(verify_team_key_chain("", team.chain, {})), "Team key chain refused: no team id");
}

TEST(KeyChain, MustExtendTheChainThatTheDeviceHasSeen) {
  Team team;
  // Verifies the first count links by themselves and pins their head, as a device would have done
  // when the chain was that long.
  auto pin_at = [&](size_t count) {
    auto chain = verified(KeyChain(team.chain.begin(), team.chain.begin() + count));
    return ChainPin{chain.head.seq, chain.head.hash, chain.tek_version};
  };
  auto refused = "Team key chain refused: it does not extend the chain this device verified before";

  // The chain may have grown since the pin, or have stayed as it was.
  EXPECT_EQ(refusal(team.chain, pin_at(3)), "no error");
  EXPECT_EQ(refusal(team.chain, pin_at(4)), "no error");
  EXPECT_EQ(refusal(drop(team.chain, 3), pin_at(2)), "no error") << "the hashes go through what was dropped";

  // Link 4 is gone while the pin has seen it: a server must not be able to go back to an earlier
  // state.
  auto former = team.chain;
  former.pop_back();
  EXPECT_EQ(refusal(former, pin_at(4)), refused);

  // This chain is valid by itself and also has four links, but its fourth is Cleo's removal of Ben
  // instead of the rotation. Only the pinned hash tells the two apart.
  auto fork = former;
  fork.push_back(must(sign_team_link(verified(former), team.cleo.signer(), Revoke{"user-b"})));
  EXPECT_EQ(refusal(fork, pin_at(4)), refused);

  // The hash still fits in both of these pins. A key version other than the chain's, or a sequence
  // number of 0 where links count from 1, is enough for a refusal.
  auto pin = pin_at(4);
  pin.tekVersion = 3;
  EXPECT_EQ(refusal(team.chain, pin), refused);
  pin = pin_at(4);
  pin.seq = 0;
  EXPECT_EQ(refusal(team.chain, pin), refused);
}

TEST(KeyChain, IsReadFromJson) {
  Team team;
  auto dropped = drop(team.chain, 1);
  // A chain may mix stubs and full links in one array. No tag says which is which: the fields
  // decide, so an entry with only a seq fits neither kind.
  auto text = fmt::format("[{},{}]", record::to_text(std::get<LinkStub>(dropped[0])),
                          record::to_text(std::get<TeamKeyLink>(dropped[1])));
  auto read = must(record::from_json<KeyChain>(json::parse(text)));
  EXPECT_EQ(std::get<LinkStub>(read[0]).digest, std::get<LinkStub>(dropped[0]).digest);
  // Equal hashes show that what the hash covers has survived the way through JSON.
  EXPECT_EQ(link_hash("team-1", std::get<TeamKeyLink>(read[1])),
            link_hash("team-1", std::get<TeamKeyLink>(dropped[1])));
  EXPECT_EQ(error_of(record::from_json<KeyChain>(json::parse(R"([{"seq":1}])"))),
            "data did not match any variant of untagged enum ChainEntry");

  // A link without a member list is read as one with an empty list. This leaves it to the
  // verification to refuse it with a reason, as the Lies above expect for link 2.
  auto old = record::to_json(std::get<TeamKeyLink>(team.chain[0]));
  old.get_object().erase("members");
  EXPECT_TRUE(std::get<TeamKeyLink>(must(record::from_json<ChainEntry>(old))).members.empty());
}

TEST(NewLink, FollowsTheRulesForChangingMembers) {
  Team team;
  auto chain = verified(team.chain);
  // Returns the refusal to sign, if there is one. Otherwise it verifies the longer chain, so the
  // rules for signing can't allow a link that other devices would reject.
  auto attempt = [&](const Person& signer, MemberChange change) {
    auto link = sign_team_link(chain, signer.signer(), change);
    if (!link) return link.error().text;
    auto longer = team.chain;
    longer.push_back(*link);
    return refusal(longer);
  };
  // The id user-0 sorts before user-a, so granting Dora has to put her at the front of the list,
  // not at its end. The other Ben has the right id but different keys: he can be granted as a
  // replacement, but can't sign as the listed Ben.
  Person dora("user-0", 10), other_ben("user-b", 11);
  struct {
    // A reference, so the people must outlive the table. Signer and change vary independently: Ben
    // may remove himself, but neither Anna nor add anyone.
    const Person& signer;
    MemberChange change;
    std::string outcome;
  } cases[] = {
      {team.cleo, Grant{dora.member()}, "no error"},
      {team.anna, Grant{other_ben.member()}, "no error"},
      {team.anna, Grant{team.ben.member(true)}, "no error"},
      {team.anna, Grant{team.ben.member()}, "The team's key chain already lists this member so"},
      {team.anna, Grant{ChainMember{"user-d", "AAAA", false}}, "This member has no valid signing key"},
      {team.anna, Revoke{"user-a"}, "no error"},
      {team.anna, Revoke{"user-d"}, "The team's key chain does not list this member"},
      {team.ben, Revoke{"user-b"}, "no error"},
      {team.ben, Revoke{"user-a"}, "Only an owner or admin may change this team's members"},
      {team.ben, Grant{dora.member()}, "Only an owner or admin may change this team's members"},
      {other_ben, Revoke{"user-b"}, "You are not a member in this team's key chain"},
  };
  for (auto& [signer, change, outcome] : cases) EXPECT_EQ(attempt(signer, change), outcome);

  // In the chain with only its root, Anna is the sole admin and can't leave. In the full chain
  // above she can, since Cleo is an admin too.
  KeyChain alone{team.chain[0]};
  EXPECT_EQ(error_of(sign_team_link(verified(alone), team.anna.signer(), Revoke{"user-a"})),
            "The team's key chain must keep an owner or admin");
  EXPECT_EQ(error_of(make_rotation_link(chain, team.ben.signer(), team.first_key)),
            "You are not an owner or admin in this team's key chain");
}

// When a server has dropped links, first use depends on what the device has seen and on how the account has
// sealed its key.
TEST(OwnKey, IsAcceptedOnFirstUseOnlyIfTheTeamWasNeverSeen) {
  Team team;
  auto whole = verified(team.chain);
  auto kept = drop(team.chain, 3);
  // Pins the chain as it was at seq, together with whether it had been accepted on first use then.
  // A pin at 2 carries key version 1, one at 4 carries version 2.
  auto pin = [&](uint32_t seq, bool first_use) {
    auto upto = verified(KeyChain(team.chain.begin(), team.chain.begin() + seq));
    return ChainPin{seq, upto.head.hash, upto.tek_version, {first_use}};
  };
  // Seals the second key for Ben, bound to the link that introduced it, and opens it again. The
  // flag says whether the account sealed it on first use. Refusals over dropped links become "seen
  // before", so the table below can name them briefly.
  auto open = [&](const VerifiedChain& chain, bool wrapped_on_first_use) -> std::string {
    auto wrap =
        crypto::to_text(must(wrap_tek(team.second_key, team.ben.data_key,
                                      {"team-1", chain.current_key().link_hash, 2}, wrapped_on_first_use)));
    auto key = open_team_tek(chain, team.ben.data_key, {wrap.ciphertext, wrap.nonce, 2});
    if (!key) return key.error().over_dropped_links ? "seen before" : key.error().text;
    return key->first_use ? "first use" : "checked";
  };
  // The same decision without a key of the account's own to vouch for the chain.
  auto accept = [](const VerifiedChain& chain) -> std::string {
    auto first_use = first_use_of_chain(chain);
    if (!first_use) return first_use.error().over_dropped_links ? "seen before" : first_use.error().text;
    return *first_use ? "first use" : "checked";
  };
  struct {
    // Take the pin at 2 on a chain that kept only link 4. Link 3 is gone, so the device can't
    // check what happened after its pin and refuses with "seen before". A key that the account
    // sealed after a check settles it as "checked". One sealed on first use does not, unless the
    // pin was itself a first use. A pin at 4 already covers the head, so its own mark decides.
    VerifiedChain chain;
    std::string accepted, opened, opened_on_first_use;
  } cases[] = {
      {whole, "checked", "checked", "checked"},
      {verified(kept), "first use", "checked", "first use"},
      {verified(kept, pin(4, false)), "checked", "checked", "checked"},
      {verified(kept, pin(4, true)), "first use", "first use", "first use"},
      {verified(kept, pin(2, false)), "seen before", "checked", "seen before"},
      {verified(kept, pin(2, true)), "seen before", "checked", "first use"},
  };
  for (auto& [chain, accepted, opened, opened_on_first_use] : cases) {
    EXPECT_EQ(accept(chain), accepted);
    EXPECT_EQ(open(chain, false), opened);
    EXPECT_EQ(open(chain, true), opened_on_first_use);
  }
}

TEST(OwnKey, OpensOnlyWithItsVersionAndLink) {
  Team team;
  auto chain = verified(team.chain);
  // Sealed for v1 and bound to the link that introduced that version, the first entry in
  // key_versions.
  auto wrap = crypto::to_text(must(
      wrap_tek(team.first_key, team.ben.data_key, {"team-1", chain.key_versions[0].link_hash, 1}, false)));
  // The ciphertext stays the same. Each call below differs from the one that works in just one
  // thing: the person, the version or the nonce.
  auto open = [&](const Person& who, int32_t version, std::string nonce) {
    return open_team_tek(chain, who.data_key, {wrap.ciphertext, nonce, version});
  };
  EXPECT_EQ(open(team.ben, 1, wrap.nonce)->key, team.first_key) << "an earlier key still opens";
  auto foreign = "Team key chain refused: this account's own key of the team does not belong to it";
  // Claiming v2 looks up another link than the one the key was sealed with, so opening fails just
  // as it does with Anna's data key.
  EXPECT_EQ(error_of(open(team.ben, 2, wrap.nonce)), foreign);
  EXPECT_EQ(error_of(open(team.anna, 1, wrap.nonce)), foreign);
  // The chain ends at v2, so there is no link to bind v3 to, and the reason says so instead of
  // calling the key foreign.
  EXPECT_EQ(error_of(open(team.ben, 3, wrap.nonce)),
            "Team key chain refused: it has no key link for v3, the key this account holds");
  EXPECT_EQ(error_of(open(team.ben, 1, "AAAA")), "Invalid TEK nonce length");
}

// Sealed with an independent library, as other devices do it: the counting key under a nonce of sevens.
TEST(TeamKeyWrap, MatchesVectorsOfAnIndependentLibrary) {
  Team team;
  // The binding is part of what was sealed, so the vectors below hold only for these exact values.
  TeamKeyBinding binding{"team-1", "abc=", 2};
  auto unwrap = [&](std::string_view text) {
    return unwrap_tek(crypto::from_text({std::string(text), "BwcHBwcHBwcHBwcH"}).value(), team.ben.data_key,
                      binding);
  };
  // Both texts hold the same key under the same nonce and binding. Whether it was sealed on first
  // use is told from the text alone.
  auto key = must(unwrap("2ZeGzJV51ZHbbDUBQCZmuPGzZxIXw6iKz0rkVjk6bBcAbEKExw7XH96cn5ExFbcz"));
  EXPECT_EQ(key.key, counting_key());
  EXPECT_FALSE(key.first_use);
  EXPECT_TRUE(must(unwrap("2ZeGzJV51ZHbbDUBQCZmuPGzZxIXw6iKz0rkVjk6bBet9S4WqfTaKwz8kDfd/Ywc")).first_use);

  // Ben opens this with his own exchange key and Anna's public one. The context names the inviter
  // first, then the invitee.
  EXPECT_EQ(must(open_invite_blob(
                {"wHgafLf7IV9ftpLshR9CDCedLcHFw9otzJpdMWpyYYhLPT+pmpQ0IhlfdjtKYgqD", "BwcHBwcHBwcHBwcH"},
                team.ben.exchange, team.anna.exchange_key(), {binding, "user-a", "user-b"})),
            counting_key());
}

TEST(Invite, OpensOnlyForItsRecipientSenderAndTeam) {
  Team team;
  InviteContext context{{"team-1", "link", 2}, "user-a", "user-b"};
  auto blob = crypto::to_text(
      must(create_invite_blob(team.second_key, team.anna.exchange, team.ben.exchange_key(), context)));
  auto open = [&](const Person& invitee, const Person& inviter, const InviteContext& context) {
    return open_invite_blob(blob, invitee.exchange, inviter.exchange_key(), context);
  };
  EXPECT_EQ(open(team.ben, team.anna, context).value(), team.second_key);
  // Opening takes the keys of both sides: neither another recipient nor another claimed sender
  // gets the key out.
  EXPECT_FALSE(open(team.cleo, team.anna, context));
  EXPECT_FALSE(open(team.ben, team.cleo, context));
  // Each function changes one field of a fresh copy, so every failure shows that this field alone
  // is bound to the blob.
  for (auto change : std::initializer_list<void (*)(InviteContext&)>{
           [](auto& it) { it.binding.link_hash = "other"; }, [](auto& it) { it.binding.version = 3; },
           [](auto& it) { it.binding.team_id = "team-2"; }, [](auto& it) { it.invitee_id = "user-c"; }}) {
    auto other = context;
    change(other);
    EXPECT_FALSE(open(team.ben, team.anna, other));
  }
  auto small_order = to_base64(crypto::PublicKey{});
  EXPECT_THAT(create_invite_blob(team.second_key, team.anna.exchange, small_order, context).error().detail,
              HasSubstr("small-order point"));
  // Changes the shared context, so it has to come last. The colon makes the id invalid, and the
  // invite is refused before anything is handed out.
  context.inviter_id = "user:a";
  EXPECT_EQ(create_invite_blob(team.second_key, team.anna.exchange, team.ben.exchange_key(), context)
                .error()
                .detail,
            "An invite names its team and members by plain ids");
}

TEST(KeyRecipients, MustBeMembersWhoHaveSignedTheirKeys) {
  Team team;
  auto chain = verified(team.chain);
  // Gives the exchange key twice: as the text to seal to and, next to the signing key, in the list
  // that vouches for it. The two must agree.
  auto recipient = [](const Person& person) {
    return KeyRecipient{
        person.id, person.exchange_key(), {person.signing.public_key(), person.exchange.public_key()}};
  };
  // Anna, user-a, is the one who rotates the key.
  auto check = [&](std::vector<KeyRecipient> recipients) {
    return error_of(check_rotation_recipients(chain, "user-a", recipients));
  };
  auto ben = recipient(team.ben), cleo = recipient(team.cleo);
  EXPECT_EQ(check({ben, cleo}), "no error");
  EXPECT_THAT(check({ben, ben}), HasSubstr("names a member twice"));
  // Anna is in the chain, but as the one rotating she doesn't count among the recipients, so she
  // is refused like a stranger.
  EXPECT_THAT(check({recipient(team.anna)}), HasSubstr("who is not a member"));
  EXPECT_THAT(check({recipient(Person("user-d", 10))}), HasSubstr("who is not a member"));

  // The server's own key in place of the member's: alone, and with a list that the server has signed.
  Person server("user-b", 66);
  // Ben's own list stays while the key to seal to is the server's. The second check below passes a
  // consistent entry under Ben's id, which fails because its signing key is not the one in the
  // chain.
  auto swapped = ben;
  swapped.exchange_key = server.exchange_key();
  EXPECT_THAT(check({swapped}), HasSubstr("not signed by the signing key the chain lists"));
  EXPECT_THAT(check({recipient(server)}), HasSubstr("not signed by the signing key the chain lists"));
}

}  // namespace
}  // namespace vostel::people
