/*
 * Keeps a key log in memory: a history of revisions for each account, and a sparse Merkle tree of
 * 256 levels over all of them. The tree is stored only as leaves_, sorted by key, and hashes and
 * paths are computed from ranges of that list on demand. A revision's key comes from the account's
 * place, which is the output of a verifiable random function, and the revision's number. Answers
 * combine the revisions, their paths, proofs that neighbouring revisions are absent, and the
 * current epoch.
 */
#include "support/key_log.h"

#include <fmt/chrono.h>
#include <sodium.h>

#include "base/encoding.h"
#include "support/must.h"

namespace vostel::test {
namespace {

using people::Revision;
using people::tree_key;
using people::TreeHash;
using Scalar = std::array<uint8_t, 32>;
using Hash = std::array<uint8_t, 64>;

// Depth 0 is the highest bit of the first byte. Depth 10 reads key[1] and shifts it by 5.
bool is_right(const TreeHash& key, int depth) { return key[depth / 8] >> (7 - depth % 8) & 1; }

Hash sha512(std::initializer_list<ByteView> parts) {
  Bytes all;
  for (auto part : parts) append(all, part);
  Hash digest;
  crypto_hash_sha512(digest.data(), all.data(), all.size());
  return digest;
}

Scalar reduced(const Hash& hash) {
  Scalar scalar;
  crypto_core_ed25519_scalar_reduce(scalar.data(), hash.data());
  return scalar;
}

Scalar times(const Scalar& scalar, const Scalar& point) {
  Scalar result;
  // The scalar is used as it is, since clamping would change the nonce and break the proof.
  if (crypto_scalarmult_ed25519_noclamp(result.data(), scalar.data(), point.data()) != 0) std::abort();
  return result;
}

}  // namespace

crypto::SignedKeyList Person::list(int64_t created_at) const {
  return must(crypto::sign_key_list(signing, exchange, id, created_at));
}

// Without a domain, epochs have neither a certificate nor the previous chain hash.
KeyLog::KeyLog(uint64_t now, std::optional<std::string> domain)
    : now(now), domain_(std::move(domain)), authority_(now) {}

void KeyLog::publish(const std::string& account, crypto::SignedKeyList list) {
  people::AuditRevision revision{{.kind = Revision::list, .value = std::move(list.data)}};
  revision.signature = std::move(list.signature);
  add(account, std::move(revision));
}

void KeyLog::mark_gone(const std::string& account) {
  add(account, {{.kind = Revision::gone, .value = "7:" + std::string(40, 'a')}});
}

void KeyLog::add(const std::string& account, people::AuditRevision revision) {
  auto& history = history_[account];
  // Numbers continue after the newest revision that is left, so they start at 0 again if prune()
  // has removed all of them.
  revision.revision = history.empty() ? 0 : history.back().revision + 1;
  revision.minEpochId = epoch;
  auto key = tree_key(place_of(account), revision.revision);
  auto after = std::ranges::lower_bound(leaves_, key, {}, &Leaf::key);
  // The cache is keyed by addresses and sizes of ranges in leaves_, which mean something else once
  // leaves are inserted or erased.
  known_hashes_.clear();
  leaves_.insert(after, {key, revision_leaf_hash(key, revision).value()});
  history.push_back(std::move(revision));
}

// Removes the revisions below `first` from both the history and the tree, so that their absence
// can be proven. The others keep their numbers.
void KeyLog::prune(const std::string& account, uint32_t first) {
  known_hashes_.clear();
  auto place = place_of(account);
  std::erase_if(history_[account], [&](auto& revision) {
    if (revision.revision >= first) return false;
    std::erase_if(leaves_, [&](auto& leaf) { return leaf.key == tree_key(place, revision.revision); });
    return true;
  });
}

people::KeyTransparencyLookup KeyLog::lookup(const std::string& account) {
  auto history = this->history(account);
  people::KeyTransparencyLookup lookup{.formatVersion = 1,
                                       .epoch = std::move(history.epoch),
                                       .vrfProof = std::move(history.vrfProof),
                                       .nextAbsence = std::move(history.nextAbsence)};
  // history() returns revisions in ascending order, so the last is the newest. An account without
  // revisions gets only the proof that its next one is absent.
  if (!history.revisions.empty()) lookup.newest = std::move(history.revisions.back());
  return lookup;
}

people::SelfAnswer KeyLog::history(const std::string& account, uint32_t from) {
  auto place = place_of(account);
  people::SelfAnswer answer{.formatVersion = 1,
                            .vrfPublicKey = to_hex(key_.public_key()),
                            .epoch = current_epoch(),
                            .label = people::log_label(account),
                            .vrfProof = to_hex(prove(account))};
  uint32_t next = 0;
  for (auto revision : history_[account]) {
    // Skipped revisions count too, so that nextAbsence is right even if `from` lies beyond the
    // newest one.
    next = revision.revision + 1;
    if (revision.revision < from) continue;
    // The first returned revision is later than requested only if earlier ones are gone, so the
    // absence of its predecessor is proven. With revisions 3 and 4 left and `from` 0, that is 2,
    // and nextAbsence is for 5.
    if (answer.revisions.empty() && revision.revision > from)
      answer.previousAbsence = path_to(tree_key(place, revision.revision - 1));
    revision.coPath = path_to(tree_key(place, revision.revision));
    answer.revisions.push_back(std::move(revision));
  }
  answer.nextAbsence = path_to(tree_key(place, next));
  return answer;
}

people::ServedPerson KeyLog::served(const std::string& account, std::optional<crypto::SignedKeyList> list) {
  return {account, std::move(list), lookup(account)};
}

// The leaves must be sorted and agree in all bits above `depth`; only then do those with a 0 bit
// here come before those with a 1 bit.
std::pair<KeyLog::Leaves, KeyLog::Leaves> KeyLog::split(Leaves leaves, int depth) {
  auto middle = std::ranges::partition_point(leaves, [&](auto& leaf) { return !is_right(leaf.key, depth); });
  return {{leaves.begin(), middle}, {middle, leaves.end()}};
}

TreeHash KeyLog::hash(Leaves leaves, int depth) const {
  if (leaves.empty()) return people::empty_tree;
  // The recursion adds entries while `known` is still in use, so the container's iterators must
  // survive insertions.
  auto [known, is_new] = known_hashes_.try_emplace({leaves.data(), leaves.size(), depth});
  if (!is_new) return known->second;
  TreeHash hash;
  if (leaves.size() > 1) {
    auto [left, right] = split(leaves, depth);
    hash = people::tree_node_hash(this->hash(left, depth + 1), this->hash(right, depth + 1));
  } else {
    hash = leaves.front().hash;
    // A lone leaf needs no more splitting: it is hashed upwards with empty siblings, from level
    // 255 to `depth`. Keys must be unique, as two equal ones would never be separated.
    for (int level = 256; level-- > depth;)
      hash = is_right(leaves.front().key, level) ? people::tree_node_hash(people::empty_tree, hash)
                                                 : people::tree_node_hash(hash, people::empty_tree);
  }
  return known->second = hash;
}

// Works for present and absent keys alike, as it only follows the key's bits. Siblings are listed
// from the root downwards, and empty ones are left out; the bitmap tells at which depths there is
// one. A sibling at depth 10 sets bit 5 of byte 1.
people::CoPath KeyLog::path_to(const TreeHash& key) const {
  people::CoPath path;
  TreeHash bitmap{};
  Leaves leaves = leaves_;
  for (int depth = 0; depth < 256; ++depth) {
    auto [left, right] = split(leaves, depth);
    if (is_right(key, depth)) std::swap(left, right);
    if (!right.empty()) {
      bitmap[depth / 8] |= 1 << (7 - depth % 8);
      path.siblings.push_back(to_hex(hash(right, depth + 1)));
    }
    leaves = left;
  }
  path.bitmap = to_hex(bitmap);
  return path;
}

people::LookupEpoch KeyLog::current_epoch() const {
  // The previous hash is a fixed one, so the chain hash changes only with the tree's root, not
  // with the epoch's number.
  auto root = hash(leaves_, 0), previous = crypto::sha256(as_bytes("the epoch before"));
  Bytes linked = to_bytes(previous);
  append(linked, root);
  auto chain = crypto::sha256(linked);
  people::LookupEpoch current{
      .id = epoch,
      .rootHash = to_hex(root),
      .chainHash = to_hex(chain),
      .issuanceTime = fmt::format("{:%FT%TZ}", fmt::gmtime(static_cast<time_t>(now)))};
  if (!domain_) return current;
  current.previousChainHash = to_hex(previous);
  current.certificate = authority_.certify(authority_.plan({chain, epoch, now}, *domain_));
  return current;
}

/// ECVRF_prove of RFC 9381.
Bytes KeyLog::prove(std::string_view account) const {
  auto label = people::log_label(account);
  auto expanded = sha512({key_.secret().view()});
  Hash secret{};
  // The first half of the expanded key becomes the secret scalar, clamped as in Ed25519; the upper
  // 32 bytes stay zero because reduced() takes 64. The second half is kept for the nonce.
  std::copy_n(expanded.begin(), 32, secret.begin());
  secret[0] &= 248;
  secret[31] = (secret[31] & 127) | 64;
  Scalar x = reduced(secret);

  auto h = people::vrf_encode_to_curve(key_.public_key(), as_bytes(label)).value();
  auto gamma = times(x, h);
  // The nonce depends only on the key and the label, so an account's proof is the same each time.
  // One nonce with two different challenges would reveal the secret scalar.
  auto k = reduced(sha512({ByteView(expanded).last(32), h}));
  Scalar k_b;
  crypto_scalarmult_ed25519_base_noclamp(k_b.data(), k.data());
  const uint8_t begin[] = {3, 2}, end[] = {0};
  auto hash = sha512({begin, key_.public_key(), h, gamma, k_b, times(k, h), end});
  Scalar c{}, s;
  // The challenge is cut to 16 bytes, and the rest stays zero to fill a scalar. Then s = c * x +
  // k, and the proof has 32 + 16 + 32 = 80 bytes.
  std::copy_n(hash.begin(), 16, c.begin());
  crypto_core_ed25519_scalar_mul(s.data(), c.data(), x.data());
  crypto_core_ed25519_scalar_add(s.data(), s.data(), k.data());

  Bytes proof = to_bytes(gamma);
  append(proof, ByteView(c).first(16));
  append(proof, s);
  return proof;
}

people::VrfOutput KeyLog::place_of(std::string_view account) const {
  auto label = people::log_label(account);
  // The place is read from a proof that has just been verified, so a mistake in prove() shows up
  // here and not only in the code under test.
  return people::vrf_verify(key_.public_key(), as_bytes(label), prove(account)).value();
}

}  // namespace vostel::test
