#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/result.h"
#include "rt/race.h"

namespace vostel::connect {

/// The connections that are being opened, so that pages can cancel them and answer their questions:
///
///     auto attempt = connections.register_connection(connectionId);
///     auto host = co_await attempt.run(connect(...));  // nothing when it was cancelled
///
/// Used on the back end's thread.
class ConnectionManager {
 public:
  /// `answer_limit`: how long a question waits for its answer.
  explicit ConnectionManager(const rt::Executor& back_end,
                             std::chrono::seconds answer_limit = std::chrono::seconds(60))
      : executor_(back_end), answer_limit_(answer_limit) {}

  class Attempt;
  /// An attempt under the same id that is still under way is cancelled.
  Attempt register_connection(std::string connection_id);

  /// Answers the question that an attempt has open. An answer that names another host or another question
  /// than the open one is refused, and the question stays open.
  Result<void> confirm_fingerprint(const std::string& connection_id,
                                   const std::optional<std::string>& host_id,
                                   const std::optional<std::string>& question_id, bool accept);

  Result<void> cancel_connection(const std::string& connection_id);
  void cancel_all();
  /// For the account switch.
  void clear(uint64_t) { cancel_all(); }

 private:
  struct Question;
  struct Pending;

  rt::Executor executor_;
  std::chrono::seconds answer_limit_;
  std::unordered_map<std::string, std::shared_ptr<Pending>> pending_;
  uint64_t last_question_ = 0;
};

/// One connection that is being opened, from here until this is dropped.
class ConnectionManager::Attempt {
 public:
  Attempt(Attempt&&) = default;
  Attempt& operator=(Attempt&&) = delete;
  ~Attempt();

  const std::string& id() const { return id_; }

  /// Runs a task until it ends or the attempt is cancelled; then nothing comes back.
  template <class T>
  Task<std::optional<T>> run(Task<T> task) const {
    return cancel_.run(std::move(task));
  }

  enum class Answer { yes, no, none };  ///< `none`: it took too long
  std::chrono::seconds answer_limit() const { return manager_->answer_limit_; }

  /// Puts a question about a host to the user. `send` tells the pages, with the id that their answer may
  /// name. One question at a time: a newer one takes the place of an older one.
  Task<Answer> ask(std::string host_id, std::function<void(const std::string& question_id)> send);

 private:
  friend ConnectionManager;
  Attempt(ConnectionManager& manager, std::string id, std::shared_ptr<Pending> pending, rt::Cancel cancel)
      : manager_(&manager), id_(std::move(id)), pending_(std::move(pending)), cancel_(std::move(cancel)) {}

  ConnectionManager* manager_;
  std::string id_;
  std::shared_ptr<Pending> pending_;  ///< null once moved from
  rt::Cancel cancel_;
};

}  // namespace vostel::connect
