/*
 * Runs commands over SSH channels, answers one password prompt of theirs, and runs shell scripts
 * on top of that. run_script() starts a small shell command behind the launcher, waits for its
 * random marker on standard output, sends the script over standard input and collects the output
 * until the program ends or a limit is hit. RemoteProgram::read() handles the channel's events on
 * the way: it stores the exit status and passes standard error to the prompt search. A prompt is
 * therefore answered only while someone calls read(), and exit() is complete once read() has
 * returned nothing.
 */
#include "connect/programs/remote_command.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <ranges>
#include <regex>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "connect/connection.h"
#include "connect/host_words.h"
#include "rt/race.h"
#include "vault/host_text.h"

namespace vostel::connect {
namespace {

using namespace std::chrono_literals;
using RemoteFault = RemoteFailure::Kind;
using Done = Result<void, RemoteFailure>;
using wire::ssh::Output;

constexpr Log log{"vostel_lib::sftp::elevation"};

constexpr size_t most_errors = 8192;
constexpr size_t longest_summary = 300;
constexpr size_t longest_name = 100;
/// The most output of start-up files that is kept.
constexpr size_t most_before_script = 64 * 1024;
/// For the start of a shell, and of the launcher before it.
constexpr auto shell_start_limit = 30s;

std::unexpected<RemoteFailure> failed(RemoteFault kind, std::string text = {}) {
  return std::unexpected(RemoteFailure{kind, std::move(text)});
}

/// Shortens a text to its last `most` bytes.
void keep_end(std::string& text, size_t most) {
  if (text.size() > most) text.erase(0, text.size() - most);
}

// Looks for a letter or digit of any script. Malformed UTF-8 gives a negative character, which is
// skipped. A line such as "---" or "<+>" says nothing.
bool says_something(std::string_view line) {
  for (int32_t at = 0, end = static_cast<int32_t>(line.size()); at < end;) {
    UChar32 character;
    U8_NEXT(line.data(), at, end, character);
    if (character >= 0 && u_isalnum(character)) return true;
  }
  return false;
}

bool is_account_name(std::string_view name) {
  for (int32_t at = 0, end = static_cast<int32_t>(name.size()); at < end;) {
    UChar32 character;
    U8_NEXT(name.data(), at, end, character);
    // The range is checked before the cast, which keeps just the low byte: U+202E, which reverses
    // the direction of text, would turn into 0x2E, the allowed full stop. A space isn't in the
    // list, so a sentence fails.
    if (!u_isalnum(character) && (character > '~' || !std::string_view("-_.+@$\\").contains(char(character))))
      return false;
  }
  return !name.empty();
}

}  // namespace

Result<std::string> posix_quote(std::string_view value) {
  if (value.contains('\0')) return fail("posix_quote: value contains a NUL byte");
  std::string quoted = "'";
  for (char c : value) {
    // Nothing can be escaped inside single quotes, so a quote ends the quoted part, adds an
    // escaped quote and begins a new part: it's becomes 'it'\''s'.
    if (c == '\'')
      quoted += "'\\''";
    else
      quoted += c;
  }
  return quoted + "'";
}

Result<std::string> with_values(std::string_view script,
                                std::initializer_list<std::pair<std::string_view, std::string_view>> values) {
  std::string text;
  for (auto [name, value] : values) text += std::string(name) + "=" + TRY(posix_quote(value)) + "\n";
  return text + std::string(script);
}

std::string summarize_output(std::string_view printed, std::string_view leave_out) {
  std::vector<std::string> lines;
  auto text = valid_text(std::string(printed));
  std::ranges::replace(text, '\r', '\n');
  for (auto part : std::views::split(text, '\n')) {
    std::string_view line(part);
    // The program's next message is on the same line as its prompt.
    if (size_t at = leave_out.empty() ? line.npos : line.rfind(leave_out); at != line.npos)
      line.remove_prefix(at + leave_out.size());
    auto words = host_words(line, line.size());
    if (says_something(words)) lines.push_back(std::move(words));
  }
  if (lines.empty()) return {};
  // Keeps the first and the last line that say something: "a", "b", "c" become "a … c", and "a",
  // "b" become "a b".
  std::string summary = lines.front();
  if (lines.size() > 2) summary += " …";
  if (lines.size() > 1) summary += " " + lines.back();
  auto shown = vault::printable_prefix(summary, longest_summary);
  return shown.size() < summary.size() ? std::string(shown) + "…" : summary;
}

std::string without_script_places(std::string_view printed) {
  // In the order of dash, bash and busybox: "sh: 3: eval: ", "sh: line 3: ", "sh: eval: line 3: ".
  constexpr size_t longest_place = 100;
  static const std::regex place(R"(sh: ([a-z]+: )?(line )?\d+: (eval: )?)");
  std::string text;
  for (auto part : std::views::split(printed, '\n')) {
    std::string_view line(part);
    auto begin = line.substr(0, longest_place);  // the library needs stack for each character
    std::cmatch found;
    if (line.starts_with("sh: ") && std::regex_search(begin.data(), begin.data() + begin.size(), found, place,
                                                      std::regex_constants::match_continuous))
      line.remove_prefix(static_cast<size_t>(found.length()));
    text.append(line) += '\n';
  }
  // The loop ends each part with a line break, the last one too, so one is too many: "a\nb" has
  // become "a\nb\n". Empty input has no parts, hence the check.
  if (!text.empty()) text.pop_back();
  return text;
}

// A program

Task<Result<RemoteProgram, RemoteFailure>> RemoteProgram::start(wire::ssh::Connection& connection,
                                                                std::string command) {
  auto refused = [](auto& channel) {
    return !channel && channel.error().kind == wire::ssh::Error::Kind::refused_channel;
  };
  auto channel = co_await connection.open_session();
  // A server may still count a program that it has already reported as ended. By its next response it no
  // longer does, so try once more.
  if (refused(channel)) channel = co_await connection.open_session();
  if (!channel)
    co_return std::unexpected(
        RemoteFailure{RemoteFault::no_channel, channel.error().with_causes(),
                      // Some servers run one program on each connection, and then close it.
                      refused(channel) || (!connection.is_open() && !is_tolerant(connection))});
  auto asked = co_await (*channel)->request_exec(std::move(command));
  if (asked) asked = co_await (*channel)->answered();
  if (!asked) {
    bool not_started = asked.error().kind == wire::ssh::Error::Kind::refused_request;
    co_return failed(not_started ? RemoteFault::refused : RemoteFault::lost, asked.error().with_causes());
  }
  co_return RemoteProgram(std::move(*channel));
}

void RemoteProgram::answer(PasswordPrompt prompt) { prompt_ = std::move(prompt); }

Task<Result<std::optional<Output>, RemoteFailure>> RemoteProgram::read() {
  for (;;) {
    auto event = co_await channel_->next();
    if (!event) co_return failed(RemoteFault::lost, event.error().with_causes());
    if (std::holds_alternative<wire::ssh::ChannelClosed>(*event)) co_return std::nullopt;
    // An exit report doesn't end the loop, since output may still follow it until the channel
    // closes.
    if (auto* exit = std::get_if<wire::ssh::ExitStatus>(&*event)) exit_.status = exit->code;
    if (auto* exit = std::get_if<wire::ssh::ExitSignal>(&*event)) exit_.signal = std::move(exit->name);
    auto* output = std::get_if<Output>(&*event);
    if (!output || output->source > Output::standard_error) continue;
    if (output->source == Output::standard_error) {
      errors_ += as_text(output->bytes);
      keep_end(errors_, most_errors);
      CO_TRY(co_await look_for_prompts(as_text(output->bytes)));
    }
    co_return std::move(*output);
  }
}

// Collects standard error until a whole prompt (marker, name, marker) is there, since it may
// arrive in pieces. If the marker were "#1#", the pieces "#1#ro" and "ot#1#" would give nothing at
// first, then begin 0, name 3 and end 7, so the account is "root". The loop goes on because one
// piece may hold several prompts.
Task<Result<void, RemoteFailure>> RemoteProgram::look_for_prompts(std::string_view printed) {
  auto& marker = prompt_.marker;
  if (marker.empty()) co_return Done();
  unread_ += printed;
  for (;;) {
    // Without a marker, name has wrapped around and must not be used, so end is then taken from
    // begin.
    size_t begin = unread_.find(marker), name = begin + marker.size();
    size_t end = begin == unread_.npos ? begin : unread_.find(marker, name);
    if (end == unread_.npos) break;
    auto account = host_words(std::string_view(unread_).substr(name, end - name), longest_name);
    // unread_ starts after the previous prompt. Words between it and this one, such as "Sorry, try
    // again.", mean that the password was refused; a bare line break means a second question.
    bool was_refused = answered_ && says_something(unread_.substr(0, begin));
    unread_.erase(0, end + marker.size());
    CO_TRY(co_await answer_prompt(std::move(account), was_refused));
  }
  keep_end(unread_, most_errors);
  co_return Done();
}

Task<Result<void, RemoteFailure>> RemoteProgram::answer_prompt(std::string account, bool was_refused) {
  if (was_refused) co_return failed(RemoteFault::password_refused, "The password was not accepted");
  if (answered_)
    co_return failed(RemoteFault::asked_more,
                     "sudo asks a second question, such as for a one-time code, which vostel cannot answer.");
  if (prompt_.password.empty()) co_return failed(RemoteFault::password_wanted, "A password is needed");
  // The user reads this name in our question, so a host mustn't put a sentence there.
  if (prompt_.account != account && !is_account_name(account)) account = "another account";
  // An empty account in prompt_ accepts a prompt for anyone. Otherwise the password stays here,
  // and the name goes back so that the caller can ask for the right one.
  if (!prompt_.account.empty() && prompt_.account != account)
    co_return std::unexpected(RemoteFailure{RemoteFault::other_account,
                                            fmt::format("sudo requires the password of {}.", account), false,
                                            std::move(account)});
  // Set before the write can suspend: if read() is cancelled there, a later prompt counts as a
  // second one and the password isn't sent again.
  answered_ = true;
  std::string line;
  // Room for the line break too, since growing the string could leave a copy of the password in
  // freed memory.
  line.reserve(prompt_.password.size() + 1);
  line += prompt_.password;
  SecureString typed(std::move(line += '\n'));
  prompt_.password = {};
  auto sent = co_await channel_->write(as_bytes(typed));
  // If sending fails, the program has ended, and its own output explains more than our error.
  if (!sent) log.warn("[SFTP] elevation: could not send the password: {}", sent.error().reason);
  co_return Done();
}

Task<> RemoteProgram::stop(std::string signal) {
  if (!exit_.status && !exit_.signal) (void)co_await channel_->signal(std::move(signal));
  channel_->close();
}

// A script

namespace {

/// Prints the marker, then reads the whole script before it runs any of it.
std::string wrapper(std::string_view ready) {
  // The login shell passes the quoted part on unchanged, so the inner sh expands $(cat) and
  // $script. Standard error joins standard output only after the marker, so the launcher's prompts
  // still arrive separately. cat uses up standard input, so the script's commands find it at its
  // end. The marker stands unquoted and must be a plain word.
  return "sh -c 'printf %s " + std::string(ready) + "; exec 2>&1; script=$(cat); eval \"$script\"'";
}

/// Separates the script's output from what was printed before the wrapper's marker.
class ScriptOutput {
 public:
  explicit ScriptOutput(std::string ready) : ready_(std::move(ready)) {}

