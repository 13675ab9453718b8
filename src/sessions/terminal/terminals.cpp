#include "sessions/terminal/terminals.h"

#include <array>
#include <charconv>

#include "base/log.h"
#include "rt/race.h"
#include "sessions/terminal/silence.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr Log log{"vostel_lib::ssh::commands"};

constexpr size_t most_ended = 8;  // the output of each takes up to 8 MiB

// Waiting output is sent to a page in pieces of about this size.
constexpr size_t piece_size = 64 * 1024;

// The bytes that keep a page busy. With more, a user who stops a flood of output would wait longer until the
// page shows that. While old lines may still be dropped, a page gets only one piece at a time, which takes it
// 60 ms if the lines are very short.
constexpr uint64_t plenty = 4 * piece_size;

/// The messages with which a host reports the end of a shell. They may arrive before the last output, some
/// hosts leave some of them out, and a background program may keep the terminal open. So after the first of
/// them, the terminal waits for the rest: until there was no message for 1 second, and for at most 10
/// seconds.
class ShellEnd {
 public:
  bool begun() const { return begun_at_.has_value(); }
  bool complete() const {
    return begun() && ((output_ended_ && (status_ || signalled_)) || *time_left() <= Clock::duration::zero());
  }
  /// How long to wait for the rest; nothing while the shell hasn't ended.
  std::optional<Clock::duration> time_left() const {
    if (!begun()) return std::nullopt;
    // If the host refused the terminal, the shell still runs, and may take a while to print why.
    auto silence = shell_runs_ ? longest_wait : longest_silence;
    return std::min(heard_at_ + silence, *begun_at_ + longest_wait) - Clock::now();
  }
  bool has_terminal() const { return has_terminal_; }

  void note(const wire::ssh::ChannelEvent& event) {
    heard_at_ = Clock::now();
    if (std::holds_alternative<wire::ssh::Output>(event)) return;
    if (!begun_at_) begun_at_ = heard_at_;
    if (auto* exit = std::get_if<wire::ssh::ExitStatus>(&event)) status_ = exit->code;
    output_ended_ |= std::holds_alternative<wire::ssh::EndOfOutput>(event);
    signalled_ |= std::holds_alternative<wire::ssh::ExitSignal>(event);
    auto* refusal = std::get_if<wire::ssh::RequestRefused>(&event);
    bool no_terminal = refusal && refusal->request == "pty-req";
    if (refusal && !refused_)
      refused_ = RefusedByHost{no_terminal ? ShellRequest::terminal : ShellRequest::shell};
    if (no_terminal) has_terminal_ = false;
    shell_runs_ = no_terminal;
  }

  SessionEnd session_end() const {
    SessionEnd end{signalled_ ? record::Nullable<uint32_t>() : status_, {}, {}};
    if (refused_) {
      end.lost = *refused_;
      end.why = refused_->request == ShellRequest::terminal ? "The host refused to open a terminal."
                                                            : "The host refused to open a shell.";
    }
    return end;
  }
  /// The same if the connection broke. That explains the end only if the shell hadn't reported its own.
  SessionEnd session_end(const wire::ssh::Error& broken) const {
    auto end = session_end();
    if (begun()) return end;
    end.lost = classify_end_reason(broken);
    end.why = why_lost(broken);
    return end;
  }

 private:
  static constexpr std::chrono::seconds longest_silence{1}, longest_wait{10};

  std::optional<Clock::time_point> begun_at_;
  Clock::time_point heard_at_;
  bool output_ended_ = false, signalled_ = false;
  bool has_terminal_ = true, shell_runs_ = true;
  record::Nullable<uint32_t> status_;
  std::optional<RefusedByHost> refused_;
};

const bridge::EventOf<record::Nullable<SessionEnd>> disconnected("ssh-disconnected-");
/// An empty one means that output was left out because the page was too slow. The page then loads the
/// history.
const bridge::EventOf<Bytes> output_of("ssh-data-");

/// Adds the carriage returns that a terminal would have added to a program's output.
Bytes with_line_starts(ByteView output) {
  Bytes lines;
  for (uint8_t byte : output) {
    if (byte == '\n') lines.push_back('\r');
    lines.push_back(byte);
  }
  return lines;
}

}  // namespace

