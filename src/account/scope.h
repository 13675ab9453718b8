#pragma once

#include <functional>
#include <vector>

#include "bridge/commands.h"
#include "rt/mutex.h"
#include "rt/signal.h"

namespace vostel::cache {
class Cache;
}

namespace vostel::account {

class KeyManagerState;
class HeldDatabase;

/// Keeps users from signing in or out: while this object exists, the account stays the same.
///
///     auto held = CO_TRY(co_await scope.hold());
///     auto* session = CO_TRY(held->require_user(userId));
class Held {
 public:
  Held(rt::Mutex::Lock lock, const KeyManagerState& keys) : lock_(std::move(lock)), keys_(&keys) {}
  const KeyManagerState* operator->() const { return keys_; }
  const KeyManagerState& operator*() const { return *keys_; }

 private:
  rt::Mutex::Lock lock_;
  const KeyManagerState* keys_;
};

/// The states that exist while one account is signed in, or while none is.
///
/// `app/` creates all states in one place, in the order in which a change of account closes them. They are
/// destroyed in the reverse order. A state gets what it needs through its constructor:
///
///     auto& vault = scope.make<vault::VaultManagerState>(scope);
///     auto& hosts = scope.make<vault::HostManagerState>(scope);
///
/// A state has `void close()`, which wipes secrets, releases ports and never waits. Calls and tasks that are
/// still running keep the closed scope alive; states must reject their results, see require_open().
///
/// Used on the back end's thread, where the last reference must be released, too: work for other threads must
/// capture neither the scope nor one of its states.
class Scope final : public bridge::States, public std::enable_shared_from_this<Scope> {
 public:
  /// `ended` is notified when the last call and the last task have released the scope.
  Scope(rt::Executor back_end, KeyManagerState& keys, std::shared_ptr<rt::Signal> ended)
      : back_end_(std::move(back_end)), keys_(keys), ended_(std::move(ended)) {}
  ~Scope() override;

  bool is_open() const { return open_; }
  /// Fails, with a message for the user, after the account has changed.
  Result<void> require_open() const;

  /// Waits until no sign-in or sign-out is running. Fails if the account has changed by then.
  Task<Result<Held>> hold();
  /// For commands that use the database: opens it first.
  Task<Result<HeldDatabase>> hold(cache::Cache& cache);
  /// Waits like hold(), and fails unless this user is signed in. The account may change afterwards.
  Task<Result<void>> require_user(std::string user_id);

  /// Waits until all calls and tasks of former accounts have ended. They may still be writing to files of
  /// this one, if it was closed a moment ago.
  Task<> former_ended();

  /// Null when no account is signed in, and after the scope was closed.
  const std::string* user_id() const;

  /// Starts a task whose result isn't awaited. It keeps the scope alive until it ends.
  void spawn(Task<> task);
  const rt::Executor& back_end() const { return back_end_; }

  template <class State, class... Arguments>
  State& make(Arguments&&... arguments) {
    auto keeper = std::make_unique<Keeper<State>>(std::forward<Arguments>(arguments)...);
    State& state = keeper->state;
    states_.push_back(std::move(keeper));
    return state;
  }
  template <class State>
  State& get() {
    return *static_cast<State*>(find(typeid(State)));
  }
  void* find(const std::type_info& type) override;

  /// Called when another account, or none, replaces this one.
  void close();

 private:
  struct AnyKeeper {
    virtual ~AnyKeeper() = default;
    virtual const std::type_info& type() const = 0;
    virtual void* address() = 0;
    virtual void close() = 0;
  };
  template <class State>
  struct Keeper final : AnyKeeper {
    template <class... Arguments>
    explicit Keeper(Arguments&&... arguments) : state(std::forward<Arguments>(arguments)...) {}
    const std::type_info& type() const override { return typeid(State); }
    void* address() override { return &state; }
    void close() override { state.close(); }
    State state;
  };

  rt::Executor back_end_;
  KeyManagerState& keys_;
  std::shared_ptr<rt::Signal> ended_;
  bool open_ = true;
  std::vector<std::unique_ptr<AnyKeeper>> states_;
};

}  // namespace vostel::account
