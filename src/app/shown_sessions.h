#pragma once

#include "account/key_manager.h"
#include "sessions/files/file_session.h"
#include "sessions/terminal/terminals.h"
#include "workspace/windows.h"

namespace vostel::app {

/// What tabs must know of the sessions of whoever is signed in.
workspace::Sessions shown_sessions(account::KeyManagerState& keys);

/// Tells the tabs of file sessions how these fare.
void show_files(sessions::FileSessions& files, workspace::Workspace& workspace);

/// Goes with an account: tells its tabs how its sessions fare, and takes along what the windows show of it.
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