void Terminals::run(ReservedId reserved, std::shared_ptr<Terminal> terminal,
                    std::shared_ptr<SessionLog> log) {
  if (auto former = std::ranges::find(ended_, reserved.id(), &Ended::session_id); former != ended_.end()) {
    terminal->history() = std::move(former->history);
    ended_.erase(former);
  }
  scope_.spawn(follow(std::move(reserved), std::move(terminal), std::move(log)));
}

Task<> Terminals::follow(ReservedId reserved, std::shared_ptr<Terminal> terminal,
                         std::shared_ptr<SessionLog> log) {
  const std::string& id = reserved.id();
  for (auto& watcher : watchers_)
    if (watcher.began) watcher.began(id, terminal->connection()->server());
  // `end` is empty if the session was closed on this side.
  auto reading = rt::unless(attend(id, *terminal), pump(id, *terminal, std::move(log)));
  auto end = (co_await terminal->closed().run(std::move(reading))).value_or(std::nullopt);
  send_backlog(id, *terminal);
  for (auto& watcher : watchers_)
    if (watcher.ended) watcher.ended(id, end);
  co_await logs_.close_session_log_entry(id);
  if (!terminal->is_open()) end.reset();
  if (end) {
    keep(id, *terminal, *end);
    terminal->close();
  }
  events_.emit(disconnected(id), std::move(end));
  if (!terminal->is_open() && terminal->connection())
    scope_.spawn([](std::shared_ptr<Terminal> terminal) -> Task<> {
      (void)co_await terminal->disconnect();
    }(std::move(terminal)));
}

Task<SessionEnd> Terminals::pump(const std::string& session_id, Terminal& terminal,
                                 std::shared_ptr<SessionLog> log) {
  ShellEnd end;
  while (!end.complete()) {
    auto message = co_await next_message(session_id, terminal, end.time_left());
    if (!message) break;
    if (!*message) co_return end.session_end(message->error());
    auto& event = **message;
    if (std::holds_alternative<wire::ssh::ChannelClosed>(event)) break;
    end.note(event);
    // The user can't work in a shell without a terminal. Closing its input makes it exit.
    if (std::holds_alternative<wire::ssh::RequestRefused>(event)) co_await terminal.shell().finish_writing();
    auto* output = std::get_if<wire::ssh::Output>(&event);
    if (!output) continue;

    Bytes for_log = log ? output->bytes : Bytes();
    if (!end.has_terminal()) output->bytes = with_line_starts(output->bytes);
    pass_on(session_id, terminal, std::move(output->bytes));
    // Lets other tasks run, even if a program prints without end and more output is already here.
    co_await rt::asio::post(rt::asio::use_awaitable);
    if (!log) continue;
    bool goes_on =
        end.begun() ? log->write_at_end(std::move(for_log)) : co_await log->write(std::move(for_log));
    if (!goes_on) log = nullptr;
  }
  co_return end.session_end();
}

Task<std::optional<wire::ssh::Result<wire::ssh::ChannelEvent>>> Terminals::next_message(
    const std::string& session_id, Terminal& terminal, std::optional<Clock::duration> limit) const {
  if (limit) {
    if (!terminal.backlog().has_room()) send_backlog(session_id, terminal);
    co_return co_await rt::within(*limit, terminal.shell().next());
  }
  while (!terminal.backlog().has_room()) co_await terminal.backlog_changed().wait();
  co_return co_await terminal.shell().next();
}

void Terminals::pass_on(const std::string& session_id, Terminal& terminal, Bytes output) {
  terminal.note_response(output);
  terminal.history().push(output);
  for (auto& watcher : watchers_)
    if (watcher.printed) watcher.printed(session_id, output);
  print(session_id, terminal, std::move(output));
}

void Terminals::print(const std::string& session_id, Terminal& terminal, Bytes output) const {
  auto& backlog = terminal.backlog();
  if (backlog.empty() && terminal.flow().page_is_idle()) {
    backlog.pass(output);
    return send(session_id, terminal, std::move(output));
  }
  backlog.push(output);
  terminal.backlog_changed().notify_all();
}

void Terminals::send(const std::string& session_id, Terminal& terminal, Bytes output) const {
  terminal.flow().sent(output.size());
  events_.emit_bytes(output_of(session_id), std::move(output));
}

void Terminals::send_backlog(const std::string& session_id, Terminal& terminal) const {
  while (!terminal.backlog().empty()) send(session_id, terminal, terminal.backlog().take(piece_size));
}

