/*
 * Recomputes root hashes of a sparse binary tree with 256 levels, to check what a log claims about
 * an account. check_revision_proof() turns the label into a VRF output and that output into a leaf
 * position, then has verify_co_path() climb from the leaf to the root. It does so for the newest
 * revision, if there is one, and once more with an empty leaf for the revision after it. The
 * functions keep no state, and each result depends on the arguments alone.
 */
#include "people/transparency/log_tree.h"

#include "base/encoding.h"
#include "crypto/fields.h"

namespace vostel::people {
namespace {

constexpr int depth = 256;
// The first byte differs between leaves and inner nodes, so that the input of one hash can't pass
// for that of the other.
constexpr uint8_t leaf_mark = 0, node_mark = 1;

/// All numbers in the log's hashes are big-endian.
using TreeFields = crypto::Fields<std::endian::big, uint32_t>;

// Index 0 is the highest bit of the first byte. Index 10, for example, is in byte 1 under the mask
// 0x80 >> 2 = 0x20.
bool is_set(const TreeHash& bits, int index) { return bits[index / 8] & 0x80 >> index % 8; }

/// Accepts lower case only, so that there is a single way to write a co-path.
std::optional<TreeHash> from_lower_hex(std::string_view text) {
  if (text.find_first_of("ABCDEF") != text.npos) return {};
  return from_hex(text).and_then(exactly<32>);
}

/// Accepts "12:" followed by 40 lower-case hexadecimal digits.
bool marks_keys_gone(std::string_view value) {
  size_t colon = value.find(':');
  if (colon == value.npos) return false;
  auto number = value.substr(0, colon), digest = value.substr(colon + 1);
  return !number.empty() && number.size() <= 12 && number.find_first_not_of("0123456789") == number.npos &&
         (number == "0" || number[0] != '0') && digest.size() == 40 &&
         digest.find_first_not_of("0123456789abcdef") == digest.npos;
}

}  // namespace

TreeHash tree_node_hash(const TreeHash& left, const TreeHash& right) {
  // Without this case, an empty subtree would have a different hash at each height, and a co-path
  // couldn't simply leave out its empty siblings.
  if (left == empty_tree && right == empty_tree) return empty_tree;
  std::array<uint8_t, 65> node{node_mark};
  std::ranges::copy(right, std::ranges::copy(left, node.begin() + 1).out);
  return crypto::sha256(node);
}

TreeHash tree_key(const VrfOutput& account, uint32_t revision) {
  TreeHash key;
  auto number = TreeFields().add(revision).bytes();
  // The revision's bytes take the place of the last bytes of the VRF output. The revisions of one
  // account therefore share a long prefix and differ only at the end of the path.
  std::ranges::copy(number,
                    std::ranges::copy_n(account.begin(), key.size() - number.size(), key.begin()).out);
  return key;
}

std::optional<TreeHash> revision_leaf_hash(const TreeHash& key, const Revision& revision) {
  bool sound = revision.kind == Revision::list   ? !revision.value.empty()
               : revision.kind == Revision::gone ? marks_keys_gone(revision.value)
                                                 : false;
  if (!sound) return {};
  Bytes leaf{leaf_mark};
  append(leaf, key);
  leaf.push_back(revision.kind);
  append(leaf, crypto::sha256(as_bytes(revision.value)));
  append(leaf, TreeFields().add(revision.minEpochId).bytes());
  return crypto::sha256(leaf);
}

bool verify_co_path(const TreeHash& root, const TreeHash& key, const TreeHash& leaf, const CoPath& path) {
  auto bitmap = from_lower_hex(path.bitmap);
  if (!bitmap) return false;
  std::array<TreeHash, depth> siblings{};
  auto next = path.siblings.begin();
  for (int level = 0; level < depth; ++level) {
    if (!is_set(*bitmap, level)) continue;
    if (next == path.siblings.end()) return false;
    auto sibling = from_lower_hex(*next++);
    // An empty sibling must be expressed by a clear bit. Accepting it here as well would allow two
    // spellings of the same path.
    if (!sibling || *sibling == empty_tree) return false;
    siblings[level] = *sibling;
  }
  // Siblings left over have no bit in the bitmap, so the path is malformed.
  if (next != path.siblings.end()) return false;

  TreeHash hash = leaf;
  // Climbs from level 255 to level 0. A set bit in the key means that the current hash is the
  // right child, so the sibling goes to the left.
  for (int level = depth; level-- > 0;)
    hash = is_set(key, level) ? tree_node_hash(siblings[level], hash) : tree_node_hash(hash, siblings[level]);
  return hash == root;
}

Result<VrfOutput> check_revision_proof(const crypto::PublicKey& log_key, std::string_view label,
                                       const RevisionProof& proof, std::optional<uint32_t> seen) {
  auto* newest = proof.newest;
  // With revision 5 seen before, 5 passes and 4 fails. An answer without any revision fails even
  // if only revision 0 was seen.
  if (uint32_t shown = newest ? newest->revision : 0; seen && (!newest || shown < *seen))
    return fail(fmt::format("revision {} is older than revision {}, seen before", shown, *seen));

  auto account = vrf_verify(log_key, as_bytes(label), proof.vrf_proof);
  if (!account) return fail("the VRF proof does not belong to this label");

  uint32_t next = 0;
  if (newest) {
    next = newest->revision + 1;
    auto key = tree_key(*account, newest->revision);
    auto leaf = revision_leaf_hash(key, *newest);
    // The highest uint32_t wraps to 0 here and is refused, as no following position would exist to
    // prove empty.
    if (next == 0 || !leaf) return fail(fmt::format("revision {} does not decode", newest->revision));
    if (!verify_co_path(proof.root, key, *leaf, newest->coPath))
      return fail(fmt::format("revision {} is not in the tree", newest->revision));
  }
  // Without a newest revision, `next` is still 0, so this proves that the account has no first
  // revision.
  if (!verify_co_path(proof.root, tree_key(*account, next), empty_tree, proof.next_absence))
    return fail("a newer revision than the one shown is in the tree");
  return *account;
}

std::string log_label(std::string_view account) { return fmt::format("uid:{}", account); }

}  // namespace vostel::people
