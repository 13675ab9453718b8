/*
 * Runs one command on a connection and describes the outcome as text for an agent. `run_and_tell`
 * starts it, `read_all` feeds its output into two `OutputEnds` until it ends or the time is up,
 * and `StopOnCancel` guards that wait. Exit status, timeout and connection loss are then told
 * apart, as a command may still be running after the last two.
 */
#include "agents/tools/command_run.h"

#include "base/text.h"
#include "record/json.h"
#include "rt/race.h"

namespace vostel::agents {
namespace {

using connect::RemoteFailure;
using connect::RemoteProgram;

/// Returns the name of a signal. Names that aren't standard are quoted as the server sent them.
std::string signal_name(const std::string& name) {
  constexpr std::string_view common[] = {"ABRT", "ALRM", "FPE",  "HUP",  "ILL",  "INT",
                                         "KILL", "PIPE", "QUIT", "SEGV", "TERM", "USR1"};
  if (std::ranges::count(common, name)) return name;
  // Serializing as JSON escapes quotes and line breaks, so a server can't add lines of its own to
  // the result through a signal's name.
  return "Custom(" + json::serialize(json::string(valid_text(name))) + ")";
}

struct Outputs {
  OutputEnds standard, errors;
};

Task<Result<void, RemoteFailure>> read_all(RemoteProgram& program, Outputs& outputs) {
  // Ends when `read` returns no output. The caller owns `outputs`, so what was read until a
  // timeout or a failure is kept.
  while (auto output = CO_TRY(co_await program.read()))
    (output->source == wire::ssh::Output::standard ? outputs.standard : outputs.errors).take(output->bytes);
  co_return Result<void, RemoteFailure>();
}

/// Stops a command whose task was cancelled. Until then, disconnecting waits.
struct StopOnCancel {
  rt::Executor executor;
  std::shared_ptr<connect::Connection> connection;
  Result<RemoteProgram, RemoteFailure>& program;
  // Initialized from `connection`, so it must be declared after it.
  std::shared_ptr<const void> stay = connection->stay();
  bool has_ended = false;

  // A destructor can't wait, so a new task does. The connection, its `stay` and the program are
  // passed as parameters, which live in the coroutine's frame; captures would be gone with the
  // lambda.
  ~StopOnCancel() {
    if (has_ended || !program) return;
    rt::spawn(executor, [](auto, auto, RemoteProgram program) -> Task<> {
      co_await program.stop("HUP");
    }(std::move(connection), std::move(stay), std::move(*program)));
  }
};

}  // namespace

void OutputEnds::take(ByteView bytes) {
  total_ += bytes.size();
  // The head fills first, then the tail keeps the latest bytes. If `half` were 4, "abcdefghij"
  // would leave "abcd" and "ghij", with a total of 10 and so 2 left out.
  size_t to_head = std::min(half - head_.size(), bytes.size());
  append(head_, bytes.first(to_head));
  append(tail_, bytes.subspan(to_head));
  if (tail_.size() > half) tail_.erase(tail_.begin(), tail_.end() - static_cast<ptrdiff_t>(half));
}

std::string OutputEnds::described(std::string_view name) const {
  if (total_ == 0) return fmt::format("{}: (empty)\n", name);
  uint64_t left_out = total_ - head_.size() - tail_.size();
  auto head = std::string(as_text(head_)), tail = std::string(as_text(tail_));
  std::string text = fmt::format("{}:\n", name);
  // A cut may split a character, so both ends are repaired separately. Without a cut they are
  // joined first, as a character may lie across the border between them.
  text += left_out ? valid_text(std::move(head)) + "\n…\n" + valid_text(std::move(tail))
                   : valid_text(head + tail);
  if (!text.ends_with('\n')) text += '\n';
  if (left_out) text += fmt::format("({} bytes of {} were left out in the middle)\n", left_out, name);
  return text;
}

Task<Result<ActionResult, RemoteFailure>> run_and_tell(std::shared_ptr<connect::Connection> connection,
                                                       std::string command, std::chrono::seconds limit) {
  auto program = co_await RemoteProgram::start(connection->ssh(), std::move(command));
  // If the connection was lost then, the command may have begun all the same.
  if (!program && program.error().kind != RemoteFailure::Kind::lost)
    co_return std::unexpected(std::move(program.error()));
  Outputs outputs;
  std::optional<Result<void, RemoteFailure>> ended;
  connect::RemoteExit exit;
  if (program) {
    StopOnCancel running{co_await rt::asio::this_coro::executor, connection, program};
    // Empty after a timeout, an error if reading failed, and a plain success once the output has
    // ended.
    ended = co_await rt::within(limit, read_all(*program, outputs));
    running.has_ended = true;
    if (!ended) co_await program->stop("KILL");
    exit = program->exit();
  } else {
    ended = std::unexpected(std::move(program.error()));
  }

  std::string text = exit.status   ? fmt::format("exit_code: {}\n", *exit.status)
                     : exit.signal ? fmt::format("exit_signal: {}\n", signal_name(*exit.signal))
                                   : "exit_code: unknown\n";
  bool has_exited = exit.status || exit.signal;
  // A known exit outweighs both: if the command is known to have ended, a later failure or timeout
  // of reading doesn't make its outcome uncertain.
  bool lost = ended && !*ended && !has_exited, timed_out = !ended && !has_exited;
  if (!ended && has_exited)
    text += fmt::format(
        "output_open: the command has ended, but a program that it started in the background kept stdout or "
        "stderr open, so vostel stopped reading after {} seconds; start such a program with >FILE 2>&1\n",
        limit.count());
  if (timed_out)
    text += fmt::format(
        "timed_out: stopped waiting after {} seconds; vostel asked the server to end the command, but it may "
        "still be running\n",
        limit.count());
  if (lost)
    text +=
        fmt::format("connection_lost: {}; the command may still be running or may have been interrupted\n",
                    ended->error().text);
  auto errors = outputs.errors.described("stderr");
  text += outputs.standard.described("stdout") + errors;
  if (errors.contains("sudo: a terminal is required") || errors.contains("sudo: a password is required"))
    text += "hint: sudo requires a password here; in a terminal from open_terminal, the user can type it\n";

  ActionResult result{{std::move(text), lost}};
  if (exit.status) result.exit_code = *exit.status;
  if (timed_out) result.message = "Timed out";
  if (lost) result.message = "The connection was lost";
  co_return result;
}

}  // namespace vostel::agents
