#include "app/shown_sessions.h"

#include <boost/asio/post.hpp>

namespace vostel::app {

using enum workspace::TabStatus;

workspace::Sessions shown_sessions(account::KeyManagerState& keys) {
  auto terminal = [&keys](const std::string& id) {
    return keys.scope()->get<sessions::Sessions>().find<sessions::Terminal>(id);
  };
  return {
      .status = [=, &keys](auto& id) -> std::optional<workspace::TabStatus> {
        if (terminal(id)) return connected;
        if (keys.scope()->get<sessions::Terminals>().history(id)) return disconnected;
        return std::nullopt;
      },
      .runs_program =
          [=](auto& id) {
            auto found = terminal(id);
            return found && found->history().modes().program_runs();
          },
      .close =
          [=, &keys](auto& id) {
            if (auto found = terminal(id))
              keys.scope()->spawn([](std::shared_ptr<sessions::Terminal> terminal) -> Task<> {
                (void)co_await terminal->disconnect();
              }(std::move(found)));
          },
  };
}

ShownAccount::ShownAccount(account::Scope& scope, account::KeyManagerState& keys,
                           sessions::Terminals& terminals, workspace::Workspace& workspace,
                           workspace::Windows& windows)
    : scope_(scope), keys_(keys), windows_(windows), signed_in_(scope.user_id()) {
  terminals.watch({.began = [&workspace](auto& id) { workspace.session_changed(id, connected); },
                   .ended = [&workspace](auto& id) { workspace.session_changed(id, disconnected); }});
}

void ShownAccount::close() {
  if (!signed_in_) return;
  // Who comes next is known in a moment. A page that is signing somebody in mustn't lose what it knows.
  boost::asio::post(scope_.back_end(), [&keys = keys_, &windows = windows_] {
    if (keys.session() || !keys.pending_export_keys().empty())
      windows.forget_account();
    else
      windows.lock();
  });
}

}  // namespace vostel::app
