#pragma once

#include "crypto/account_keys.h"
#include "record/record.h"

/// What a key-transparency log says, as pages hand it over. Nothing in it holds before it has been checked
/// against the log's own key; texts are hexadecimal where nothing else is said.
namespace vostel::people {

/// One state of the log that was made public.
struct LookupEpoch {
  uint64_t id;
  std::string rootHash, chainHash;
  std::string issuanceTime;                      ///< RFC 3339
  std::optional<std::string> previousChainHash;  ///< both only when a log has a domain
  std::optional<std::string> certificate;  ///< PEM: the leaf, its issuer, what is between them and a root
};
BOOST_DESCRIBE_STRUCT(LookupEpoch, (),
                      (id, rootHash, chainHash, issuanceTime, previousChainHash, certificate))

/// The way from a leaf of the log's tree to its root: one bit for each depth, and the siblings whose bit is
/// set.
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
  std::string value;  ///< the text of a signed key list, or what marks the keys gone
  uint64_t minEpochId;
  CoPath coPath;
};
BOOST_DESCRIBE_STRUCT(Revision, (), (revision, kind, value, minEpochId, coPath))

/// The newest revision of one account.
struct KeyTransparencyLookup {
  uint32_t formatVersion;
  LookupEpoch epoch;
  std::string vrfProof;
  std::optional<Revision> newest;
  CoPath nextAbsence;  ///< shows that no later revision is there
  bool pending;        ///< the log has a change of this account that isn't in the tree yet
};
BOOST_DESCRIBE_STRUCT(KeyTransparencyLookup, (),
                      (formatVersion, epoch, vrfProof, newest, nextAbsence, pending))

struct AuditRevision : Revision {
  std::optional<std::string> signature;  ///< of a list: standard base64
};
BOOST_DESCRIBE_STRUCT(AuditRevision, (Revision), (signature))

/// The history of one account from some revision on.
struct SelfAnswer {
  uint32_t formatVersion;
  std::string vrfPublicKey;  ///< of the log that answers
  LookupEpoch epoch;
  std::string label;
  std::string vrfProof;
  std::vector<AuditRevision> revisions;
  std::optional<CoPath> previousAbsence;  ///< shows that what came before has left the tree
  CoPath nextAbsence;
  bool pending;
};
BOOST_DESCRIBE_STRUCT(SelfAnswer, (),
                      (formatVersion, vrfPublicKey, epoch, label, vrfProof, revisions, previousAbsence,
                       nextAbsence, pending))

/// What the server hands out of a person: the keys that they have published, if any, and the log's answer
/// about them.
struct ServedPerson {
  std::string userId;
  std::optional<crypto::SignedKeyList> signedKeyList;
  std::optional<KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(ServedPerson, (), (userId, signedKeyList, keyTransparency))

}  // namespace vostel::people
