#pragma once

#include "cache/metadata.h"
#include "people/transparency/epoch.h"

namespace vostel::people {

/// A key that the server has sent for a person, and its purpose.
struct ServedKey {
  enum class Kind { x25519, signing };
  Kind kind;
  std::string key;  ///< standard base64

  /// Whether the person has published it for this purpose.
  bool is_listed_in(const crypto::CheckedKeyList& list) const;
};

/// What the log says about a person's keys.
struct KeyConfirmation {
  enum class Kind {
    not_checked,  ///< the account's server has no log
    no_list_yet,  ///< the person has published no keys, and the log has none
    kept,         ///< the log contains exactly these keys
    waiting,      ///< the log has promised to add them, and the time limit hasn't passed
  };
  Kind kind = Kind::not_checked;
  uint64_t epoch_id = 0;
  uint32_t revision = 0;  ///< only for `kept`
};

/// What this device has stored about a person.
struct PersonSeen {
  std::optional<cache::VersionPin> revision;  ///< the newest one, with the digest of its text
  std::optional<uint64_t> promised_at;        ///< since when the log owes a list, see read_promise_time()
};

/// The record of a revision for storing.
cache::VersionPin seen_record_of(uint32_t revision, std::string_view text);

/// Decides whether a key from the server may be used. The user gets the same message for every error; the
/// reason is in the error's detail and in the log file.
Result<KeyConfirmation> verify_lookup_proof(const ServedPerson& person, const ServedKey& served,
                                            const PersonSeen& seen, const LogContext& context);

}  // namespace vostel::people
