#pragma once

#include "cache/metadata.h"
#include "people/transparency/epoch.h"

namespace vostel::people {

/// A key that the server handed out for a person, and for what.
struct ServedKey {
  enum class Kind { x25519, signing };
  Kind kind;
  std::string key;  ///< standard base64

  /// Whether it is the one that the person has published for this.
  bool is_listed_in(const crypto::CheckedKeyList& list) const;
};

/// What the log says of a person's keys.
struct KeyConfirmation {
  enum class Kind {
    not_checked,  ///< there is no log to ask
    no_list_yet,  ///< the person has published no keys, and the log knows of none
    kept,         ///< the log holds exactly these keys
    waiting,      ///< the log has promised to take them in, and still has time for it
  };
  Kind kind = Kind::not_checked;
  uint64_t epoch_id = 0;
  uint32_t revision = 0;  ///< of kept keys
};

/// What this device remembers of a person.
struct PersonSeen {
  std::optional<cache::VersionPin> revision;  ///< the newest, with the digest of its text
  std::optional<uint64_t> promised_at;        ///< since when the log owes a list, see read_promise_time()
};

/// What is remembered of a revision.
cache::VersionPin seen_record_of(uint32_t revision, std::string_view text);

/// Decides whether a key that the server handed out may be used. All refusals read the same to the user; the
/// log has the reason, and so has the error's detail.
Result<KeyConfirmation> verify_lookup_proof(const ServedPerson& person, const ServedKey& served,
                                            const PersonSeen& seen, const LogContext& context);

}  // namespace vostel::people
