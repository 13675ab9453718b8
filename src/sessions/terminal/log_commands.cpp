/*
 * Connects the commands that pages send about session logs to the registry of running logs and to
 * the log folder of the signed-in account. The folder commands first get a LogFolder through one
 * guard, then do their disk work with rt::use_files, since LogFolder blocks. That work gets its
 * own copy of the LogFolder, so it doesn't depend on a reference into the command.
 * add_log_commands registers the functions under their names, with the windows that may use them.
 */
#include "base/log.h"
#include "desk/desk.h"
#include "rt/file_threads.h"
#include "sessions/terminal/log_registry.h"
#include "sessions/terminal/terminal_commands.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::session_log::folder"};

std::vector<SessionLogStatus> ssh_session_logs(SessionLogRegistry& logs) { return logs.list_session_logs(); }

void ssh_session_logs_forbid(SessionLogRegistry& logs, std::vector<std::string> teamIds) {
  logs.forbid_session_log_teams(std::move(teamIds));
}

/// Returns the log folder of the signed-in account.
Task<Result<LogFolder>> session_log_folder_guard(LogFolders& folders, const account::Scope& scope) {
  auto* user_id = scope.user_id();
  if (!user_id) co_return fail("Sign in to change where session logs go.");
  co_return co_await folders.log_folder_context(*user_id);
}

Task<Result<SessionLogFolder>> session_log_folder(LogFolders& folders, account::Scope& scope) {
  auto folder = CO_TRY(co_await session_log_folder_guard(folders, scope));
  co_return co_await rt::use_files([folder] { return folder.resolve_log_folder(); });
}

Task<Result<SessionLogFolder>> session_log_reset_folder(LogFolders& folders, account::Scope& scope) {
  auto folder = CO_TRY(co_await session_log_folder_guard(folders, scope));
  co_return co_await rt::use_files([folder] { return folder.reset(); });
}

Task<Result<std::optional<SessionLogFolder>>> session_log_choose_folder(LogFolders& folders,
                                                                        account::Scope& scope,
                                                                        desk::Desk& desk,
                                                                        bridge::Caller caller) {
  auto folder = CO_TRY(co_await session_log_folder_guard(folders, scope));
  // The dialog starts in the current folder if that is still a folder. If the setting can't be
  // read or the folder is gone, the start is empty and the dialog opens anyway, because choosing
  // again is how the user gets out of that state.
  auto start = co_await rt::use_files([folder]() -> fs::path {
    auto current = folder.resolve_log_folder();
    std::error_code error;
    return current && fs::is_directory(current->path, error) ? current->path : "";
  });
  auto chosen = CO_TRY(co_await desk.ask({.kind = desk::FileQuestion::Kind::open_folder,
                                          .title = "Choose a folder for session logs",
                                          .start = std::move(start),
                                          .window = std::move(caller.window)}));
  // A dialog closed without a choice is no error: the result is empty and the stored setting stays
  // as it was.
  if (chosen.empty()) co_return std::nullopt;
  // The account can change while the dialog is open. The LogFolder still belongs to the account
  // from before, so without this check the choice would be saved for that one.
  if (!scope.is_open()) co_return fail("The signed-in account changed. Choose the folder again.");
  auto kept = CO_TRY(
      co_await rt::use_files([folder, path = std::move(chosen.front())] { return folder.choose(path); }));
  log.info("[SessionLog] Logs go to a folder of the user's choice now");
  co_return kept;
}

Task<Result<void>> session_log_open_folder(LogFolders& folders, account::Scope& scope, desk::Desk& desk) {
  auto folder = CO_TRY(co_await session_log_folder_guard(folders, scope));
  // This creates vostel's own folder if it is missing, so the user can open it before there is a
  // first log.
  auto ready = CO_TRY(co_await rt::use_files([folder] { return folder.create_log_folder(); }));
  auto opened = co_await desk.open_url(desk::file_url(ready.path));
  if (!opened) co_return fail("The folder could not be opened: " + opened.error().text);
  co_return opened;
}

}  // namespace

void add_log_commands(bridge::Commands& commands) {
  commands.add("ssh_session_logs", bridge::all_windows, ssh_session_logs);
  commands.add("ssh_session_logs_forbid", bridge::main_window, ssh_session_logs_forbid, {"teamIds"});
  commands.add("session_log_folder", bridge::all_windows, session_log_folder);
  commands.add("session_log_reset_folder", bridge::main_window, session_log_reset_folder);
  commands.add("session_log_choose_folder", bridge::main_window, session_log_choose_folder);
  commands.add("session_log_open_folder", bridge::all_windows, session_log_open_folder);
}

}  // namespace vostel::sessions
