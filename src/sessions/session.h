#pragma once

#include <map>
#include <memory>

#include "account/scope.h"
#include "rt/signal.h"

namespace vostel::sessions {

/// Something that runs in a window under an id of its own: a terminal, a host's files, a host's tunnel.
class Session {
 public:
  virtual ~Session() = default;

  /// Whether commands may work with it. Who acts after a wait asks this, and doesn't look for the id again.
  bool is_open() const { return open_; }

  /// This side ends it: at once, and without waiting for anybody.
  virtual void close() { open_ = false; }

 private:
  friend class Place;
  bool open_ = false;
};

class Sessions;

/// A session's id, taken until this is dropped. Take it before anything else, and keep it until the session's
/// last event is out, so that no other session gets what belongs to this one.
class Place {
 public:
  Place(Place&&) = default;
  Place& operator=(Place&&) = delete;
  ~Place();

  const std::string& id() const;

  /// From now on commands find the session, until it is closed. Fails when another account has taken the
  /// place of the one that it was opened for.
  Result<void> open(std::shared_ptr<Session> session);

 private:
  friend Sessions;
  struct Entry {
    std::string id;
    std::shared_ptr<Session> session;  ///< null until it is open
  };
  Place(Sessions& sessions, std::shared_ptr<Entry> entry) : sessions_(&sessions), entry_(std::move(entry)) {}
  Sessions* sessions_;
  std::shared_ptr<Entry> entry_;  ///< null once moved from
};

/// All that runs, by id. Goes with the account.
///
///     auto place = CO_TRY(sessions.take(id));
///     auto terminal = std::make_shared<Terminal>(…);   // connects, which takes its time
///     CO_TRY(place.open(terminal));
class Sessions {
 public:
  explicit Sessions(const account::Scope& scope) : scope_(scope) {}

  /// Fails when the id is in use.
  Result<Place> take(std::string id);

  /// Null unless there is an open session of this kind.
  template <class T>
  std::shared_ptr<T> find(const std::string& id) const {
    auto found = entries_.find(id);
    if (found == entries_.end() || !found->second->session || !found->second->session->is_open())
      return nullptr;
    return std::dynamic_pointer_cast<T>(found->second->session);
  }

  /// The open ones of a kind, in the order of their ids.
  template <class T>
  std::vector<std::shared_ptr<T>> all() const {
    std::vector<std::shared_ptr<T>> open;
    for (auto& [id, entry] : entries_)
      if (auto session = find<T>(id)) open.push_back(std::move(session));
    return open;
  }

  /// Waits until the session that has this id now has given it back.
  Task<> given_back(std::string id);

  void close();

 private:
  friend Place;
  const account::Scope& scope_;
  rt::Signal given_back_{scope_.back_end()};
  std::map<std::string, std::shared_ptr<Place::Entry>> entries_;
};

}  // namespace vostel::sessions