Task<> Terminals::feed_page(const std::string& session_id, Terminal& terminal) const {
  for (bool warned = false;;) {
    while (terminal.backlog().empty()) co_await terminal.backlog_changed().wait();
    co_await terminal.flow().let_page_draw(terminal.backlog().may_shrink() ? piece_size : plenty);
    if (!co_await terminal.flow().wait_for_page() && !std::exchange(warned, true))
      log.warn("[SSH] Terminal of session {} stopped acknowledging output; reading on", session_id);
    // It may have been sent meanwhile.
    if (!terminal.backlog().empty()) send(session_id, terminal, terminal.backlog().take(piece_size));
    terminal.backlog_changed().notify_all();
  }
}

Task<> Terminals::attend(const std::string& session_id, Terminal& terminal) const {
  co_await rt::unless(watch_host(session_id, terminal), feed_page(session_id, terminal));
}

Task<> Terminals::watch_host(const std::string& session_id, Terminal& terminal) const {
  auto doubts = [&]() -> Task<> { co_await rt::unless(network_.changed(), terminal.doubts()); };
  co_await watch_silence(
      doubts, [&] { return terminal.connection(); },
      [&](bool silent) {
        for (auto& watcher : watchers_)
          if (watcher.silent) watcher.silent(session_id, silent);
      });
}

void Terminals::note_failure(const std::string& session_id, const Error& why) const {
  for (auto& watcher : watchers_)
    if (watcher.failed) watcher.failed(session_id, why);
}

void Terminals::keep(const std::string& session_id, Terminal& terminal, const SessionEnd& end) {
  forget(session_id);
  if (ended_.size() >= most_ended) ended_.pop_front();
  ended_.push_back({session_id, std::move(terminal.history()), end});
  sessions_log.info(
      "[SessionManager] end_session: Host ended SSH session {} (exit status {}, connection lost: {})",
      session_id, record::to_text(end.exitStatus), record::to_text(end.lost));
}

Task<Result<void>> Terminals::resize(std::string session_id, uint32_t columns, uint32_t rows) {
  auto terminal = sessions_.find<Terminal>(session_id);
  if (!terminal) co_return fail("Session not found: " + session_id);
  for (auto& watcher : watchers_)
    if (watcher.resized) watcher.resized(session_id, columns, rows);
  co_return co_await terminal->resize(columns, rows);
}

Result<SessionHistory> Terminals::history(const std::string& session_id) const {
  if (auto terminal = sessions_.find<Terminal>(session_id)) return SessionHistory{&terminal->history(), {}};
  auto ended = std::ranges::find(ended_, session_id, &Ended::session_id);
  if (ended != ended_.end()) return SessionHistory{&ended->history, ended->end};
  return fail("SSH session '" + session_id + "' not found.");
}

void Terminals::pass_history(const std::string& former, const std::string& next) {
  auto ended = std::ranges::find(ended_, former, &Ended::session_id);
  if (ended == ended_.end()) return;
  ended->session_id = next;
  if (!std::exchange(ended->end, {})) return;
  OutputHistory history;
  history.begin_with(ended->history);
  ended->history = std::move(history);
}

Result<void> Terminals::clear_history(const std::string& session_id) {
  TRY(history(session_id));
  if (auto terminal = sessions_.find<Terminal>(session_id))
    terminal->history().clear();
  else
    std::ranges::find(ended_, session_id, &Ended::session_id)->history.clear();
  return {};
}

bool Terminals::forget(const std::string& session_id) {
  return std::erase_if(ended_, [&](auto& ended) { return ended.session_id == session_id; }) > 0;
}

}  // namespace vostel::sessions

template <>
std::string vostel::record::to_text(const vostel::sessions::SessionHistory& history) {
  std::string text = "{\"chunks\":[";
  auto end_list = [&](char bracket) {
    if (text.back() == ',') text.pop_back();
    text += bracket;
  };
  auto add = [&](const Bytes& chunk) {
    text += '[';
    for (uint8_t byte : chunk) {
      std::array<char, 4> digits;
      auto end = std::to_chars(digits.begin(), digits.end(), byte).ptr;
      *end = ',';
      text.append(digits.begin(), end + 1);
    }
    end_list(']');
    text += ',';
  };
  if (!history.output->former().empty()) add(history.output->former());
  for (auto& chunk : history.output->chunks()) add(chunk);
  end_list(']');
  return text + ",\"ended\":" + to_text(history.ended) + "}";
}
