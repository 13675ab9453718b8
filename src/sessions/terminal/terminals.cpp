#include "sessions/terminal/terminals.h"

#include <array>
#include <charconv>

#include "base/log.h"
#include "rt/race.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr Log log{"vostel_lib::ssh::commands"};
constexpr Log sessions_log{"vostel_lib::ssh::session"};

constexpr size_t most_ended = 8;

/// What a shell has told of its end. That news may overtake output on a slow line, some hosts leave a part of
/// it out, and a program that the shell has left behind may keep the terminal open. So more is waited for,
/// but not in silence, and not for ever.
class ShellEnd {
 public:
  bool begun() const { return begun_at_.has_value(); }
  bool complete() const {
    return begun() && ((output_ended_ && (status_ || signalled_)) || time_left() <= Clock::duration::zero());
  }
  Clock::duration time_left() const {
    return std::min(heard_at_ + longest_silence, *begun_at_ + longest_wait) - Clock::now();
  }

  void note(const wire::ssh::ChannelEvent& event) {
    heard_at_ = Clock::now();
    if (std::holds_alternative<wire::ssh::Output>(event)) return;
    if (!begun_at_) begun_at_ = heard_at_;
    if (auto* exit = std::get_if<wire::ssh::ExitStatus>(&event)) status_ = exit->code;
    output_ended_ |= std::holds_alternative<wire::ssh::EndOfOutput>(event);
    signalled_ |= std::holds_alternative<wire::ssh::ExitSignal>(event);
  }

  SessionEnd session_end() const { return {signalled_ ? record::Nullable<uint32_t>() : status_, {}}; }

 private:
  static constexpr auto longest_silence = 1s, longest_wait = 10s;

  std::optional<Clock::time_point> begun_at_;
  Clock::time_point heard_at_;
  bool output_ended_ = false, signalled_ = false;
  record::Nullable<uint32_t> status_;
};

Result<void> not_found(const std::string& session_id) {
  return fail("SSH session '" + session_id + "' not found.");
}

}  // namespace

void Terminals::run(std::string session_id, std::shared_ptr<SshSession> session,
                    std::shared_ptr<SessionLog> log) {
  auto terminal = std::make_shared<Terminal>(back_end_, std::move(session));
  terminals_[session_id] = terminal;
  rt::spawn(back_end_, run_output_pump(std::move(session_id), std::move(terminal), std::move(log)));
}

// From the shell

Task<> Terminals::run_output_pump(std::string session_id, std::shared_ptr<Terminal> terminal,
                                  std::shared_ptr<SessionLog> log) {
  SessionEnd end = co_await pump(session_id, *terminal, std::move(log));
  if (watchers_.output_ended) watchers_.output_ended(session_id);
  co_await logs_.close_session_log_entry(session_id);
  bool by_itself = end_session(session_id, *terminal, end);
  events_.emit("ssh-disconnected-" + session_id,
               by_itself ? record::Nullable<SessionEnd>(std::move(end)) : std::nullopt);
  if (watchers_.stop_session_bound_forwards) co_await watchers_.stop_session_bound_forwards(session_id);
}

Task<SessionEnd> Terminals::pump(const std::string& session_id, Terminal& terminal,
                                 std::shared_ptr<SessionLog> feed) {
  wire::ssh::Channel& shell = *terminal.session->shell;
  const std::string event_name = "ssh-data-" + session_id;
  ShellEnd end;
  bool warned = false;
  while (!end.complete()) {
    std::optional<wire::ssh::Result<wire::ssh::ChannelEvent>> event;
    if (end.begun()) {
      event = co_await rt::within(end.time_left(), shell.next());
      if (!event) break;
    } else {
      if (!co_await terminal.flow.wait_for_page() && !std::exchange(warned, true))
        log.warn("[SSH] Terminal of session {} stopped acknowledging output; reading on", session_id);
      event = co_await shell.next();
    }

    if (!*event) {
      auto result = end.session_end();
      if (!end.begun()) result.lost = classify_end_reason(event->error());
      co_return result;
    }
    if (std::holds_alternative<wire::ssh::ChannelClosed>(**event)) break;
    end.note(**event);
    auto* output = std::get_if<wire::ssh::Output>(&**event);
    if (!output) continue;

    Bytes for_log = feed ? output->bytes : Bytes();
    terminal.session->history.push(output->bytes);
    if (watchers_.printed) watchers_.printed(session_id, output->bytes);
    terminal.flow.sent(output->bytes.size());
    events_.emit_bytes(event_name, std::move(output->bytes));
    if (!feed) continue;
    bool goes_on =
        end.begun() ? feed->write_at_end(std::move(for_log)) : co_await feed->write(std::move(for_log));
    if (!goes_on) feed = nullptr;
  }
  co_return end.session_end();
}

/// Whether the session ended by itself: then its history is kept. Otherwise somebody has taken it out before.
bool Terminals::end_session(const std::string& session_id, const Terminal& terminal, const SessionEnd& end) {
  if (auto found = terminals_.find(session_id); found != terminals_.end() && found->second.get() == &terminal)
    terminals_.erase(found);
  changed_.notify_all();
  if (sessions_.find(session_id) != terminal.session) return false;
  sessions_.take(session_id);
  terminal.session->closed.cancel();
  std::erase_if(ended_, [&](auto& other) { return other.session_id == session_id; });
  if (ended_.size() >= most_ended) ended_.pop_front();
  ended_.push_back({session_id, std::move(terminal.session->history), end});
  sessions_log.info(
      "[SessionManager] end_session: Host ended SSH session {} (exit status {}, connection lost: {}, "
      "remaining: {})",
      session_id, record::to_text(end.exitStatus), record::to_text(end.lost), sessions_.size());
  return true;
}

