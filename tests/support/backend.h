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

/// The whole back end without windows, in a folder of its own. Tests call it like a page.
///
///     test::Backend backend;
///     backend.call("store_set", {{"file", "settings.local.json"}, {"values", {{"sshKeepalive", "off"}}}});
class Backend {
 public:
  /// Trusts a test server with this certificate (PEM). `key_logs` are the logs of servers by their origin.
  explicit Backend(std::string trusted_certificate = {}, people::KnownLogs key_logs = {});
  ~Backend();

  /// How long an agent's call waits before it returns and must be continued by await_request. Applies to
  /// backends that are started later.
  static inline std::chrono::milliseconds longest_agent_call{300};

  /// Returns the command's result. An error fails the test and returns null.
  json::value call(std::string name, json::value arguments = json::object());
  /// Returns the command's error text. A success fails the test.
  std::string error_of(std::string name, json::value arguments = json::object());
  /// Encrypts a new entry of an open vault like a page, and returns the record.
  json::value seal(const std::string& user_id, const std::string& entry_id, const json::value& payload);

  /// Starts a call without waiting; `wait()` of the result returns the answer.
  struct Pending;
  std::shared_ptr<Pending> begin(std::string name, json::value arguments = json::object());
  bridge::Answer wait(const std::shared_ptr<Pending>& call);
  bool has_answered(const std::shared_ptr<Pending>& call);

  /// Waits for the next event of this name, and removes it from the queue. Fails the test if none arrives
  /// within 20 seconds.
  bridge::Event next_event(std::string_view name);
  /// The same, but returns the event's JSON payload.
  json::value next_payload(std::string_view name);

  /// Simulates a second start of the program while it is running, with these arguments.
  void start_again(std::vector<std::string> arguments) { back_end_->started(std::move(arguments)); }

  /// Ends the program and starts it again on the same folder and the same credential store.
  void restart();

  std::map<std::string, bridge::Windows> commands() const { return back_end_->commands(); }
  std::map<std::string, bridge::CommandShape> command_shapes() const { return back_end_->command_shapes(); }
  const fs::path& folder() const { return folder_->path(); }
  desk::RecordingDesk& desk() { return *desk_; }
  platform::MemorySecretStore& secrets() { return *secrets_; }
  QuietNotifications& notifications() { return *notifications_; }
  SoftwareKey& security_key() { return security_key_; }  ///< the connected one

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
  std::deque<bridge::Event> events_;
  std::unique_ptr<app::BackEnd> back_end_;
};

}  // namespace vostel::test
