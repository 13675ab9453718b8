/*
 * Runs a script on a host over an SSH channel, and shortens what programs print to one line.
 * run_script() starts a small wrapper there, waits until Run::started() has seen its random
 * marker, sends the script as standard input and collects the output with finish(). The order
 * matters: what comes before the marker is dropped, and the wrapper runs nothing until its input
 * has ended. Both waiting loops get their data from Run::read(), which fills the two buffers.
 */
#include "sessions/files/remote_script.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/random.h"
#include "base/text.h"
#include "rt/race.h"
#include "sessions/files/page_path.h"

namespace vostel::sessions {
namespace {

namespace ssh = wire::ssh;

constexpr std::chrono::seconds start_limit{30};
constexpr size_t most_before_start = 64 * 1024;
constexpr size_t longest_tail = 8 * 1024;
constexpr size_t longest_summary = 300;

/// Prints a marker and then does what comes on standard input.
std::string wrapper(std::string_view ready) {
  // `cat` returns only when standard input ends, so the whole script is there before any of it
  // runs. Errors join the standard output only after the marker; until then they arrive apart,
  // which lets shell_failed() quote them.
  auto script = fmt::format("printf %s {}; exec 2>&1; script=$(cat); eval \"$script\"", ready);
  // The user's own shell parses this line first, so the inner script has to be one quoted word.
  // Taking the value without a check relies on the marker having no NUL.
  return "env LC_MESSAGES=C sh -c " + *posix_quote(script);
}

/// A program on a host that was started to run a script.
class Run {
 public:
  Run(std::unique_ptr<ssh::Channel> channel, std::string ready, size_t most_output)
      : channel_(std::move(channel)), ready_(std::move(ready)), most_output_(most_output) {}

  /// Whether the shell has said that it's ready.
  Task<bool> started() {
    while (co_await read()) {
      // Searches all that is buffered and not just the new piece, because the marker may be split
      // between two reads.
      if (size_t begin = output_.find(ready_); begin != output_.npos) {
        // What follows the marker stays in the buffer, as the first part of the script's output.
        output_.erase(0, begin + ready_.size());
        co_return true;
      }
      // Keeps as many bytes as the marker has, so one that has only partly arrived is still found.
      // With a marker of 20 bytes, at most 19 of them can be waiting here.
      if (output_.size() > most_before_start) output_.erase(0, output_.size() - ready_.size());
    }
    co_return false;
  }

  Task<Result<void>> send(std::string script) {
    if (auto sent = co_await channel_->write(as_bytes(script)); !sent)
      co_return fail("Failed to send the script: " + sent.error().reason);
    // Ends standard input. Without this, `cat` in the wrapper would wait on and the script would
    // never start.
    co_await channel_->finish_writing();
    co_return Result<void>();
  }

  Task<Result<std::string>> finish() {
    // The size is tested before each read, so nothing more is taken in once the limit is passed.
    // By default 65,536 bytes are still accepted and 65,537 are too many.
    while (output_.size() <= most_output_ && co_await read()) {
    }
    if (output_.size() > most_output_)
      co_return fail(
          fmt::format("The remote command printed more than {} KiB and was stopped.", most_output_ / 1024));
    co_return std::move(output_);
  }

  Task<> stop() { co_await channel_->signal("INT"); }

  Error shell_failed() const {
    auto why = summarize_program_output(errors_);
    return {"The remote shell did not run the command" + (why.empty() ? "." : ": " + why)};
  }

 private:
  /// Takes in what comes next; false at the end.
  Task<bool> read() {
    auto event = co_await channel_->next();
    if (!event || std::holds_alternative<ssh::ChannelClosed>(*event)) co_return false;
    if (auto* output = std::get_if<ssh::Output>(&*event)) {
      bool is_error = output->source != ssh::Output::standard;
      (is_error ? errors_ : output_) += as_text(output->bytes);
      // Only the errors are cut here, to their last 8 KiB, where the reason for a failure tends to
      // be. The loops in started() and finish() bound the other buffer.
      if (errors_.size() > longest_tail) errors_.erase(0, errors_.size() - longest_tail);
    }
    // Other kinds of events are passed over, and the caller's loop simply asks again.
    co_return true;
  }

