/*
 * Starts, tracks and ends the logs of terminal sessions. start decides whether a session is
 * logged, opens the log and adds an entry, which a follow task then watches. That task turns
 * changes in the log's writer into states for pages, and removes the entry when the writer is done
 * and the session has ended. Other calls can run during a co_await, so what was checked before one
 * may no longer hold after it.
 */
#include "sessions/terminal/log_registry.h"

#include <algorithm>

#include "base/log.h"
#include "rt/race.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;

constexpr Log log{"vostel_lib::ssh::session_log"};

constexpr auto time_to_open = 5s;
// How long the end of a session is delayed for its log. A healthy disk needs less, so that pages usually hear
// of the log's end before the session's.
constexpr auto time_to_close = 200ms;

const bridge::EventOf<SessionLogStatus> session_log_changed("ssh-session-log");

Result<LogFile> open_log(const LogFolder& folder, const std::string& label) {
  auto ready = TRY(folder.create_log_folder());
  std::time_t now = std::time(nullptr);
  std::tm local_time;
  ::localtime_r(&now, &local_time);
  return LogFile::create(std::move(ready.path), log_file_stem(label, local_time), ready.allow_unprotected);
}

// Looks at the state before it waits, so a log that is ready already causes no delay.
Task<SessionLog::State> opened(std::shared_ptr<SessionLog> log) {
  for (;;) {
    auto state = log->state();
    if (!state.file.empty() || state.failure) co_return state;
    co_await log->changed().wait();
  }
}

}  // namespace

bool SessionLogRegistry::allows(const Request& request) const {
  // A host without a team passes. With a team, it must be among the allowed teams of the request
  // and not forbidden since, so a team that is in both lists is refused.
  return !request.team_id || (std::ranges::count(request.allowed_teams, *request.team_id) > 0 &&
                              !forbidden_teams_.contains(*request.team_id));
}

std::shared_ptr<SessionLogRegistry::Entry> SessionLogRegistry::latest(const std::string& session_id) const {
  auto [first, end] = entries_.equal_range(session_id);
  // A multimap keeps equal keys in the order of insertion, so the last one is the newest.
  return first == end ? nullptr : std::prev(end)->second;
}

bool SessionLogRegistry::is_logged(const std::string& session_id) const {
  auto entry = latest(session_id);
  // The entry of an ended session can remain while its log closes. It doesn't count, so that a new
  // session can use the id at once.
  return entry && !entry->session_ended;
}

void SessionLogRegistry::tell(const Entry& entry) const {
  // Pages know a log by its session id alone. A late "closed" from a replaced log would look like
  // the end of the new one.
  if (!entry.replaced) states_.events.emit(session_log_changed(), entry.status);
}

Task<std::optional<SessionLogRegistry::Started>> SessionLogRegistry::start(Request request) {
  const std::string& id = request.session_id;
  auto* signed_in = request.scope.user_id();
  if (!signed_in) co_return std::nullopt;
  std::string user_id = *signed_in;
  bool wanted = request.choice ? *request.choice == HostChoice::on : states_.settings.session_log(user_id);
  if (!wanted) co_return std::nullopt;
  if (!allows(request)) {
    log.info("[SessionLog] Session {} not logged: the host's team is not known to allow it", id);
    co_return std::nullopt;
  }
  if (is_logged(id)) {
    log.warn("[SessionLog] Session {} has a log already", id);
    co_return std::nullopt;
  }

  auto opened = co_await open(std::move(user_id), request.label);
  if (!opened) {
    log.warn("[SessionLog] Session {} not logged: {}", id, opened.error().text);
    // No entry is added for a log that didn't open, so list_session_logs doesn't show it and the
    // failure reaches the caller only through this result.
    co_return Started{{id, LogState::failed, {}, std::move(opened.error().text)}, nullptr};
  }
  // Opening can take seconds, so the conditions are checked again. For example, two starts with
  // the same id can both pass the first check; the one that opens later finds the id taken and
  // discards its log.
  std::string_view refusal = !request.scope.is_open() ? "the account changed"
                             : !allows(request)       ? "Forbidden while the log opened"
                             : is_logged(id)          ? "Taken while the log opened"
                                                      : "";
  if (!refusal.empty()) {
    log.info("[SessionLog] Session {} not logged: {}", id, refusal);
    (*opened)->discard();
    co_return std::nullopt;
  }

  auto entry = std::make_shared<Entry>();
  entry->status = {id, LogState::on, (*opened)->state().file.string(), {}};
  entry->team_id = request.team_id;
  entry->session_log = std::move(*opened);
  // This must come before the new entry is added. Afterwards latest would return the new entry
  // itself, which would then be marked as replaced and never be told to pages.
  if (auto previous = latest(id)) previous->replaced = true;
  entries_.emplace(id, entry);
  rt::spawn(back_end_, follow(entry));
  log.info("[SessionLog] Session {} is logged", id);
  tell(*entry);
  co_return Started{entry->status, entry->session_log};
}

