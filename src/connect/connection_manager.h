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
///     auto asker = attempts.register_connection(input, session_id);
///     auto connection = co_await connector.open(input, Purpose::terminal, *asker);
///
/// Belongs to one account and is closed with it.
class ConnectionManager {
 public:
  struct States {
    const bridge::Events& events;
    settings::Settings settings;
    vault::HostManagerState& hosts;
    KnownHostsStore& known_hosts;
  };
  /// `answer_limit`: how long a question about a host key waits for its answer.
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

}  // namespace vostel::connect