  bool begun() const { return begun_; }
  std::string& text() { return text_; }

  void take(std::string_view printed) {
    text_ += printed;
    if (begun_) return;
    if (size_t at = text_.find(ready_); at != text_.npos) {
      text_.erase(0, at + ready_.size());
      begun_ = true;
    } else if (text_.size() > most_before_script) {
      // The marker may be split between two pieces. Of a 20-byte marker, at most 19 bytes can have
      // arrived without being found, so that much of the end is enough.
      keep_end(text_, ready_.size() - 1);
    }
  }

 private:
  std::string ready_, text_;
  bool begun_ = false;
};

/// Stops a program when this is destroyed, unless it has ended.
struct Ending {
  RemoteProgram& program;
  ~Ending() {
    auto stop = [](RemoteProgram program) -> Task<> { co_await program.stop(); };
    // Taken before the move, which leaves program without a channel. The destructor can't wait, so
    // the spawned task owns the program until stop() is done.
    auto home = program.channel().executor();
    rt::spawn(home, stop(std::move(program)));
  }
};

/// Reads until the script can be sent.
Task<Done> wait_until_ready(RemoteProgram& program, ScriptOutput& output) {
  while (!output.begun()) {
    auto piece = CO_TRY(co_await program.read());
    if (!piece) {
      log.info("[SFTP] elevation: the command ended before the script ran (exit status {})",
               program.exit().status ? std::to_string(*program.exit().status) : "unknown");
      co_return failed(RemoteFault::ended_early, program.last_words());
    }
    if (piece->source == Output::standard) output.take(as_text(piece->bytes));
  }
  co_return Done();
}

Task<Done> feed_and_read(RemoteProgram& program, std::string script, ScriptOutput& output, size_t most) {
  auto sent = co_await program.channel().write(as_bytes(script));
  if (!sent) co_return failed(RemoteFault::lost, "Failed to send the script: " + sent.error().reason);
  // cat in the wrapper reads to the end of input, so without this the script would not start.
  // Nothing needs to be read during the write above, since the script doesn't run before it is
  // complete.
  co_await program.channel().finish_writing();
  while (output.text().size() <= most) {
    auto piece = CO_TRY(co_await program.read());
    if (!piece) co_return Done();
    if (piece->source == Output::standard) output.take(as_text(piece->bytes));
  }
  co_return failed(RemoteFault::too_much_output,
                   fmt::format("The remote command printed more than {} KiB and was stopped.", most / 1024));
}

}  // namespace

Task<Result<ScriptResult, RemoteFailure>> run_script(wire::ssh::Connection& connection, std::string script,
                                                     ScriptLimits limits, Launcher launcher) {
  auto known = [](std::string script) -> Task<std::string> { co_return script; };
  return run_script(connection, known(std::move(script)), limits, std::move(launcher));
}

Task<Result<ScriptResult, RemoteFailure>> run_script(wire::ssh::Connection& connection,
                                                     Task<std::string> script, ScriptLimits limits,
                                                     Launcher launcher) {
  auto ready = random_marker("READY");
  auto separator = launcher.words.empty() ? "" : " ";
  // A non-empty LC_ALL would override LC_MESSAGES, so it is emptied. Messages then come
  // untranslated, while LC_CTYPE and LANG still decide on the character encoding.
  auto program = CO_TRY(co_await RemoteProgram::start(
      connection, "env LC_ALL= LC_MESSAGES=C " + launcher.words + separator + wrapper(ready)));
  if (launcher.prompt) program.answer(std::move(*launcher.prompt));
  std::optional<Ending> ending;
  if (limits.stops_when_cancelled) ending.emplace(program);

  ScriptOutput output(std::move(ready));
  auto begun = co_await rt::within(shell_start_limit, wait_until_ready(program, output));
  if (!begun) begun = failed(RemoteFault::silent, program.last_words());
  if (!*begun) {
    co_await program.stop();
    co_return std::unexpected(std::move(begun->error()));
  }
  // Awaited only once the launcher has let the shell start. RootAccess::run() relies on this to
  // learn that sudo has accepted the password. Neither time limit covers this wait.
  auto text = co_await std::move(script);
  auto done =
      co_await rt::within(limits.time, feed_and_read(program, std::move(text), output, limits.output));
  if (!done)
    done = failed(RemoteFault::timed_out,
                  fmt::format("The remote command did not finish within {} seconds and was stopped.",
                              limits.time.count()));
  if (!*done) {
    co_await program.stop();
    co_return std::unexpected(std::move(done->error()));
  }
  co_return ScriptResult{std::move(output.text()), program.exit()};
}

}  // namespace vostel::connect
