/*
 * Links sessions and tabs in both directions. The callbacks from shown_sessions answer questions
 * about a session id and stop its work; they fetch the scope from `keys` on each call, so they
 * follow the account that is current then. show_files and the ShownAccount constructor register
 * watchers that turn session events into a tab's status and metadata. Closing a ShownAccount that
 * was signed in posts the choice between forgetting the account and locking the windows.
 */
#include "app/shown_sessions.h"

#include <boost/asio/post.hpp>

#include "connect/connection_manager.h"
#include "sessions/files/transfer_queue.h"
#include "sessions/files/watched_copies.h"
#include "workspace/tabs.h"

namespace vostel::app {

using enum workspace::TabStatus;

namespace {

// A missing end and an end without `lost` both give disconnected; only a filled `lost` gives
// error.
workspace::TabStatus status_after(const std::optional<sessions::SessionEnd>& end) {
  return end && end->lost ? error : disconnected;
}

/// Whether the host accepted the connection, but no shell in it.
bool is_refused(const std::optional<sessions::SessionEnd>& end) {
  return end && end->lost && std::holds_alternative<sessions::RefusedByHost>(*end->lost);
}

// The returned function refers to `why` without copying it, so it must run while that error still
// exists.
auto failure(const Error& why) {
  return [&why](const workspace::SessionTab&, workspace::TabMetadata& metadata) {
    metadata.errorMessage = why.text;
    metadata.errorKind = why.kind;
  };
}

/// Pages continue work on a server only if its name is the same. Private addresses exist in many networks, so
/// the host key is part of it.
std::string name_of(const connect::Server& server) {
  return fmt::format("{} ({})", server.place(), server.key);
}

auto silent_in(workspace::Workspace& workspace) {
  return [&workspace](const std::string& session, bool silent) {
    (void)workspace.change(workspace::set_silent, session, silent);
  };
}

}  // namespace

workspace::Sessions shown_sessions(account::KeyManagerState& keys) {
  // This lambda refers to `keys` and is copied into the callbacks below, so `keys` must outlive
  // the returned Sessions.
  auto terminal = [&keys](const std::string& id) {
    return keys.scope()->get<sessions::Sessions>().find<sessions::Terminal>(id);
  };
  auto files = [&keys](const std::string& id) {
    return keys.scope()->get<sessions::Sessions>().find<sessions::FileSession>(id);
  };
  return {
      .status = [=, &keys](auto& id) -> std::optional<workspace::TabStatus> {
        // Live sessions come before the history. A file session can be found although its
        // connection is gone, which shows as error. An id that is unknown, or whose history has no
        // end, gets no status.
        if (terminal(id)) return connected;
        if (auto found = files(id)) return found->is_connected() ? connected : error;
        auto history = keys.scope()->get<sessions::Terminals>().history(id);
        if (history && history->ended) return status_after(history->ended);
        return std::nullopt;
      },
      .runs_program =
          [=](auto& id) {
            auto found = terminal(id);
            return found && found->runs_program();
          },
      .copies_files = [&keys](auto& id) { return keys.scope()->get<sessions::TransferQueue>().is_busy(id); },
      .deletes_files =
          [=](auto& id) {
            auto found = files(id);
            return found && found->is_deleting();
          },
      .shares_files =
          [&keys](auto& id) { return !keys.scope()->get<sessions::WatchedCopies>().of_session(id).empty(); },
      .stop_copying =
          [&keys](auto& id) {
            // One scope serves the whole call, so the transfers and the watched copies belong to
            // the same account.
            auto scope = keys.scope();
            auto& transfers = scope->get<sessions::TransferQueue>();
            for (auto& folder : transfers.batches(id)) (void)transfers.cancel(folder.batchId);
            // Those that failed with the connection would go on after it.
            for (auto& job : transfers.jobs(id))
              if (!is_finished(job.status) || job.status == sessions::JobStatus::failed)
                (void)transfers.cancel(job.jobId);
            scope->spawn(scope->get<sessions::WatchedCopies>().end_session(id));
          },
      .close =
          [=, &keys](auto& id) {
            auto scope = keys.scope();
            scope->get<connect::ConnectionManager>().cancel_session(id);
            // The terminal is a parameter, not a capture: a coroutine keeps its parameters, but
            // captures would vanish with the temporary lambda while the task is suspended.
            if (auto found = terminal(id))
              scope->spawn([](std::shared_ptr<sessions::Terminal> terminal) -> Task<> {
                (void)co_await terminal->disconnect();
              }(std::move(found)));
            else
              scope->get<sessions::Terminals>().forget(id);
            // Checked independently of the terminal. The task gets its own copy of `id`, since the
            // caller's may be gone when it resumes.
            if (files(id))
              scope->spawn([](account::Scope& scope, std::string id) -> Task<> {
                auto& copies = scope.get<sessions::WatchedCopies>();
                (void)co_await scope.get<sessions::FileSessions>().end(std::move(id), copies);
              }(*scope, id));
          },
  };
}

void show_files(sessions::FileSessions& files, workspace::Workspace& workspace) {
  auto lost = [&workspace](auto& id, auto& why) { workspace.session_changed(id, error, failure(why)); };
  auto failed = [&workspace](auto& id, auto& why) {
    workspace.session_changed(id, error, [&](auto& tab, auto& metadata) {
      failure(why)(tab, metadata);
      metadata.remoteHome = {};  // tells pages that no connection was lost
    });
  };
  auto began = [&workspace](const sessions::SftpSessionState& state, const connect::Server& server) {
    workspace.session_changed(state.sessionId, connected, [&](auto& tab, auto& metadata) {
      metadata.server = name_of(server);
      metadata.privilegeMode = std::string(record::name_of(state.privilegeMode));
      metadata.elevatedVia = state.elevatedVia;
      // Such a tab has received the server and privilege fields above, but keeps its own
      // remoteHome and username.
      if (tab.sftpSessionId != state.sessionId) return;  // an editor's tab
      metadata.remoteHome = sessions::to_page(state.remoteHome.bytes);
      metadata.username = state.username;
    });
  };
  files.watch({.began = began, .silent = silent_in(workspace), .lost = lost, .failed = failed});
}

// The watchers refer to the workspace and not to this object. `signed_in_` is read once here, so
// close() goes by the state at construction.
ShownAccount::ShownAccount(account::Scope& scope, account::KeyManagerState& keys,
                           sessions::Terminals& terminals, workspace::Workspace& workspace,
                           workspace::Windows& windows)
    : scope_(scope), keys_(keys), windows_(windows), signed_in_(scope.user_id()) {
  terminals.watch(
      {.began =
           [&workspace](auto& id, auto& server) {
             workspace.session_changed(id, connected,
                                       [&](auto&, auto& metadata) { metadata.server = name_of(server); });
           },
       .ended =
           [&workspace](auto& id, auto& end) {
             // For a refused shell, `lost` is set, so the status is error and the kind becomes
             // other. Other ends leave errorKind as it was.
             workspace.session_changed(id, status_after(end), [&](auto&, auto& metadata) {
               if (is_refused(end)) metadata.errorKind = ErrorKind::other;
             });
           },
       .silent = silent_in(workspace),
       .failed = [&workspace](auto& id, auto& why) { workspace.session_changed(id, error, failure(why)); }});
}

void ShownAccount::close() {
  if (!signed_in_) return;
  // Waits until the next account is known, if there is one. A page that is signing in must not lose its
  // state.
  boost::asio::post(scope_.back_end(), [&keys = keys_, &windows = windows_] {
    // Runs later, so it holds references to the members' targets instead of `this`. A session or
    // pending export keys at that time mean forgetting the old account; otherwise the windows are
    // locked.
    if (keys.session() || !keys.pending_export_keys().empty())
      windows.forget_account();
    else
      windows.lock();
  });
}

}  // namespace vostel::app
