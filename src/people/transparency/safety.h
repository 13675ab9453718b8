#pragma once

#include "people/transparency/lookup.h"

/// What two people compare outside of vostel to be sure of each other's keys, and what was found.
namespace vostel::people {

struct SafetyAccount {
  std::string_view id;
  const crypto::PublicKey& signing_key;
};
/// 60 digits that are the same on both sides.
Result<std::string> safety_number(const SafetyAccount& one, const SafetyAccount& other);

/// What the user decided about a person's number. A verified one ties the person to the key that was
/// compared.
struct SafetyMark {
  std::string person;
  record::Nullable<std::string> signingKey;  ///< standard base64
  bool verified;
  uint64_t updatedAt;  ///< in milliseconds since 1970

  /// Whether it may be kept: a key must be one, and a verified mark needs it.
  bool is_sound() const;
  bool is_for(const crypto::PublicKey& signing_key) const;
};
BOOST_DESCRIBE_STRUCT(SafetyMark, (), (person, signingKey, verified, updatedAt))

/// As it is stored. A text of another form gives no mark.
std::string write_safety_mark(const SafetyMark& mark);
std::optional<SafetyMark> parse_safety_mark(std::string_view person, std::string_view stored);

enum class SafetyNumberStatus {
  verified,
  changed,  ///< verified, but with another key than the person has now
  unverified,
};
BOOST_DESCRIBE_ENUM(SafetyNumberStatus, verified, changed, unverified)
SafetyNumberStatus status_of(const std::optional<SafetyMark>& mark, const crypto::PublicKey& signing_key);

/// A person's number as pages show it, or why there is none.
struct SafetyNumberReady {
  static constexpr std::string_view tag = "ready";
  std::string userId, safetyNumber, signingKey;
  SafetyNumberStatus status;
};
struct SafetyNumberNoList {  ///< the person has published no keys yet
  static constexpr std::string_view tag = "noList";
  std::string userId;
};
struct SafetyNumberRefused {
  static constexpr std::string_view tag = "refused";
  std::string userId, reason;
};
BOOST_DESCRIBE_STRUCT(SafetyNumberReady, (), (userId, safetyNumber, signingKey, status))
BOOST_DESCRIBE_STRUCT(SafetyNumberNoList, (), (userId))
BOOST_DESCRIBE_STRUCT(SafetyNumberRefused, (), (userId, reason))
using SafetyNumberResult =
    record::Tagged<"state", SafetyNumberReady, SafetyNumberNoList, SafetyNumberRefused>;

/// Refuses keys of a person whose number was verified with another one. `stored` is the person's mark as it
/// is stored, if there is one; one that can't be read refuses, too, since it may have been verified.
Result<void> check_safety_mark(const std::optional<std::string>& stored, const ServedPerson& person,
                               const ServedKey& served);

}  // namespace vostel::people
