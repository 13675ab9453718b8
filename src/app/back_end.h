#pragma once

#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "app/environment.h"
#include "bridge/commands.h"
#include "desk/desk.h"
#include "platform/folders.h"
#include "platform/notifications.h"
#include "platform/secret_store.h"
#include "platform/security_key_port.h"
#include "rt/loop.h"
#include "rt/race.h"
#include "update/program.h"
#include "wire/web/https_options.h"

namespace vostel::app {

/// Everything behind the pages: the shared states and the commands that work on them, on one thread of its
/// own.
class BackEnd {
 public:
  /// What it needs from the rest of the program. Tests pass their own.
  struct Surroundings {
    std::string identifier;  ///< of this build
    std::string version;
    fs::path program = {};             ///< the running program's file
    update::Publisher publisher = {};  ///< of its releases
    std::vector<std::string> link_schemes;
    platform::Folders folders;
    std::shared_ptr<platform::SecretStore> secrets;
    std::shared_ptr<desk::Desk> desk;
    desk::WindowSpec main_window;
    bridge::Events::Deliver deliver;  ///< receives all events
    wire::web::HttpsOptions https = {};
    people::KnownLogs key_logs = service_logs();
    std::shared_ptr<platform::SecurityKeyPort> security_keys = platform::usb_security_keys();
    std::shared_ptr<platform::Notifications> notifications = platform::desktop_notifications();
    std::chrono::milliseconds longest_agent_call = std::chrono::seconds(45);  ///< many give up after 60
  };
  explicit BackEnd(Surroundings surroundings);

  /// Ends the thread. Waits for unfinished work, but only briefly.
  ~BackEnd();

  /// Passes on the arguments of a start of the program: its own, or a later one while it is running. May be
  /// called from any thread.
  void started(std::vector<std::string> arguments);

  /// Queues a page's call and returns immediately. Calls begin in the order in which they were made. `answer`
  /// is called on the back end's thread, unless the back end ends first. May be called from any thread.
  void call(bridge::Caller caller, std::string name, SecureString arguments,
            std::function<void(bridge::Answer)> answer);

  /// Returns the commands for pages, and the windows that may call them.
  std::map<std::string, bridge::Windows> commands() const { return commands_.list(); }
  std::map<std::string, bridge::CommandShape> command_shapes() const { return commands_.shapes(); }

 private:
  struct States;
  Task<> end();

  rt::Loop loop_;
  rt::Cancel ending_{loop_.executor()};
  std::unique_ptr<States> states_;
  bridge::Commands commands_;
  std::thread thread_;
};

}  // namespace vostel::app
