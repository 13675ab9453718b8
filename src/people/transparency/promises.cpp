/*
 * Settles whether a log has kept its promise to add a list. check_log_promise() audits the log's
 * answer and searches it for the promised digest; if that yields nothing, the promise's age
 * decides between waiting and broken.
 */
#include "people/transparency/promises.h"

#include <ranges>

#include "base/log.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::kt::promise"};

uint32_t revision_before(const LogPromise& promise) {
  // Revision 0 has no predecessor, and subtracting would wrap to the highest number.
  return promise.from_revision == 0 ? 0 : promise.from_revision - 1;
}

/// Returns the revision that keeps the promise, or null.
const AuditRevision* find_promised(const LogPromise& promise, const SelfAnswer& answer) {
  auto found = std::ranges::find_if(answer.revisions, [&](auto& revision) {
    return revision.revision >= promise.from_revision && revision.kind == Revision::list &&
           crypto::sha256(as_bytes(revision.value)) == promise.list_digest;
  });
  return found == answer.revisions.end() ? nullptr : &*found;
}

}  // namespace

bool is_overdue(uint64_t promised_at, uint64_t now) {
  // The first comparison prevents the unsigned subtraction from wrapping when the clock is behind
  // the promise. A promise exactly `patience` old is already overdue.
  return now > promised_at && now - promised_at >= patience;
}

uint32_t revision_to_ask_from(const std::vector<LogPromise>& promises) {
  if (promises.empty()) return 0;
  // Promises from revisions 7 and 4 give 3, so one request covers both. The range must not be
  // empty, hence the return above.
  return std::ranges::min(promises | std::views::transform(revision_before));
}

PromiseOutcome check_log_promise(const LogPromise& promise, uint32_t from,
                                 const std::optional<SelfAnswer>& answer, const LogContext& context) {
  if (answer) {
    std::optional<uint32_t> seen;
    if (promise.from_revision > 0) seen = promise.from_revision - 1;
    auto proven = audit_self_answer(*answer, promise.person, from, seen, context);
    // A failed audit doesn't break the promise by itself. It counts like no answer, and the age
    // decides below.
    if (!proven)
      log.warn("[KT] promise for {}: {}", promise.person, proven.error().text);
    else if (auto* revision = find_promised(promise, *answer))
      return PromiseKept{answer->epoch.id, revision->revision};
  }
  if (!is_overdue(promise.promised_at, context.now)) return PromiseWaiting{};
  log.warn("[KT] the log promised a list of {} and has not shown it", promise.person);
  return PromiseBroken{promise.promised_at};
}

}  // namespace vostel::people
