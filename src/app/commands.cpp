/*
 * Registers commands that pages can call by name, each bound to a plain function. A page's
 * arguments are converted to the function's parameter types first, so limits such as that of
 * `ByteCount` apply before the function runs. The functions keep almost no state of their own:
 * they read the shared objects passed to them, or tell the desk to quit. Commands that end the
 * process are open to the main window only.
 */
#include "app/commands.h"

#include "app/restart.h"
#include "base/random.h"
#include "desk/desk.h"
#include "platform/os_label.h"
#include "rt/threads.h"
#include "sessions/files/file_session.h"
#include "sessions/files/watched_copies.h"
#include "sessions/forwards/tunnels.h"
#include "sessions/session.h"
#include "sessions/terminal/terminal.h"
#include "update/program.h"

namespace vostel::app {

/// The activities that a restart would interrupt.
struct RuntimeActivitySnapshot {
  size_t activeSshSessions = 0, activeSftpSessions = 0, activeSftpJobs = 0, activeSftpWatchers = 0,
         activeTunnels = 0;
};
BOOST_DESCRIBE_STRUCT(RuntimeActivitySnapshot, (),
                      (activeSshSessions, activeSftpSessions, activeSftpJobs, activeSftpWatchers,
                       activeTunnels))

namespace {

/// A number of bytes that a page requests. Reading it fails if it is too large.
struct ByteCount {
  static constexpr std::string_view typescript = "number";
  uint64_t value;
  static Result<ByteCount> from_json(const json::value& value) {
    // This is 1,048,576: a request for exactly that many bytes passes, and one more fails.
    constexpr uint64_t most = 1 << 20;
    auto count = TRY(record::from_json<uint64_t>(value));
    // `generate_random_bytes` has no check of its own, so the limit has to hold here, before
    // anything is allocated.
    if (count > most) return fail("invalid value: at most " + std::to_string(most) + " bytes at once");
    return ByteCount{count};
  }
};

Bytes generate_random_bytes(ByteCount length) { return random_bytes(length.value); }

/// Returns this computer's operating system with its version.
Task<Result<std::string>> system_os_label() {
  // Kept until the process ends. A failed lookup leaves it empty, so the next call tries again.
  static std::optional<std::string> known;
  // Runs on another thread, because the back end's own thread serves all other calls meanwhile.
  if (!known) known = CO_TRY(co_await rt::run_blocking(platform::os_label));
  co_return *known;
}

RuntimeActivitySnapshot update_get_runtime_activity_snapshot(const sessions::Sessions& sessions,
                                                             const sessions::TransferQueue& transfers,
                                                             const sessions::WatchedCopies& copies,
                                                             const sessions::Tunnels& tunnels) {
  // Nothing here suspends, so no other task of the same thread can change one count while the next
  // is taken.
  return {.activeSshSessions = sessions.all<sessions::Terminal>().size(),
          .activeSftpSessions = sessions.all<sessions::FileSession>().size(),
          .activeSftpJobs = transfers.unfinished(),
          .activeSftpWatchers = copies.count(),
          .activeTunnels = tunnels.count_forwards()};
}

std::string version(const update::Program& program) { return program.version; }

/// Quits the program normally and starts its file again, which may be another version by then.
void restart(desk::Desk& desk) { desk.quit(restart_code); }

/// Quits the program normally. The process ends with `code`, or 0.
void exit(desk::Desk& desk, std::optional<uint8_t> code) { desk.quit(code.value_or(0)); }

void write_log(bridge::Caller caller, LogLevel level, std::string message) {
  // The window's label goes in front, so a message from the main window starts with "[main] ".
  constexpr Log log{"pages"};
  log.write(level, "[" + caller.window + "] " + message);
}

}  // namespace

void add_commands(bridge::Commands& commands) {
  // The list names the arguments that a page passes, in the order of the parameters they fill.
  // Parameters such as `desk`, `program` or `caller` aren't listed, because the page doesn't
  // supply them.
  commands.add("generate_random_bytes", bridge::all_windows, generate_random_bytes, {"length"});
  commands.add("system_os_label", bridge::all_windows, system_os_label);
  commands.add("update_get_runtime_activity_snapshot", bridge::all_windows,
               update_get_runtime_activity_snapshot);
  commands.add("app.version", bridge::all_windows, version);
  commands.add("app.name", bridge::all_windows, +[] { return std::string("vostel"); });
  commands.add("app.supports_multiple_windows", bridge::all_windows, +[] { return true; });
  // Both call `desk.quit` directly and don't go through the question that `Closing` asks about
  // running tunnels.
  commands.add("process.restart", bridge::main_window, restart);
  commands.add("process.exit", bridge::main_window, exit, {"code"});
  commands.add("log.log", bridge::all_windows, write_log, {"level", "message"});
  // Desktops let every program show notifications.
  commands.add("notification.is_permission_granted", bridge::all_windows, +[] { return true; });
}

}  // namespace vostel::app
