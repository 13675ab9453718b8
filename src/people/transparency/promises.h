#pragma once

#include "people/transparency/audit.h"

/// A log may say that it will take in a list that it doesn't hold yet. Its word is kept here, so that it can
/// be held to it.
namespace vostel::people {

struct LogPromise {
  std::string person;
  crypto::Digest list_digest;  ///< SHA-256 of the promised text
  uint32_t from_revision;      ///< where it must appear, or later
  uint64_t epoch_id;           ///< in which it was promised
  uint64_t promised_at;        ///< in seconds since 1970

  bool operator==(const LogPromise&) const = default;
};

/// What has become of a promise.
struct PromiseKept {
  static constexpr std::string_view tag = "kept";
  uint64_t epochId;
  uint32_t revision;
};
struct PromiseWaiting {
  static constexpr std::string_view tag = "waiting";
};
struct PromiseBroken {
  static constexpr std::string_view tag = "broken";
  uint64_t since;
};
BOOST_DESCRIBE_STRUCT(PromiseKept, (), (epochId, revision))
BOOST_DESCRIBE_STRUCT(PromiseWaiting, (), ())
BOOST_DESCRIBE_STRUCT(PromiseBroken, (), (since))
using PromiseOutcome = record::Tagged<"outcome", NotChecked, PromiseKept, PromiseWaiting, PromiseBroken>;

bool is_overdue(uint64_t promised_at, uint64_t now);

/// From which revision on a person's history must be asked for to check these promises.
uint32_t revision_to_ask_from(const std::vector<LogPromise>& promises);

/// Holds a promise against the log's answer about the person, asked from the revision `from` on. Without an
/// answer, or with one that doesn't hold, only its age counts.
PromiseOutcome check_log_promise(const LogPromise& promise, uint32_t from,
                                 const std::optional<SelfAnswer>& answer, const LogContext& context);

}  // namespace vostel::people