void Terminals::clear(uint64_t) {
  ended_.clear();
  for (auto& [id, terminal] : terminals_) terminal->flow.page_left();
}

Task<> Terminals::end_all(std::chrono::milliseconds limit) {
  auto deadline = Clock::now() + limit;
  for (auto& [id, terminal] : terminals_) {
    terminal->session->closed.cancel();
    terminal->session->shell->close();
    terminal->flow.page_left();
  }
  co_await rt::within(limit / 2, all_ended());
  co_await logs_.close_session_logs_on_quit(deadline - Clock::now());
}

Task<bool> Terminals::all_ended() {
  while (!terminals_.empty()) co_await changed_.wait();
  co_return true;
}

// From the page

template <class Send>
Task<Result<void>> Terminals::send(std::string session_id, Send send, std::string_view failure) {
  auto found = terminals_.find(session_id);
  if (found == terminals_.end() || sessions_.find(session_id) != found->second->session)
    co_return fail("Session not found: " + session_id);
  auto terminal = found->second;
  auto in_turn = [](std::shared_ptr<Terminal> terminal, Send send) -> Task<bool> {
    auto turn = co_await terminal->input.lock();
    co_return (co_await send(*terminal->session->shell)).has_value();
  };
  auto sent = co_await terminal->session->closed.run(in_turn(terminal, std::move(send)));
  if (!sent) co_return fail("The SSH session was closed");
  if (!*sent) co_return fail(std::string(failure));
  co_return Result<void>();
}

Task<Result<void>> Terminals::send_session_data(std::string session_id, SecretBytes data) {
  return send(
      std::move(session_id),
      [data = std::move(data)](wire::ssh::Channel& shell) { return shell.write(data); },
      "Failed to write data to SSH channel");
}

Task<Result<void>> Terminals::resize(std::string session_id, uint32_t columns, uint32_t rows) {
  CO_TRY(co_await send(
      session_id, [=](wire::ssh::Channel& shell) { return shell.resize(columns, rows); },
      "Failed to resize terminal"));
  if (watchers_.resized) watchers_.resized(session_id, columns, rows);
  co_return Result<void>();
}

void Terminals::acknowledge(const std::string& session_id, uint64_t bytes) {
  if (auto found = terminals_.find(session_id); found != terminals_.end())
    found->second->flow.acknowledge(bytes);
}

Task<Result<void>> Terminals::remove_session(std::string session_id) {
  auto removed = co_await remove(session_id);
  if (watchers_.stop_session_bound_forwards) co_await watchers_.stop_session_bound_forwards(session_id);
  co_return removed;
}

Task<Result<void>> Terminals::remove(const std::string& session_id) {
  auto session = sessions_.take(session_id);
  if (!session) {
    bool forgotten = std::erase_if(ended_, [&](auto& ended) { return ended.session_id == session_id; }) > 0;
    co_return forgotten ? Result<void>() : not_found(session_id);
  }
  if (auto found = terminals_.find(session_id); found != terminals_.end()) found->second->flow.page_left();
  sessions_log.info("[SessionManager] remove_session: Removed SSH session {} (remaining: {})", session_id,
                    sessions_.size());
  auto left = co_await disconnect_session(std::move(session));
  if (!left) co_return fail("Connection failed: Failed to close session: " + left.error().text);
  co_return Result<void>();
}

Result<SessionHistory> Terminals::history(const std::string& session_id) const {
  if (auto session = sessions_.find(session_id)) return SessionHistory{&session->history.chunks(), {}};
  auto ended = std::ranges::find(ended_, session_id, &Ended::session_id);
  if (ended != ended_.end()) return SessionHistory{&ended->history.chunks(), ended->end};
  return std::unexpected(not_found(session_id).error());
}

Result<void> Terminals::clear_history(const std::string& session_id) {
  auto ended = std::ranges::find(ended_, session_id, &Ended::session_id);
  if (auto session = sessions_.find(session_id))
    session->history.clear();
  else if (ended != ended_.end())
    ended->history.clear();
  else
    return not_found(session_id);
  return {};
}

}  // namespace vostel::sessions

template <>
std::string vostel::record::to_text(const vostel::sessions::SessionHistory& history) {
  std::string text = "{\"chunks\":[";
  auto end_list = [&](char bracket) {
    if (text.back() == ',') text.pop_back();
    text += bracket;
  };
  for (auto& chunk : *history.chunks) {
    text += '[';
    for (uint8_t byte : chunk) {
      std::array<char, 4> digits;
      auto end = std::to_chars(digits.begin(), digits.end(), byte).ptr;
      *end = ',';
      text.append(digits.begin(), end + 1);
    }
    end_list(']');
    text += ',';
  }
  end_list(']');
  return text + ",\"ended\":" + to_text(history.ended) + "}";
}
