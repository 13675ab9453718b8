#pragma once

#include <map>
#include <optional>

#include "people/transparency/known_logs.h"
#include "people/transparency/log_tree.h"
#include "people/transparency/promises.h"
#include "support/epoch_authority.h"

namespace vostel::test {

/// A person with an account.
struct Person {
  explicit Person(std::string id) : id(std::move(id)) {}

  /// The key list that the account publishes.
  crypto::SignedKeyList list(int64_t created_at) const;
  people::OwnKeys keys() const { return {signing.public_key(), exchange.public_key()}; }

  std::string id;
  crypto::SigningKey signing{crypto::Key32::random()};
  crypto::ExchangeKey exchange{crypto::Key32::random()};
};

/// A key-transparency log like the service's. Its answers are correct; a test makes one wrong by changing a
/// part of it.
class KeyLog {
 public:
  /// Its epochs are issued at `now` (seconds since 1970), and certified if it has a domain.
  explicit KeyLog(uint64_t now, std::optional<std::string> domain = {});

  void publish(const std::string& account, crypto::SignedKeyList list);
  void mark_gone(const std::string& account);
  /// Removes the revisions before this one from the tree.
  void prune(const std::string& account, uint32_t first);

  people::KeyTransparencyLookup lookup(const std::string& account);
  people::SelfAnswer history(const std::string& account, uint32_t from = 0);
  /// The server's answer about a person.
  people::ServedPerson served(const std::string& account, std::optional<crypto::SignedKeyList> list);

  people::KtLog known() const { return {key_.public_key(), domain_}; }
  people::LogContext context() const { return {.key_log = known(), .now = now, .trust = authority_.trust()}; }
  const EpochAuthority& authority() const { return authority_; }

  uint64_t now;
  uint64_t epoch = 1;  ///< increase it to start a new one

 private:
  struct Leaf {
    people::TreeHash key, hash;
  };
  using Leaves = std::span<const Leaf>;
  static std::pair<Leaves, Leaves> split(Leaves leaves, int depth);
  people::TreeHash hash(Leaves leaves, int depth) const;

  void add(const std::string& account, people::AuditRevision revision);
  people::CoPath path_to(const people::TreeHash& key) const;
  people::LookupEpoch current_epoch() const;
  Bytes prove(std::string_view account) const;
  people::VrfOutput place_of(std::string_view account) const;

  crypto::SigningKey key_{crypto::Key32::random()};
  std::optional<std::string> domain_;
  EpochAuthority authority_;
  std::map<std::string, std::vector<people::AuditRevision>> history_;  ///< without co-paths
  std::vector<Leaf> leaves_;                                           ///< by key
  mutable std::map<std::tuple<const Leaf*, size_t, int>, people::TreeHash> known_hashes_;
};

}  // namespace vostel::test
