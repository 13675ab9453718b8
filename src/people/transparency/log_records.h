#pragma once

#include "crypto/account_keys.h"
#include "record/record.h"

/// The responses of a key-transparency log, as pages pass them. They must be checked against the log's own
/// key before use. Texts are hexadecimal unless stated otherwise.
namespace vostel::people {

/// A published state of the log.
struct LookupEpoch {
  uint64_t id;
  std::string rootHash, chainHash;
  std::string issuanceTime;                      ///< RFC 3339
  std::optional<std::string> previousChainHash;  ///< this and the next one: only if the log has a domain
  std::optional<std::string> certificate;        ///< PEM: the leaf, its issuer, further ones up to a root
};
BOOST_DESCRIBE_STRUCT(LookupEpoch, (),
                      (id, rootHash, chainHash, issuanceTime, previousChainHash, certificate))

/// The path from a leaf of the log's tree to its root: one bit for each depth, and the siblings where the bit
/// is set.
struct CoPath {
  std::string bitmap;
  std::vector<std::string> siblings;
};
BOOST_DESCRIBE_STRUCT(CoPath, (), (bitmap, siblings))

/// One step in the history of an account's keys.
struct Revision {
  static constexpr uint8_t list = 1, gone = 2;

  uint32_t revision;
  uint8_t kind;
  std::string value;  ///< the text of a signed key list, or a mark that the keys are gone
  uint64_t minEpochId;
  CoPath coPath;
};
BOOST_DESCRIBE_STRUCT(Revision, (), (revision, kind, value, minEpochId, coPath))

/// The newest revision of an account.
struct KeyTransparencyLookup {
  uint32_t formatVersion;
  LookupEpoch epoch;
  std::string vrfProof;
  std::optional<Revision> newest;
  CoPath nextAbsence;  ///< proves that no later revision exists
  bool pending;        ///< the log has a change of this account that isn't in the tree yet
};
BOOST_DESCRIBE_STRUCT(KeyTransparencyLookup, (),
                      (formatVersion, epoch, vrfProof, newest, nextAbsence, pending))

struct AuditRevision : Revision {
  std::optional<std::string> signature;  ///< only of a list: standard base64
};
BOOST_DESCRIBE_STRUCT(AuditRevision, (Revision), (signature))

/// The history of an account, from a certain revision on.
struct SelfAnswer {
  uint32_t formatVersion;
  std::string vrfPublicKey;  ///< of the log that has responded
  LookupEpoch epoch;
  std::string label;
  std::string vrfProof;
  std::vector<AuditRevision> revisions;
  std::optional<CoPath> previousAbsence;  ///< proves that earlier revisions are no longer in the tree
  CoPath nextAbsence;
  bool pending;
};
BOOST_DESCRIBE_STRUCT(SelfAnswer, (),
                      (formatVersion, vrfPublicKey, epoch, label, vrfProof, revisions, previousAbsence,
                       nextAbsence, pending))

/// What the server has sent about a person: their published keys, if any, and the log's response about them.
struct ServedPerson {
  std::string userId;
  std::optional<crypto::SignedKeyList> signedKeyList;
  std::optional<KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(ServedPerson, (), (userId, signedKeyList, keyTransparency))

}  // namespace vostel::people
