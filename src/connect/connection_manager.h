#pragma once

#include <map>
#include <memory>
#include <unordered_map>

#include "connect/asker.h"
#include "connect/inputs.h"
#include "connect/known_hosts.h"
#include "settings/settings.h"

namespace vostel::connect {

class PageAsker;

/// The connection attempts that pages have started, so that they can cancel them and answer their questions:
///
///     auto asker = connections.register_connection(input, session_id);
///     auto connection = co_await all.open({input, Purpose::terminal}, *asker);
///
/// Belongs to one account and is closed with it.
class ConnectionManager {
 public:
  struct States {
    const desk::Events& events;
    settings::Settings settings;
    vault::HostManagerState& hosts;
    KnownHostsStore& known_hosts;
  };
  /// `answer_limit`: how long a question waits for its answer.
  ConnectionManager(const rt::Executor& back_end, States states,
                    std::chrono::seconds answer_limit = std::chrono::seconds(60))
      : executor_(back_end), states_(std::move(states)), answer_limit_(answer_limit) {}

  /// Starts an attempt, with the input's connection id or a new one. Cancels a running attempt with the same
  /// id. The events of the host's own sign-in contain `session_id`.
  std::unique_ptr<PageAsker> register_connection(const ConnectInput& input, std::string session_id);

  /// Answers the open question of an attempt. An answer that names another host or question is rejected, and
  /// the question stays open.
  Result<void> confirm_fingerprint(const std::string& connection_id,
                                   const std::optional<std::string>& host_id,
                                   const std::optional<std::string>& question_id, bool accept);

  Result<void> cancel_connection(const std::string& connection_id);
  /// Cancels the attempts for a session that is no longer needed.
  void cancel_session(const std::string& session_id);
  void close();  ///< cancels all attempts

 private:
  friend PageAsker;
  struct Question;

  rt::Executor executor_;
  States states_;
  std::chrono::seconds answer_limit_;
  std::unordered_map<std::string, PageAsker*> pending_;
  uint64_t last_question_ = 0;
};

/// An attempt of the ConnectionManager, from its start until this object is destroyed. It checks host keys
/// against those known on this device and the user's policy. If that isn't enough, it asks the user on the
/// page. Accepted keys and approvals are saved.
class PageAsker final : public Asker {
 public:
  ~PageAsker() override;

  const std::string& id() const { return id_; }

  Task<std::optional<std::string>> known_key(const HostKeyTarget& target) override;
  Task<Result<void>> trust(const HostKeyTarget& target, const wire::PublicKey& key) override;
  Listener listener(const HostKeyTarget& target) const override;
  void progress(const HostKeyTarget& target, JumpStage stage) override;
  void lacks(WantedSecret secret) override;

  enum class Answer { yes, no, none };  ///< `none`: no answer in time
  /// Asks the user a question about a host. `send` must send it to the pages, with the id that their answer
  /// may contain. Only one question is open at a time: a new one replaces the old one.
  Task<Answer> ask(std::string host_id, std::function<void(const std::string& question_id)> send);

 private:
  friend ConnectionManager;
  class Check;
  PageAsker(ConnectionManager& manager, std::string id, std::string session_id,
            std::map<std::string, std::string> identities)
      : Asker(manager.executor_),
        manager_(manager),
        id_(std::move(id)),
        session_id_(std::move(session_id)),
        identities_(std::move(identities)) {}

  ConnectionManager& manager_;
  std::string id_, session_id_;
  std::map<std::string, std::string> identities_;  ///< used instead of the hosts' own credentials, by host
  std::shared_ptr<ConnectionManager::Question> question_;  ///< the open one
};

/// The policy as the log names it.
std::string_view log_text(settings::HostKeyPolicy policy);

}  // namespace vostel::connect
