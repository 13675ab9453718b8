#pragma once

#include <numeric>

#include "base/encoding.h"
#include "people/teams/new_link.h"
#include "support/must.h"

/// People and a team for tests.
namespace vostel::people {

using test::must;

/// An account with keys that are the same in every run.
struct Person {
  Person(std::string id, uint8_t secret)
      : id(std::move(id)),
        signing(key_of(secret)),
        exchange(key_of(secret + 100)),
        data_key(key_of(secret + 50)) {}

  static crypto::Key32 key_of(uint8_t byte) {
    std::array<uint8_t, 32> bytes;
    bytes.fill(byte);
    return crypto::Key32(std::move(bytes));
  }
  ChainSigner signer() const { return {id, signing}; }
  std::string signing_key() const { return to_base64(signing.public_key()); }
  std::string exchange_key() const { return to_base64(exchange.public_key()); }
  ChainMember member(bool admin = false) const { return {id, signing_key(), admin}; }

  std::string id;
  crypto::SigningKey signing;
  crypto::ExchangeKey exchange;
  crypto::Key32 data_key;
};

inline crypto::Key32 counting_key() {
  std::array<uint8_t, 32> bytes;
  std::iota(bytes.begin(), bytes.end(), 0);
  return crypto::Key32(std::move(bytes));
}

inline VerifiedChain verified(const KeyChain& chain, std::optional<ChainPin> pin = {}) {
  return must(verify_team_key_chain("team-1", chain, std::move(pin)));
}

/// Replaces the first `count` links by what a server keeps after dropping them.
inline KeyChain drop(KeyChain chain, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    auto& link = std::get<TeamKeyLink>(chain[i]);
    chain[i] = LinkStub{link.seq, link_digest(signed_bytes("team-1", link), link.signature)};
  }
  return chain;
}

/// Team team-1: Anna created it, added Ben, then added Cleo as an admin, then gave it its second key.
struct Team {
  Person anna{"user-a", 7}, ben{"user-b", 8}, cleo{"user-c", 9};
  crypto::Key32 first_key = counting_key(), second_key = Person::key_of(0x22);
  KeyChain chain{make_root_link("team-1", anna.signer(), first_key)};

  Team() {
    grant(anna, ben.member());
    grant(anna, cleo.member(true));
    chain.push_back(must(make_rotation_link(verified(chain), anna.signer(), second_key)));
  }
  void grant(const Person& by, ChainMember member) {
    chain.push_back(must(sign_team_link(verified(chain), by.signer(), Grant{std::move(member)})));
  }
};

}  // namespace vostel::people
