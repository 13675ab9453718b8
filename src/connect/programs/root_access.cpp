/*
 * Gets root on a host through sudo or doas, for an SFTP server and for scripts. find_root_tools()
 * runs a probe script and parses the paths it prints; open_root_files() tries sudo, then doas, and
 * returns the SFTP client together with a RootAccess, whose run() starts later scripts with the
 * same tool. A password that was used stays in RootAccess::kept, along with a lock and a count of
 * accepted uses that concurrent run() calls share. The password must reach the tool ahead of SFTP
 * packets or a script, since they share standard input.
 */
#include "connect/programs/root_access.h"

#include <algorithm>
#include <ranges>

#include "base/embedded.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "connect/host_words.h"
#include "rt/race.h"

namespace vostel::connect {
namespace {

using namespace std::chrono_literals;
using ElevationFault = ElevationError::Kind;
using wire::ssh::Output;

constexpr Log log{"vostel_lib::sftp::elevation"};

constexpr char probe_script[] = {
#embed "elevation_probe.sh"
};
constexpr ScriptLimits probe_limits{64 * 1024, 30s};
constexpr auto tool_start_limit = 30s;
/// Printed on standard error once sudo has accepted a password. Error texts leave out what has no letters.
constexpr std::string_view ready = "<+>";

std::unexpected<ElevationError> failed(std::string text, ElevationFault kind = ElevationFault::other) {
  return std::unexpected(ElevationError{kind, std::move(text)});
}

/// Returns `introduction: "words"`, or an empty text if there are no words.
std::string quoted(std::string_view introduction, std::string_view words) {
  return words.empty() ? "" : fmt::format("{}: \"{}\"", introduction, words);
}

ElevationError describe(const RemoteFailure& failure) {
  using enum RemoteFailure::Kind;
  switch (failure.kind) {
    case password_wanted:
      return {ElevationFault::password_required, "sudo needs your password."};
    case password_refused:
      return {ElevationFault::wrong_password, "sudo did not accept the password."};
    case other_account:
      return {ElevationFault::password_required, failure.text, false, failure.account};
    case ended_early:
    case silent:
      return {ElevationFault::other, "The remote shell did not run the command" +
                                         (failure.text.empty() ? "." : ": " + failure.text)};
    case no_channel:
      // no_room is passed on, so that the caller can try again on another connection.
      return {ElevationFault::other, "Failed to open an SSH channel: " + failure.text, failure.no_room};
    case refused:
    case lost:
      return {ElevationFault::other, "Failed to run a remote command: " + failure.text};
    case asked_more:
    case timed_out:
    case too_much_output:
      break;
  }
  return {ElevationFault::other, failure.text};
}

/// The standard output and input of a program.
class ProgramStream final : public wire::ByteStream {
 public:
  explicit ProgramStream(std::shared_ptr<RemoteProgram> program) : program_(std::move(program)) {}

  /// Why reading failed, once it has.
  std::shared_ptr<const std::optional<RemoteFailure>> failure() const { return failure_; }

  Task<Result<size_t, wire::StreamError>> read_some(std::span<uint8_t> into) override {
    // Returning zero means the end, so standard error and empty pieces must not get out of this
    // loop. read() has already kept standard error for last_words().
    while (rest_.empty()) {
      auto output = co_await program_->read();
      if (!output) {
        *failure_ = output.error();
        co_return std::unexpected(wire::StreamError{wire::StreamError::Kind::closed, output.error().text});
      }
      if (!*output) co_return size_t{0};
      if ((**output).source == Output::standard) rest_ = std::move((**output).bytes);
    }
    // A piece may be larger than the buffer: 10 bytes read into 4 give 4, 4 and 2, without waiting
    // for the host again in between.
    size_t count = std::min(into.size(), rest_.size());
    std::copy_n(rest_.begin(), count, into.begin());
    rest_.erase(rest_.begin(), rest_.begin() + static_cast<ptrdiff_t>(count));
    co_return count;
  }
  Task<Result<void, wire::StreamError>> write(ByteView bytes) override {
    return program_->channel().write(bytes);
  }
  Task<> finish_writing() override { return program_->channel().finish_writing(); }
  void close() override { program_->channel().close(); }

