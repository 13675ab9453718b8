#pragma once

#include "crypto/hash.h"
#include "people/transparency/log_records.h"
#include "people/transparency/vrf.h"

/// The log's tree. It has one leaf for each revision of each account, at a position that only the log's key
/// can determine. The root hash covers all leaves.
namespace vostel::people {

using TreeHash = crypto::Digest;

/// The hash of an empty part of the tree, and of a missing leaf.
inline constexpr TreeHash empty_tree{};

TreeHash tree_node_hash(const TreeHash& left, const TreeHash& right);

/// The position of a revision. Its bits, the highest first, are the path from the root to the leaf.
TreeHash tree_key(const VrfOutput& account, uint32_t revision);

/// Returns nothing when no log would accept such a revision.
std::optional<TreeHash> revision_leaf_hash(const TreeHash& key, const Revision& revision);

/// Checks that the tree has this leaf at this position. With `empty_tree` as the leaf, checks that there is
/// none.
bool verify_co_path(const TreeHash& root, const TreeHash& key, const TreeHash& leaf, const CoPath& path);

/// The log's proof of an account's newest revision.
struct RevisionProof {
  TreeHash root;
  Bytes vrf_proof;
  const Revision* newest;  ///< null when the account has none
  const CoPath& next_absence;
};

/// Checks that the newest revision is in the tree under this label, that none follows it, and that it isn't
/// older than the one seen before. The error contains the reason. Returns the position of the account's
/// revisions.
Result<VrfOutput> check_revision_proof(const crypto::PublicKey& log_key, std::string_view label,
                                       const RevisionProof& proof, std::optional<uint32_t> seen);

/// The label of an account's revisions in the log.
std::string log_label(std::string_view account);

}  // namespace vostel::people
