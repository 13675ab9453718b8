#include "sessions/root/host_command.h"

#include <charconv>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

constexpr size_t most_output = 16 * 1024 * 1024;
constexpr std::chrono::hours longest_run{1};

/// Prints the command's exit status at the end of the output, since sudo, for example, may exit with another
/// one.
constexpr std::string_view frame = R"sh(
PATH=${{PATH:-/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin}}
export PATH
(
{}
)
status=$?
printf '\n{}%s' "$status"
)sh";

/// Describes why a command didn't run. `tool` is the program that was used to become root, or empty.
std::string describe(const connect::RemoteFailure& failure, std::string_view tool) {
  using Kind = connect::RemoteFailure::Kind;
  auto& words = failure.text;
  switch (failure.kind) {
    case Kind::password_wanted:
      return "sudo needs your password.";
    case Kind::ended_early:
      if (tool.empty()) break;
      return words.empty() ? fmt::format("{} exited without running the command.", tool)
                           : fmt::format("{} refused: {}", tool, words);
    case Kind::silent:
      if (tool.empty()) break;
      return fmt::format("{} did not answer within 30 seconds.{}", tool,
                         words.empty() ? "" : fmt::format(" It printed: \"{}\"", words));
    default:
      return words;
  }
  return "The remote shell did not run the command" + (words.empty() ? "." : ": " + words);
}

SftpError not_run(const connect::RemoteFailure& failure, std::string_view tool, std::string_view label) {
  auto why = describe(failure, tool);
  log.error("[SFTP] {}: the remote script did not run: {}", label, why);
  if (!tool.empty() && failure.kind != connect::RemoteFailure::Kind::password_refused)
    why = "Could not run the command as root: " + why;
  return {SftpError::Kind::io, std::move(why)};
}

SftpError internal(std::string message) { return {SftpError::Kind::internal, std::move(message)}; }

}  // namespace

Task<SftpResult<std::string>> run_on_host(std::shared_ptr<FileSession> session, std::string command,
                                          std::string label, HostCommand how) {
  if (!session->connection()) co_return not_found("SFTP session " + session->state().sessionId);
  std::optional<connect::RootAccess> root;
  if (!how.as_login_user && session->root_access()) root = *session->root_access();
  std::string_view tool = root ? root->tool : "";
  auto marker = random_marker("STATUS");
  auto script = fmt::format(frame, command, marker);
  auto known = [&]() -> Task<std::string> { co_return script; };
  connect::ScriptLimits limits{most_output, longest_run, how.stops};
  auto ran = co_await session->programs().run([&](auto& connection) {
    return root ? root->run(connection->ssh(), known(), limits)
                : connect::run_script(connection->ssh(), script, limits);
  });
  if (!ran) co_return std::unexpected(not_run(ran.error(), tool, label));

  auto text = valid_text(std::move(ran->output));
  size_t end = text.rfind(marker);
  if (end == text.npos)
    co_return std::unexpected(internal(fmt::format("Missing remote exit marker while running {}.", label)));
  auto code = trimmed(std::string_view(text).substr(end + marker.size()));
  int32_t status;
  auto read = std::from_chars(code.data(), code.data() + code.size(), status);
  if (read.ec != std::errc() || read.ptr != code.data() + code.size())
    co_return std::unexpected(internal(fmt::format("Invalid remote exit status for {}.", label)));
  text.resize(text.find_last_not_of('\n', end - 1) + 1);
  if (status == 0) co_return text;
  auto why = connect::without_script_places(trimmed(text));
  co_return io_error(why.empty() ? fmt::format("Remote command failed while running {}.", label) : why);
}

}  // namespace vostel::sessions
