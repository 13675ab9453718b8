/*
 * Checks the hashes of a binary tree with 256 levels, in which a revision's key decides the place
 * of its leaf. The tests build a key from a VRF output and a revision number, hash the revision
 * into a leaf, and follow a co-path from that leaf up to the root. Fixed vectors hold the hashes
 * in place, and the tables show that a co-path or a revision is accepted in one exact form.
 */
#include "people/transparency/log_tree.h"

#include <gtest/gtest.h>

#include <numeric>

#include "base/encoding.h"

namespace vostel::people {
namespace {

VrfOutput counting() {
  VrfOutput output;
  std::iota(output.begin(), output.end(), 0);
  return output;
}

// The key is the first 28 bytes of the output followed by the revision in four bytes, highest
// first. 258 is 00000102, whose two different nonzero bytes would reveal a wrong byte order.
const TreeHash key = tree_key(counting(), 258);
const Revision revision{.revision = 258, .kind = Revision::list, .value = "list", .minEpochId = 9};

// Computed with an independent library: all devices and the log must get the same hashes.
TEST(LogTree, MatchesVectorsOfAnIndependentLibrary) {
  EXPECT_EQ(to_hex(key), "000102030405060708090a0b0c0d0e0f101112131415161718191a1b00000102");
  auto leaf = revision_leaf_hash(key, revision).value();
  EXPECT_EQ(to_hex(leaf), "f1f05ee427b60f3630a97f74d6df4784e69fc4c530b67f36a2f2c0f26cee619b");
  EXPECT_EQ(to_hex(tree_node_hash(leaf, empty_tree)),
            "5dd5a3ef1246750ec930efb38b6788fd17fddc032896e4d3ff9bb89a1ce1c1c4");
  auto root = from_hex("77b148d2ca4fe6cf7292bddd41715656eec2dfd2fa20fba734a7da02c851bbc6")
                  .and_then(exactly<32>)
                  .value();
  // A clear bit in the bitmap stands for an empty sibling, so a path with no bit set lists no
  // siblings.
  EXPECT_TRUE(verify_co_path(root, key, leaf, {std::string(64, '0'), {}}));
  EXPECT_TRUE(verify_co_path(empty_tree, key, empty_tree, {std::string(64, '0'), {}}));
}

TEST(LogTree, RejectsCoPathsInAnyOtherForm) {
  const std::string sibling(64, 'a');
  auto leaf = revision_leaf_hash(key, revision).value();
  TreeHash root = leaf;
  // Works upwards from the leaf. The condition compares before it decrements, so the body sees
  // depths 255 down to 1, and depth 0 is left for the line after the loop, which has the real
  // sibling. A set key bit, counted from the highest bit of the first byte, puts the node on the
  // right.
  for (int depth = 256; depth-- > 1;)
    root = key[depth / 8] >> (7 - depth % 8) & 1 ? tree_node_hash(empty_tree, root)
                                                 : tree_node_hash(root, empty_tree);
  root = tree_node_hash(root, from_hex(sibling).and_then(exactly<32>).value());
  // The digit 8 is binary 1000, which marks depth 0 alone. The "c" further down is 1100 and also
  // marks depth 1, where the empty sibling is spelled out instead of left to a clear bit.
  const std::string bitmap = "8" + std::string(63, '0');
  struct Case {
    const char* what;
    CoPath path;
    bool holds;
  };
  const Case cases[] = {
      {"honest", {bitmap, {sibling}}, true},
      {"a sibling too many", {bitmap, {sibling, sibling}}, false},
      {"a sibling too few", {bitmap, {}}, false},
      {"an empty sibling", {"c" + std::string(63, '0'), {sibling, std::string(64, '0')}}, false},
      {"upper case", {bitmap, {std::string(64, 'A')}}, false},
      {"a short bitmap", {"80", {sibling}}, false},
  };
  for (auto& [what, path, holds] : cases) EXPECT_EQ(verify_co_path(root, key, leaf, path), holds) << what;
}

TEST(LogTree, HasLeavesOnlyForValidRevisions) {
  const std::string digits(40, 'a');
  struct Case {
    uint8_t kind;
    std::string value;
    bool has_leaf;
  };
  // The value of a gone revision is a number, a colon and 40 lower-case hex digits. The number has
  // 1 to 12 digits and no leading zero, though a single 0 is fine. A list only has to be non-empty
  // here, and kind 3 has no leaf.
  const Case cases[] = {
      {Revision::list, "{}", true},
      {Revision::list, "", false},
      {Revision::gone, "0:" + digits, true},
      {Revision::gone, "123456789012:" + digits, true},
      {Revision::gone, "00:" + digits, false},
      {Revision::gone, "1234567890123:" + digits, false},
      {Revision::gone, ":" + digits, false},
      {Revision::gone, "1:" + digits.substr(1), false},
      {Revision::gone, "1:A" + digits.substr(1), false},
      {3, "{}", false},
  };
  for (auto& [kind, value, has_leaf] : cases)
    EXPECT_EQ(revision_leaf_hash(key, {.kind = kind, .value = value}).has_value(), has_leaf) << value;
}

}  // namespace
}  // namespace vostel::people
