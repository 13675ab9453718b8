#pragma once

#include <deque>

#include "connect/connection_manager.h"

namespace vostel::connect {

struct ConnectionManager::Question {
  std::string id, host_id;
  rt::Signal answered;
  std::optional<bool> answer = {};
  bool awaited = true;  ///< a task is still waiting for the answer
};

/// An attempt of the ConnectionManager, from its start until this object is destroyed. It checks host keys
/// against those known on this device and the user's policy. If that isn't enough, it asks the user on the
/// page. Accepted keys and approvals are saved.
class PageAsker final : public Asker {
 public:
  ~PageAsker() override;

  const std::string& id() const { return id_; }

  Task<std::optional<Pin>> known_key(const HostKeyTarget& target) override;
  Task<Result<void>> trust(const HostKeyTarget& target, const wire::PublicKey& key) override;
  Listener listener(const HostKeyTarget& target) const override;
  void progress(const HostKeyTarget& target, JumpStage stage) override;
  void hears(const HostKeyTarget& target, std::string message) override;
  Task<bool> sends_enter(const HostKeyTarget& target, std::string message) override;
  void lacks(WantedSecret secret) override;

  /// Asks the user a question about a host, and waits for the answer. `send` must send it to the pages, with
  /// the id that their answer may contain. Only one question is open at a time: a new one replaces the old
  /// one.
  Task<bool> ask(std::string host_id, std::function<void(const std::string& question_id)> send);

 private:
  friend ConnectionManager;
  class Check;
  PageAsker(ConnectionManager& manager, std::string id, std::string session_id, const PreparedHost& chosen)
      : Asker(manager.executor_),
        manager_(manager),
        id_(std::move(id)),
        session_id_(std::move(session_id)),
        chosen_(chosen) {}

  ConnectionManager& manager_;
  std::string id_, session_id_;
  PreparedHost chosen_;
  std::shared_ptr<ConnectionManager::Question> question_;  ///< the open one
  std::deque<bridge::Events::Standing> messages_;          ///< of the server that is being signed in to
};

}  // namespace vostel::connect
