#pragma once

#include "account/key_manager.h"
#include "sessions/files/file_session.h"
#include "sessions/terminal/terminals.h"
#include "workspace/windows.h"

namespace vostel::app {

/// Returns what tabs need to know about the sessions of the current account.
workspace::Sessions shown_sessions(account::KeyManagerState& keys);

/// Updates tabs whenever the state of their file session changes.
void show_files(sessions::FileSessions& files, workspace::Workspace& workspace);

/// Updates an account's tabs whenever the state of their terminal changes, and clears the windows when the
/// account is closed. Belongs to one account and is closed with it.
class ShownAccount {
 public:
  ShownAccount(account::Scope& scope, account::KeyManagerState& keys, sessions::Terminals& terminals,
               workspace::Workspace& workspace, workspace::Windows& windows);
  void close();

 private:
  account::Scope& scope_;
  account::KeyManagerState& keys_;
  workspace::Windows& windows_;
  bool signed_in_;
};

}  // namespace vostel::app