 private:
  std::shared_ptr<RemoteProgram> program_;
  // Shared, because start_server() reads it after it has given the stream to the SFTP client.
  std::shared_ptr<std::optional<RemoteFailure>> failure_ = std::make_shared<std::optional<RemoteFailure>>();
  Bytes rest_;
};

std::string timed_out(std::string_view tool, const RemoteProgram& program) {
  return fmt::format("{} did not answer within {} seconds.{}", tool, tool_start_limit.count(),
                     quoted(" It printed", program.last_words()));
}

/// Answers the tool's prompt. With `reports`, waits until the tool runs the program, with or without a
/// prompt.
Task<Result<void, RemoteFailure>> type_password(RemoteProgram& program, bool reports) {
  std::string errors;
  // Both conditions depend on read(), which answers the prompt on the way. Without reports, this
  // ends when the password has been sent, not when it is accepted. The pieces are collected, since
  // the report may be split between two.
  while (reports ? !errors.contains(ready) : !program.has_answered()) {
    auto output = CO_TRY(co_await program.read());
    if (output && output->source == Output::standard_error) errors += as_text(output->bytes);
    // An expired password makes the tool ask for a new one, so waiting on would not help. It
    // counts as ended early, which start_server() turns into a refusal.
    bool asks_for_new = errors.contains("password is expired");
    if (!output || asks_for_new)
      co_return std::unexpected(RemoteFailure{RemoteFailure::Kind::ended_early, program.last_words()});
  }
  co_return Result<void, RemoteFailure>();
}

/// Why a tool didn't start a server. If it refused, another tool may still work.
struct StartError : ElevationError {
  bool refused = false;
  std::string words = {};  ///< the tool's output
};

StartError refusal(std::string_view tool, const RemoteProgram& program) {
  log.info("[SFTP] elevation: {} ended before the program ran (exit status {})", tool,
           program.exit().status ? fmt::format("Some({})", *program.exit().status) : "None");
  auto words = program.last_words();
  auto text = words.empty() ? fmt::format("{} exited without running the command.", tool)
                            : fmt::format("{} refused: {}", tool, words);
  return {{ElevationFault::other, std::move(text)}, true, std::move(words)};
}

Launcher launcher(const RootAccess& access) {
  auto quoted_path = posix_quote(access.path).value_or("false");
  if (!access.kept) return {quoted_path + " -n --"};
  auto& password = access.kept->password;
  // The password is cloned, since RemoteProgram drops its copy after sending it, and run() needs
  // it again for the next script.
  PasswordPrompt prompt{random_marker("PROMPT"), password.text.clone(), password.account};
  // Braces are evaluated from left to right, so format() still sees the marker that the move then
  // takes away.
  return {quoted_path + " -S -p '" + prompt.format() + "' --", std::move(prompt)};
}

std::unexpected<RemoteFailure> rejected() {
  return std::unexpected(RemoteFailure{RemoteFailure::Kind::password_refused,
                                       "sudo no longer accepts the password this session was elevated with. "
                                       "Drop root and elevate again."});
}

using Started = Result<std::shared_ptr<wire::sftp::Client>, StartError>;

/// With `reports`, a shell reports that the tool has accepted the password. Otherwise a tool that asks again
/// reads the SFTP client's first packet as another wrong password, which may lock the account.
Task<Started> start_server(wire::ssh::Connection& connection, std::string_view tool, Launcher launcher,
                           std::string server, bool reports = false) {
  // server is quoted already and becomes $0 of the shell, which reports and is then replaced by
  // it. The report goes to standard error because standard output belongs to SFTP.
  if (reports) server = fmt::format("sh -c 'printf \"{}\" >&2; exec \"$0\"' {}", ready, server);
  auto started =
      co_await RemoteProgram::start(connection, "env LC_ALL= LC_MESSAGES=C " + launcher.words + " " + server);
  if (!started) co_return std::unexpected(StartError{describe(started.error())});
  auto program = std::make_shared<RemoteProgram>(std::move(*started));
  auto give_up = [&](StartError error) -> Task<Started> {
    co_await program->stop();
    co_return std::unexpected(std::move(error));
  };
  if (launcher.prompt) {
    // The SFTP client must not start earlier: its first packet would be read as the password.
    program->answer(std::move(*launcher.prompt));
    auto typed = co_await rt::within(tool_start_limit, type_password(*program, reports));
    // refused stays false here, so open_root_files() gives up instead of trying the next tool. The
    // same goes for the other failures that don't come from refusal().
    if (!typed) co_return co_await give_up({{ElevationFault::other, timed_out(tool, *program)}});
    if (!*typed && typed->error().kind == RemoteFailure::Kind::ended_early)
      co_return co_await give_up(refusal(tool, *program));
    if (!*typed) co_return co_await give_up({describe(typed->error())});
  }

  auto stream = std::make_unique<ProgramStream>(program);
  auto failure = stream->failure();
  auto client = co_await wire::sftp::Client::start(std::move(stream), {.start_limit = tool_start_limit});
  if (client) co_return std::move(*client);
  log.debug("[SFTP] elevation: SFTP did not start: {}", client.error().text());
  if (client.error().kind == wire::sftp::Failure::Kind::timed_out)
    co_return co_await give_up({{ElevationFault::other, timed_out(tool, *program)}});
  if (client.error().kind == wire::sftp::Failure::Kind::printed)
    co_return co_await give_up({{ElevationFault::other, why_no_sftp(client.error())}});
  // A lost connection explains more than the client's error. If reading didn't fail, the rest
  // counts as a refusal by the tool, such as sudo -n ending because it needs a password.
  if (*failure) co_return co_await give_up({describe(**failure)});
  co_return co_await give_up(refusal(tool, *program));
}

}  // namespace

RootTools parse_root_tools(std::string_view output) {
  RootTools tools;
  const std::pair<std::string_view, std::optional<std::string>*> places[] = {
      {"sudo", &tools.sudo}, {"doas", &tools.doas}, {"sftp-server", &tools.sftp_server}};
  auto is_plain = [](char c) {
    // Bytes from 0x80 up are allowed, for names in UTF-8. Without the cast they would be negative
    // where char is signed, and fail the comparison.
    return static_cast<uint8_t>(c) >= 0x20 && c != 0x7F && c != '\'' && c != '\\';
  };
  for (auto part : std::views::split(output, '\n')) {
    std::string_view line(part);
    while (line.ends_with('\r')) line.remove_suffix(1);
    if (line.starts_with("user=") && tools.user.empty()) tools.user = line.substr(5);
    for (auto& [name, place] : places) {
      // The first valid path wins. The equals sign must follow directly: "sudoedit=/x" starts with
      // "sudo", but has an "e" at position 4 and is skipped.
      if (*place || !line.starts_with(name) || line.substr(name.size(), 1) != "=") continue;
      auto path = line.substr(name.size() + 1);
      if (path.starts_with('/') && std::ranges::all_of(path, is_plain)) *place = path;
    }
  }
  return tools;
}

Task<Result<RootTools, ElevationError>> find_root_tools(wire::ssh::Connection& connection) {
  auto printed = co_await run_script(connection, std::string(embedded(probe_script)), probe_limits);
  if (!printed) co_return std::unexpected(describe(printed.error()));
  co_return parse_root_tools(valid_text(std::move(printed->output)));
}

// Lets one script at a time offer the password until it is accepted, so that a wrong one isn't
// sent several times over. Say three calls read accepted as 0. The first takes the lock; once its
// shell has started, accepted is 1 and the lock is free. The second then sees 1 > 0 and lets the
// lock go at once, and so does the third, so their scripts run side by side.
Task<Result<ScriptResult, RemoteFailure>> RootAccess::run(wire::ssh::Connection& connection,
                                                          Task<std::string> script,
                                                          ScriptLimits limits) const {
  if (!kept) co_return co_await run_script(connection, std::move(script), limits, launcher(*this));
  size_t accepted = kept->accepted;
  auto turn = co_await rt::within(tool_start_limit, kept->turn.lock());
  if (!turn) co_return std::unexpected(RemoteFailure{RemoteFailure::Kind::silent});
  // Checked after the wait, during which another call may have had the password refused.
  if (is_rejected()) co_return rejected();
  if (kept->accepted > accepted) turn.reset();  // one has just been accepted, so the others go at once
  // run_script() awaits this task once the launched shell has printed its marker, so getting here
  // means that sudo has let it start.
  auto once_started = [&](Task<std::string> script) -> Task<std::string> {
    ++kept->accepted;
    turn.reset();
    co_return co_await std::move(script);
  };
  auto ran = co_await run_script(connection, once_started(std::move(script)), limits, launcher(*this));
  if (ran || ran.error().kind != RemoteFailure::Kind::password_refused) co_return ran;
  kept->password = {};
  co_return rejected();
}

Task<Result<RootFiles, ElevationError>> open_root_files(wire::ssh::Connection& connection,
                                                        const RootTools& tools,
                                                        const SudoPassword* password) {
  if (!tools.sudo && !tools.doas) co_return failed("Neither sudo nor doas is installed on this host.");
  if (!tools.sftp_server)
    co_return failed(
        "This host has no sftp-server program to run as root. A server that only offers internal-sftp cannot "
        "be elevated.");
  if (password &&
      password->text.view().find_first_of(std::string_view("\n\r\0", 3)) != std::string_view::npos)
    co_return failed("The password contains a line break, which sudo cannot read.");
  auto server = posix_quote(*tools.sftp_server);
  if (!server) co_return failed(std::move(server.error().text));

  std::optional<StartError> refusal;  // of sudo, if the host has it
  for (auto [tool, path] : {std::pair("sudo", &tools.sudo), std::pair("doas", &tools.doas)}) {
    if (!*path) continue;
    RootAccess access{tool, **path};
    // Without the password first, sudo would send a warning to the host's administrator.
    bool types = password && path == &tools.sudo;
    if (types) {
      access.kept = std::make_shared<RootAccess::Kept>(password->clone());
      // sudo normally asks for the password of the user who calls it. With that name set, a prompt
      // for another account is reported instead of answered.
      if (password->account.empty()) access.kept->password.account = tools.user;
    }
    log.info("[SFTP] elevation: trying {} {} a password", tool, types ? "with" : "without");
    auto started = co_await start_server(connection, tool, launcher(access), *server, types);
    // The host's rules may allow the server, but no shell.
    if (types && !started && started.error().words.contains("not allowed to execute"))
      started = co_await start_server(connection, tool, launcher(access), *server);
    if (started) co_return RootFiles{std::move(*started), std::move(access)};
    // Such as a wrong password or a timeout: another tool's refusal would only hide the reason.
    if (!started.error().refused) co_return std::unexpected(std::move(started.error()));
    // Keeps the first, which is sudo's if both refuse.
    if (!refusal) refusal = std::move(started.error());
  }
  // The host has at least one tool, and each that was tried has refused by now, so refusal is set.
  if (!tools.sudo)
    co_return failed(
        "doas did not run sftp-server without a password. vostel can use doas only through a `permit nopass` "
        "rule, since doas reads passwords from a terminal." +
        quoted(" doas said", refusal->words));
  // sudo ran with -n then, so its refusal is taken to mean that it needs a password.
  if (!password) co_return failed("sudo needs your password.", ElevationFault::password_required);
  co_return std::unexpected(std::move(*refusal));
}

}  // namespace vostel::connect
