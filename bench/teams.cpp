// needs: vault/sharing
//
// How long a page waits when it opens a team with a long history, and when an admin gives the team a new key.
// Both include reading and writing JSON text, like the page's call.

#include <spdlog/spdlog.h>

#include "crypto/entry_binding.h"
#include "crypto/entry_seal.h"
#include "people/teams/team.h"
#include "people/teams/team_payload.h"
#include "vault/sharing/rotation.h"

namespace vostel::bench {
namespace {

using people::Person, test::must;

// The loop in long_chain checks the length only between rounds, and a round with a full team adds
// three links, so the chain can end up to two links longer than this.
constexpr int members = 50, links = 1000, entries = 10'000;

// Hands back the result of the work, so that a measured step can also supply the input of the next
// one. The clock stops before the result is used or destroyed.
template <class Work>
auto measure(std::string_view name, Work work) {
  auto begun = std::chrono::steady_clock::now();
  auto result = work();
  std::chrono::duration<double> time = std::chrono::steady_clock::now() - begun;
  fmt::print("{} vostel {:.3f} s\n", name, time.count());
  return result;
}

/// The key chain of a team whose members come and go, with a new key each time a member leaves.
std::string long_chain(const Person& admin, crypto::Key32& key) {
  // `key` goes in as the key of the root link and comes out as that of the last rotation. The
  // caller must seal its entries with the latter.
  people::KeyChain chain{people::make_root_link("t1", admin.signer(), key)};
  auto verified = must(people::verify_team_key_chain("t1", chain, {}));
  // Moves the verified state on by hand, so that the next link is signed on top of this one
  // without checking the growing chain again each time. The link is moved last, because its hash
  // and fields are read first.
  auto add = [&](people::TeamKeyLink link) {
    verified.head = {link.seq, people::link_hash("t1", link)};
    verified.members = link.members;
    verified.tek_version = link.tekVersion;
    verified.tek_commitment = link.tekCommitment;
    chain.push_back(std::move(link));
  };
  for (int next = 0; chain.size() < links; ++next) {
    // A full team first loses its second member, then gets a new key. The key is replaced before
    // the rotation link is made, since the link is built from it. The grant below fills the free
    // place, so from then on each round adds three links.
    if (verified.members.size() == members) {
      add(must(people::sign_team_link(verified, admin.signer(), people::Revoke{verified.members[1].userId})));
      key = crypto::Key32::random();
      add(must(people::make_rotation_link(verified, admin.signer(), key)));
    }
    // The new member's secret key is dropped at once, because the admin signs all links here.
    // Numbering by `next` keeps the ids distinct, even after members have left.
    crypto::SigningKey joined(crypto::Key32::random());
    people::Grant grant{{fmt::format("member-{:04}", next), to_base64(joined.public_key()), false}};
    add(must(people::sign_team_link(verified, admin.signer(), grant)));
  }
  json::array text;
  for (auto& link : chain) text.push_back(record::to_json(std::get<people::TeamKeyLink>(link)));
  return json::serialize(text);
}

// Odd numbers become fingerprints and even ones hosts. Both are sealed in full, but only a
// fingerprint hands over its payload too: entry 1 has key, payload, nonce and binding, entry 2
// just the sealed key.
vault::RotateTeamTekEntryInput entry(int number, const crypto::Key32& team_key) {
  bool is_known_host = number % 2;
  auto id = fmt::format("entry-{}", number);
  auto bound_to = must(crypto::team_binding("t1", id, ""));
  auto payload =
      fmt::format(R"({{"hostname":"web-{}.example.com","port":22,"fingerprint":"SHA256:uNiVztks"}})", number);
  auto sealed = must(crypto::seal_entry(as_bytes(payload), bound_to, crypto::EntryOwner::team(team_key)));
  auto key = crypto::to_text(sealed.key), text = crypto::to_text(sealed.payload);
  vault::RotateTeamTekEntryInput input{is_known_host ? "fingerprint" : "host", id, key.ciphertext, key.nonce};
  if (is_known_host) {
    input.encryptedPayload = text.ciphertext;
    input.payloadNonce = text.nonce;
    input.payloadAad = bound_to;
  }
  return input;
}

void run() {
  Person admin("admin", 7);
  // long_chain replaces this key through its reference, so the entries and the team payload below
  // are sealed with the team's last key.
  auto key = crypto::Key32::random();
  auto chain_text = long_chain(admin, key);
  auto chain = measure(fmt::format("check-{}-links", links), [&] {
    auto entries = must(record::from_json<people::KeyChain>(must(record::parse(chain_text))));
    return must(people::verify_team_key_chain("t1", entries, {}));
  });

  // Sealing and writing the entries happens before the clock starts. Only reading them back
  // belongs to the measured rotation.
  json::array sealed;
  for (int i = 0; i < entries; ++i) sealed.push_back(record::to_json(entry(i, key)));
  auto entries_text = json::serialize(sealed);
  people::TeamKeyManagerState teams;
  // Reads the version and link hash from `chain`, so it must come before the chain is moved into
  // the rotation.
  teams.load("t1", {key.clone(), chain.tek_version, chain.current_key().link_hash}, people::Role::owner);
  vault::TeamRotation rotation{
      .chain = std::move(chain),
      .team = teams.find("t1")->clone(),
      .own_id = "admin",
      .signing_key = crypto::SigningKey(admin.signing.secret().clone()),
      .exchange_key = crypto::ExchangeKey(admin.exchange.secret().clone()),
      .data_key = admin.data_key.clone(),
      .payload = crypto::to_text(people::seal_team_payload(as_bytes("{}"), key, "t1")),
  };
  // Goes through the rotation's own chain, as the local one has been moved from. The members made
  // up in long_chain have no exchange keys, so the admin's stands in for each of them.
  for (auto& member : rotation.chain.members)
    if (member.userId != "admin") rotation.members.push_back({member.userId, admin.exchange_key(), {}});
  measure(fmt::format("rotate-{}-entries", entries), [&] {
    rotation.entries = must(
        record::from_json<std::vector<vault::RotateTeamTekEntryInput>>(must(record::parse(entries_text))));
    return record::to_text(must(rotation.run()).result);
  });
}

}  // namespace
}  // namespace vostel::bench

int main() {
  spdlog::set_level(spdlog::level::warn);
  vostel::bench::run();
}
