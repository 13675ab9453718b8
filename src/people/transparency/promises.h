#pragma once

#include "people/transparency/audit.h"

/// A log may promise to add a list that it doesn't contain yet. These promises are stored, to check later
/// that the log has kept them.
namespace vostel::people {

struct LogPromise {
  std::string person;
  crypto::Digest list_digest;  ///< SHA-256 of the promised text
  uint32_t from_revision;      ///< the list must appear in this revision or a later one
  uint64_t epoch_id;           ///< the log's epoch at the time of the promise
  uint64_t promised_at;        ///< in seconds since 1970

  bool operator==(const LogPromise&) const = default;
};

/// The possible states of a promise.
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

/// Returns the first revision of a person's history that is needed to check these promises.
uint32_t revision_to_ask_from(const std::vector<LogPromise>& promises);

/// Checks a promise against the log's response about the person, which starts with the revision `from`.
/// Without a valid response, only the promise's age counts.
PromiseOutcome check_log_promise(const LogPromise& promise, uint32_t from,
                                 const std::optional<SelfAnswer>& answer, const LogContext& context);

}  // namespace vostel::people