Task<Result<std::shared_ptr<SessionLog>>> SessionLogRegistry::open(std::string user_id, std::string label) {
  auto folder = CO_TRY(co_await states_.folders.log_folder_context(std::move(user_id)));
  // The function owns its folder and label, so it doesn't refer to variables of this call, which
  // may give up waiting before the log has opened.
  auto log = std::make_shared<SessionLog>(
      back_end_, [folder = std::move(folder), label = std::move(label)] { return open_log(folder, label); });
  auto state = co_await rt::within(time_to_open, opened(log));
  if (state && !state->failure) co_return log;
  log->discard();
  if (state) co_return fail(std::move(*state->failure));
  co_return fail("The folder for session logs did not answer in time. The session is not logged.");
}

Task<> SessionLogRegistry::follow(std::shared_ptr<Entry> entry) {
  auto& status = entry->status;
  bool failed_late = false;
  for (;;) {
    auto writer = entry->session_log->state();
    std::string path = writer.file.string();
    // Only a log that is on can change here, so a stopped one keeps its state even if its writer
    // fails afterwards. A different path means that the log continues in its next part.
    if (status.state == LogState::on && (writer.failure || path != status.path)) {
      status.path = std::move(path);
      if (writer.failure) {
        status.state = LogState::failed;
        status.error = std::move(*writer.failure);
        failed_late = entry->session_ended;
      }
      tell(*entry);
    }
    if (quitting_) co_return;
    // Both conditions are needed: a log that failed early stays in the list until its session
    // ends, and an ended session's entry stays until the last bytes are dealt with.
    if (writer.done && entry->session_ended) break;
    co_await entry->session_log->changed().wait();
  }

  // A log that failed while writing its last bytes stays failed.
  if (!failed_late) {
    status.state = LogState::closed;
    tell(*entry);
  }
  // The search goes by entry and not by id, since a newer session may have the same id.
  std::erase_if(entries_, [&](auto& each) { return each.second == entry; });
  // Set before the wake-up, because close_session_log_entry checks it each time it wakes.
  entry->closed = true;
  entry->session_log->changed().notify_all();
}

Task<> SessionLogRegistry::close_session_log_entry(std::string session_id) {
  auto entry = latest(session_id);
  if (!entry) co_return;
  entry->session_ended = true;
  entry->session_log->finish();
  // When the time is up, only this wait ends, and follow still sends the result later. The entry
  // is passed as a parameter because a capture would be gone with the temporary lambda while the
  // coroutine still runs.
  co_await rt::within(time_to_close, [](std::shared_ptr<Entry> entry) -> Task<> {
    while (!entry->closed) co_await entry->session_log->changed().wait();
  }(entry));
}

std::vector<SessionLogStatus> SessionLogRegistry::list_session_logs() const {
  std::vector<SessionLogStatus> statuses;
  for (auto& [id, entry] : entries_)
    if (!entry->replaced) statuses.push_back(entry->status);
  return statuses;
}

void SessionLogRegistry::forbid_session_log_teams(std::vector<std::string> team_ids) {
  // The new list replaces the old one, so a team that is no longer in it may have logs again. Logs
  // that were stopped are not resumed.
  forbidden_teams_ = {std::make_move_iterator(team_ids.begin()), std::make_move_iterator(team_ids.end())};
  for (auto& [id, entry] : entries_) {
    if (entry->status.state != LogState::on || !entry->team_id || !forbidden_teams_.contains(*entry->team_id))
      continue;
    // The state changes before the writer stops, so follow no longer finds it on and doesn't
    // report a failure over it.
    entry->status.state = LogState::stopped;
    entry->session_log->stop();
    tell(*entry);
  }
}

Task<> SessionLogRegistry::close_session_logs_on_quit(std::chrono::steady_clock::duration limit) {
  // The logs are copied out, since follow can remove entries while this function waits.
  std::vector<std::shared_ptr<SessionLog>> logs;
  for (auto& [id, entry] : entries_) logs.push_back(entry->session_log);
  // All logs are told to finish before the first wait, so they can close side by side within the
  // one limit.
  for (auto& log : logs) log->finish();
  co_await rt::within(limit, [](std::vector<std::shared_ptr<SessionLog>> logs) -> Task<> {
    for (auto& log : logs)
      while (!log->state().done) co_await log->changed().wait();
  }(logs));

  // Set before the wake-up below, so that the follow tasks see it and return.
  quitting_ = true;
  size_t late = size_t(std::ranges::count_if(logs, [](auto& log) { return !log->state().done; }));
  if (late > 0) log.warn("[SessionLog] {} log(s) not closed in time on quit", late);
  for (auto& log : logs) {
    log->let_go();
    log->changed().notify_all();
  }
}

}  // namespace vostel::sessions
