/*
 * Replaces a crashing release with the version named in the plan. An attempt is counted in the run
 * marker first; then the release is looked up, reported on, downloaded, verified and installed,
 * and finally the pages' record of updates is rewritten. The kind of error decides what happens to
 * the counted attempt: it is given back, kept, or raised to the limit. Failures to report or to
 * rewrite the record are only logged and don't change the result.
 */
#include "update/rollback.h"

#include <boost/url/url.hpp>

#include "base/clock.h"
#include "base/log.h"
#include "rt/race.h"
#include "rt/threads.h"
#include "settings/store_file.h"
#include "update/release_service.h"
#include "update/release_signature.h"
#include "update/state_file.h"

namespace vostel::update {

/// The report about a crash loop that the release service gets.
struct CrashGuardEvent {
  template <class T>
  using Nullable = record::Nullable<T>;

  // The members are in alphabetical order, and the designated initializers in report() must follow
  // the order of declaration.
  std::string arch = "x64", channel;
  Nullable<int64_t> durationMs;
  Nullable<std::string> errorCode;
  std::string eventType, fromVersion;
  int64_t occurredAt;
  std::string platform = "linux", reporterId, ring, toVersion;
};
BOOST_DESCRIBE_STRUCT(CrashGuardEvent, (),
                      (arch, channel, durationMs, errorCode, eventType, fromVersion, occurredAt, platform,
                       reporterId, ring, toVersion))

namespace {

using namespace std::chrono_literals;

constexpr Log log{"vostel_lib::update::crash_guard"};

// The limits apply to each request separately: two reports add at most 10 seconds, and the lookup
// and the download may take 180 seconds each.
constexpr auto report_limit = 5s, request_limit = 180s;
// Includes the entry for the rollback itself, so at most two older ones are kept.
constexpr size_t most_history = 3;

Task<> report(wire::web::HttpsClient& https, const Program& program, const RollbackPlan& plan,
              std::string event, std::optional<std::string> error_code, int64_t occurred_at) {
  // Nothing is sent unless the user has agreed and there is an id to report under.
  if (!plan.report || !plan.diagnosticsId) co_return;
  CrashGuardEvent body{.channel = plan.channel,
                       .errorCode = std::move(error_code),
                       .eventType = event,
                       .fromVersion = plan.fromVersion,
                       .occurredAt = occurred_at,
                       .reporterId = *plan.diagnosticsId,
                       .ring = plan.ring,
                       .toVersion = plan.toVersion};
  auto answer =
      co_await rt::within(report_limit, https.send({.method = wire::web::http::verb::post,
                                                    .url = program.publisher.api + "/api/releases/events",
                                                    .headers = {{"Content-Type", "application/json"}},
                                                    .body = to_bytes(record::to_text(body))}));
  // The outer value is empty after a timeout; the inner one holds the request's own error. The
  // text repeats report_limit, so change both together.
  if (!answer || !*answer)
    log.warn("[CrashGuard] Failed to report {}: {}", event,
             answer ? answer->error().text : "no answer within 5 seconds");
}

// Builds the address in the form that pin_update_endpoint accepts, with the plan's version as its
// only `targetVersion`.
std::string rollback_check_url(const Program& program, const RollbackPlan& plan) {
  boost::urls::url url(release_check_url(program.publisher));
  auto query = url.params();
  // The placeholders stay unfilled here; pin_update_endpoint replaces them. Boost.URL
  // percent-encodes their braces when it appends them.
  query.append({"target", "{{target}}"});
  query.append({"arch", "{{arch}}"});
  query.append({"currentVersion", "{{current_version}}"});
  query.append({"channel", plan.channel});
  query.append({"ring", plan.ring});
  query.append({"targetVersion", plan.toVersion});
  if (plan.testerId) {
    query.append({"internal", "1"});
    query.append({"installId", *plan.testerId});
  }
  return std::string(url.buffer());
}

struct RollbackError {
  enum class Kind {
    no_connection,   ///< the rollback wasn't tried
    failed,          ///< a later start may try again
    cannot_succeed,  ///< the release's signature is wrong
  };
  Kind kind;
  std::string reason;
};
using enum RollbackError::Kind;

/// Runs a request with a time limit. After any failure, a later start may try again.
template <class T>
Task<Result<T, RollbackError>> in_time(Task<Result<T, wire::web::HttpError>> request) {
  auto answer = co_await rt::within(request_limit, std::move(request));
  // A timeout is `failed` and not `no_connection`, so it uses up an attempt.
  if (!answer) co_return std::unexpected(RollbackError{failed, "The server did not answer in time."});
  if (!*answer)
    co_return std::unexpected(
        RollbackError{answer->error().connected ? failed : no_connection, answer->error().text});
  co_return std::move(**answer);
}

Task<Result<void, RollbackError>> run_rollback(const Program& program, wire::web::HttpsClient& https,
                                               const RollbackPlan& plan, int64_t now) {
  auto url = pin_update_endpoint(program, rollback_check_url(program, plan), plan.toVersion);
  if (!url) co_return std::unexpected(RollbackError{failed, url.error().text});
  // The lookup comes before the reports because it shows whether there is a connection. Without
  // one, the function returns here, and no time is spent on reports that can't arrive. Other
  // errors stay in `found` until the reports are sent.
  auto found = co_await in_time(find_release(https, std::move(*url), plan.toVersion));
  if (!found && found.error().kind == no_connection) co_return std::unexpected(found.error());

  // After three crashes, the error code is "crash_loop_3".
  co_await report(https, program, plan, "crash_loop_detected",
                  fmt::format("crash_loop_{}", plan.marker.crashes), now);
  co_await report(https, program, plan, "rollback_started", {}, now);

  // Returns an error that the lookup left behind, now that the crash loop has been reported.
  auto release = CO_TRY(std::move(found));
  if (!release) co_return std::unexpected(RollbackError{failed, plan.toVersion + " is not available"});
  auto file = CO_TRY(co_await in_time(download_release(https, *release)));
  // Hashing and installing block, so they run on another thread. The lambda may capture by
  // reference because this coroutine waits for it, which keeps `file` and `release` alive.
  co_return co_await rt::run_blocking([&]() -> Result<void, RollbackError> {
    // Must come before install(), since the download checked only the size. The version is the
    // plan's and not the one in the service's answer, so an answer with another release fails.
    auto sound =
        verify_release_signature(file, release->signature, plan.toVersion, program.publisher.updater_key);
    // This covers every error of the verification, even an unreadable updater key, and ends
    // further attempts.
    if (!sound) return std::unexpected(RollbackError{cannot_succeed, sound.error().text});
    auto installed = install(program, file);
    if (!installed) return std::unexpected(RollbackError{failed, installed.error().text});
    return {};
  });
}

/// Changes the pages' record of updates as if they had installed the older release themselves.
json::object state_after_rollback(json::object state, const RollbackPlan& plan, int64_t now) {
  // The new entry comes first, and older ones follow in their stored order.
  json::array history{{{"version", plan.toVersion},
                       {"installedAt", now},
                       {"confirmedAt", nullptr},
                       {"rolledBackFromVersion", plan.fromVersion}}};
  // Returns null for an entry that isn't an object or has no text as its version. Such entries are
  // dropped below, so the entries in `history` always have a version to compare.
  auto version_of = [](const json::value& entry) -> const json::string* {
    auto* members = entry.if_object();
    auto* version = members ? members->if_contains("version") : nullptr;
    return version ? version->if_string() : nullptr;
  };
  auto* old = state.if_contains("installedHistory");
  // A missing history, or one that isn't an array, counts as empty. For a rollback to 1.4.0, the
  // versions 1.5.0, 1.4.0, 1.3.0, 1.2.0 become 1.4.0, 1.5.0, 1.3.0: the duplicate is skipped, and
  // the limit of three drops the last.
  for (auto& entry : old && old->is_array() ? old->get_array() : json::array()) {
    auto* version = version_of(entry);
    if (history.size() == most_history || !version) continue;
    if (std::ranges::none_of(history, [&](auto& taken) { return *version_of(taken) == *version; }))
      history.push_back(entry);
  }
  state["installedHistory"] = std::move(history);
  state["currentVersion"] = plan.toVersion;
  // Replaces the whole pending update, so nothing remains of one that was waiting for the release
  // being left.
  state["pendingUpdate"] = {{"releaseId", "rollback:" + plan.toVersion},
                            {"targetVersion", plan.toVersion},
                            {"downloadedArtifactPath", nullptr},
                            {"downloadedArtifactSha256", nullptr},
                            {"downloadedAt", now},
                            {"installScheduled", true},
                            {"installMode", "now"},
                            {"deadlineAt", nullptr}};
  // The run marker needs no such reset: record_run_start() begins at zero when the version
  // differs.
  state["crashLoopCounter"] = 0;
  return state;
}

Task<> record_rollback(const Program& program, const RollbackPlan& plan, int64_t now) {
  settings::StoreFile store(program.data_folder / state_file_name);
  auto* state = store.find("updateState");
  // Starts from a copy of the stored state, so members that the rollback doesn't set are kept. A
  // missing or malformed state counts as empty.
  auto before = state && state->is_object() ? state->get_object() : json::object();
  json::object changes{{"updateState", state_after_rollback(std::move(before), plan, now)}};
  if (auto saved = co_await store.change(std::move(changes)); !saved)
    log.error("[CrashGuard] Failed to record the rollback: {}", saved.error().text);
}

}  // namespace

Task<bool> crash_guard_rollback(const Program& program, wire::web::HttpsClient& https, RollbackPlan plan) {
  auto count_attempts = [&](uint32_t attempts) {
    plan.marker.rollbackAttempts = attempts;
    write_run_marker(program, plan.marker);
  };
  uint32_t attempts_before = plan.marker.rollbackAttempts;
  count_attempts(attempts_before + 1);  // counts this attempt even if it is interrupted
  // Taken once, so that the reports, the history and the pending update all carry the same time.
  int64_t now = now_ms();
  auto done = co_await run_rollback(program, https, plan, now);
  if (done) {
    // Runs only after the installation. If it fails, the program must still restart, because the
    // older release is already in place.
    co_await record_rollback(program, plan, now);
    log.info("[CrashGuard] Rolled back to {}; restarting", plan.toVersion);
    co_return true;
  }
  auto& [kind, reason] = done.error();
  if (kind == no_connection) {
    // Gives the attempt back, so starts without a connection don't use up the limit.
    count_attempts(attempts_before);
    log.error("[CrashGuard] Rollback not tried: {}", reason);
  } else if (kind == cannot_succeed) {
    // Stores the limit itself, so the marker shows no attempts left even if this was the first.
    count_attempts(most_rollback_attempts);
    log.error("[CrashGuard] Rollback cannot succeed: {}", reason);
  } else {
    log.error("[CrashGuard] Rollback attempt {} of {} failed: {}", plan.marker.rollbackAttempts,
              most_rollback_attempts, reason);
  }
  co_return false;
}

}  // namespace vostel::update
