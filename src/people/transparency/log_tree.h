#pragma once

#include "crypto/hash.h"
#include "people/transparency/log_records.h"
#include "people/transparency/vrf.h"

/// The log's tree: one leaf for each revision of each account, at a place that only the log's key can tell.
/// Its root stands for all of them.
namespace vostel::people {

using TreeHash = crypto::Digest;

/// What stands for an empty part of the tree, and for a leaf that isn't there.
inline constexpr TreeHash empty_tree{};

TreeHash tree_node_hash(const TreeHash& left, const TreeHash& right);

/// The place of a revision; its bits, the highest first, lead from the root to the leaf.
TreeHash tree_key(const VrfOutput& account, uint32_t revision);

/// Nothing when no log would keep such a revision.
std::optional<TreeHash> revision_leaf_hash(const TreeHash& key, const Revision& revision);

/// Whether the tree holds this leaf at this place; `empty_tree` asks whether there is none.
bool verify_co_path(const TreeHash& root, const TreeHash& key, const TreeHash& leaf, const CoPath& path);

/// What the log proves an account's newest revision with.
struct RevisionProof {
  TreeHash root;
  Bytes vrf_proof;
  const Revision* newest;  ///< null when the account has none
  const CoPath& next_absence;
};

/// Fails, with the reason, unless the newest revision is in the tree under this label, none follows it, and
/// it isn't older than the one seen before. Gives where the account's revisions lie.
Result<VrfOutput> check_revision_proof(const crypto::PublicKey& log_key, std::string_view label,
                                       const RevisionProof& proof, std::optional<uint32_t> seen);

/// Under which an account's revisions are filed.
std::string log_label(std::string_view account);

}  // namespace vostel::people
