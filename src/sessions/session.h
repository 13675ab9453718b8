#pragma once

#include <map>
#include <memory>

#include "account/scope.h"
#include "rt/signal.h"

namespace vostel::sessions {

/// Something with an id that runs for a window: a terminal, a host's files or a host's tunnel.
class Session {
 public:
  virtual ~Session() = default;

  /// Whether commands may use it. After a wait, check this instead of looking up the id again, which may
  /// belong to another session by then.
  bool is_open() const { return open_; }

  /// Ends the session immediately, without waiting for the host.
  virtual void close() { open_ = false; }

 private:
  friend class ReservedId;
  bool open_ = false;
};

class Sessions;

/// Reserves a session's id until it's destroyed. Reserve it first, and keep it until the session's last event
/// has been sent, so that no other session gets events meant for this one.
class ReservedId {
 public:
  ReservedId(ReservedId&&) = default;
  ReservedId& operator=(ReservedId&&) = delete;
  ~ReservedId();

  const std::string& id() const;

  /// Lets commands find the session until it is closed. Fails if the account for which it was opened is no
  /// longer the current one.
  Result<void> open(std::shared_ptr<Session> session);

 private:
  friend Sessions;
  struct Entry {
    std::string id;
    std::shared_ptr<Session> session;  ///< null until open() was called
  };
  ReservedId(Sessions& sessions, std::shared_ptr<Entry> entry)
      : sessions_(&sessions), entry_(std::move(entry)) {}
  Sessions* sessions_;
  std::shared_ptr<Entry> entry_;  ///< null once moved from
};

/// All sessions by id. Belongs to one account and is closed with it.
///
///     auto reserved = CO_TRY(sessions.reserve(id));
///     auto terminal = std::make_shared<Terminal>(…);   // connects, which takes its time
///     CO_TRY(reserved.open(terminal));
class Sessions {
 public:
  explicit Sessions(const account::Scope& scope) : scope_(scope) {}

  /// Fails when the id is in use.
  Result<ReservedId> reserve(std::string id);

  /// Returns the open session with this id, or null if there is none of type T.
  template <class T>
  std::shared_ptr<T> find(const std::string& id) const {
    auto found = entries_.find(id);
    if (found == entries_.end() || !found->second->session || !found->second->session->is_open())
      return nullptr;
    return std::dynamic_pointer_cast<T>(found->second->session);
  }

  /// Returns the open sessions of type T, in the order of their ids.
  template <class T>
  std::vector<std::shared_ptr<T>> all() const {
    std::vector<std::shared_ptr<T>> open;
    for (auto& [id, entry] : entries_)
      if (auto session = find<T>(id)) open.push_back(std::move(session));
    return open;
  }

  /// Waits until the session that has this id now has released it.
  Task<> released(std::string id);

  void close();

 private:
  friend ReservedId;
  const account::Scope& scope_;
  rt::Signal released_{scope_.back_end()};
  std::map<std::string, std::shared_ptr<ReservedId::Entry>> entries_;
};

}  // namespace vostel::sessions
