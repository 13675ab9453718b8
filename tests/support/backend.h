#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "app/back_end.h"
#include "desk/recording_desk.h"
#include "support/notifications.h"
#include "support/software_key.h"
#include "support/temp_folder.h"

namespace vostel::test {

/// The whole back end without windows, in a folder of its own, used as a page uses it.
///
///     test::Backend backend;
///     backend.call("store_set", {{"file", "settings.local.json"}, {"values", {{"sshKeepalive", "off"}}}});
class Backend {
 public:
  /// A stand-in server that shows this certificate (PEM) passes for a real one.
  /// `key_logs` are the logs of servers by their origin.
  explicit Backend(std::string trusted_certificate = {}, people::KnownLogs key_logs = {});
  ~Backend();

  /// How long an agent's call waits before it hears how to ask again; for backends that start from now on.
  static inline std::chrono::milliseconds longest_agent_call{300};

  /// The command's result. Its error fails the test and gives null.
  json::value call(std::string name, json::value arguments = json::object());
  /// The command's error text; a success fails the test.
  std::string error_of(std::string name, json::value arguments = json::object());
  /// Seals a new entry of an open vault as a page does, which keeps the record that comes of it.
  json::value seal(const std::string& user_id, const std::string& entry_id, const json::value& payload);

  /// Begins a call and goes on; `wait()` of what comes back gives its answer.
  struct Pending;
  std::shared_ptr<Pending> begin(std::string name, json::value arguments = json::object());
  desk::Answer wait(const std::shared_ptr<Pending>& call);
  bool has_answered(const std::shared_ptr<Pending>& call);

  /// Waits for the next event of this name, and takes it. Fails the test when none comes within 20 seconds.
  desk::Event next_event(std::string_view name);
  /// Its payload, where that is JSON.
  json::value next_payload(std::string_view name);

  /// Starts the program once more while it runs, with these arguments.
  void start_again(std::vector<std::string> arguments) { back_end_->started(std::move(arguments)); }

  /// Ends the program and starts it again on the same folder and the same credential store.
  void restart();

  std::map<std::string, desk::Windows> commands() const { return back_end_->commands(); }
  std::map<std::string, desk::CommandShape> command_shapes() const { return back_end_->command_shapes(); }
  const fs::path& folder() const { return folder_->path(); }
  desk::RecordingDesk& desk() { return *desk_; }
  platform::MemorySecretStore& secrets() { return *secrets_; }
  QuietNotifications& notifications() { return *notifications_; }
  SoftwareKey& security_key() { return security_key_; }  ///< the one that is plugged in

 private:
  void start();

  std::string trusted_certificate_;
  people::KnownLogs key_logs_;
  std::unique_ptr<TempFolder> folder_ = std::make_unique<TempFolder>();
  std::shared_ptr<platform::MemorySecretStore> secrets_ = std::make_shared<platform::MemorySecretStore>();
  std::shared_ptr<desk::RecordingDesk> desk_;
  std::shared_ptr<QuietNotifications> notifications_ = std::make_shared<QuietNotifications>();
  SoftwareKey security_key_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<desk::Event> events_;
  std::unique_ptr<app::BackEnd> back_end_;
};

}  // namespace vostel::test