  std::unique_ptr<ssh::Channel> channel_;
  std::string ready_;
  size_t most_output_;
  std::string output_, errors_;
};

}  // namespace

Result<std::string> posix_quote(std::string_view value) {
  if (value.contains('\0')) return fail("posix_quote: value contains a NUL byte");
  std::string quoted = "'";
  for (char c : value) {
    // Nothing can be escaped between single quotes, so the word is closed, an escaped quote added
    // and the word opened again: it's becomes 'it'\''s'. An empty value becomes '', which is still
    // a word.
    if (c == '\'')
      quoted += "'\\''";
    else
      quoted += c;
  }
  return quoted + "'";
}

Task<Result<std::string>> run_script(ssh::Connection& connection, std::string script, ScriptLimits limits) {
  auto channel = co_await connection.open_session();
  if (!channel) co_return fail("Failed to open an SSH channel: " + Error(channel.error()).text);
  std::string ready = random_marker("READY");
  if (auto asked = co_await (*channel)->request_exec(wrapper(ready)); !asked)
    co_return fail("Failed to run a remote command: " + Error(asked.error()).text);

  Run run(std::move(*channel), std::move(ready), limits.output);
  auto started = co_await rt::within(start_limit, run.started());
  // An empty `started` means that the time ran out and the program may still be running. If it
  // holds false, the channel has ended and there is nothing to interrupt.
  if (!started) co_await run.stop();
  if (!started || !*started) co_return std::unexpected(run.shell_failed());
  CO_TRY(co_await run.send(std::move(script)));
  auto output = co_await rt::within(limits.time, run.finish());
  // A value here means only that finish() ended in time. It may itself be an error, such as too
  // much output, which is handed on as it is. The script's time doesn't include the wait for the
  // marker, which has a limit of its own.
  if (output) co_return std::move(*output);
  co_await run.stop();
  co_return fail(fmt::format("The remote command did not finish within {} seconds and was stopped.",
                             limits.time.count()));
}

std::string summarize_program_output(std::string_view output) {
  std::vector<std::string> lines;
  while (!output.empty()) {
    // A carriage return ends a line too, so each state of a progress display counts as its own
    // line. The empty line between \r and \n is dropped below, as it has no letter or digit.
    auto line = output.substr(0, output.find_first_of("\r\n"));
    output.remove_prefix(std::min(line.size() + 1, output.size()));
    std::string printable;
    bool says_something = false;
    for (size_t at = 0; at < line.size();) {
      size_t begin = at;
      UChar32 character;
      U8_NEXT_OR_FFFD(reinterpret_cast<const uint8_t*>(line.data()), at, line.size(), character);
      if (u_iscntrl(character)) continue;
      printable += character == 0xFFFD ? "\uFFFD" : line.substr(begin, at - begin);
      // Rulers such as "-----" don't count as lines, so they can't become the first or last words.
      says_something |= bool(u_isalnum(character));
    }
    if (says_something) lines.emplace_back(trimmed(printable));
  }
  if (lines.empty()) return {};
  std::string summary = lines.front();
  // Three lines a, b and c give "a … c", two give "a b", and a single one stays as it is.
  if (lines.size() > 1) summary += (lines.size() > 2 ? " … " : " ") + lines.back();
  size_t characters = 0, end = 0;
  while (end < summary.size() && characters < longest_summary) {
    // Steps over whole characters, so the cut never falls inside a UTF-8 sequence. A summary of
    // exactly 300 characters is left alone, and one of 301 loses its last and gets the ellipsis.
    U8_FWD_1(reinterpret_cast<const uint8_t*>(summary.data()), end, summary.size());
    ++characters;
  }
  return end < summary.size() ? summary.substr(0, end) + "…" : summary;
}

}  // namespace vostel::sessions
