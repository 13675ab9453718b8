#pragma once

#include "people/transparency/lookup.h"

/// Safety numbers, which two people compare outside of vostel to verify each other's keys, and the results of
/// these comparisons.
namespace vostel::people {

struct SafetyAccount {
  std::string_view id;
  const crypto::PublicKey& signing_key;
};
/// Returns 60 digits, which are the same on both sides.
Result<std::string> safety_number(const SafetyAccount& one, const SafetyAccount& other);

/// The user's decision about a person's safety number. If it was verified, only the key that was compared is
/// accepted for that person.
struct SafetyMark {
  std::string person;
  record::Nullable<std::string> signingKey;  ///< standard base64
  bool verified;
  uint64_t updatedAt;  ///< in milliseconds since 1970

  /// Whether the mark may be stored: its key must be valid, and a verified mark must have one.
  bool is_sound() const;
  bool is_for(const crypto::PublicKey& signing_key) const;
};
BOOST_DESCRIBE_STRUCT(SafetyMark, (), (person, signingKey, verified, updatedAt))

/// The stored form. Parsing a text in any other form returns nothing.
std::string write_safety_mark(const SafetyMark& mark);
std::optional<SafetyMark> parse_safety_mark(std::string_view person, std::string_view stored);

enum class SafetyNumberStatus {
  verified,
  changed,  ///< verified, but the person has another key now
  unverified,
};
BOOST_DESCRIBE_ENUM(SafetyNumberStatus, verified, changed, unverified)
SafetyNumberStatus status_of(const std::optional<SafetyMark>& mark, const crypto::PublicKey& signing_key);

/// A person's safety number in the form for pages, or the reason why there is none.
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

/// Rejects keys of a person whose safety number was verified with another key. `stored` is the person's mark
/// as stored, if there is one. An unreadable mark leads to rejection, too, since it may have been a verified
/// one.
Result<void> check_safety_mark(const std::optional<std::string>& stored, const ServedPerson& person,
                               const ServedKey& served);

}  // namespace vostel::people
