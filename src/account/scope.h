#pragma once

#include <functional>
#include <vector>

#include "desk/commands.h"
#include "rt/mutex.h"

namespace vostel::cache {
class Cache;
}

namespace vostel::account {

class KeyManagerState;
class HeldDatabase;

/// The key manager while nobody signs in or out: as long as this lives, its account stays.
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

/// The time for which one account is signed in, or nobody, with all states that go with it.
///
/// `app/` names each state once, in the order in which a switch closes them; they are made with the scope and
/// destroyed in the reverse order. What a state needs comes through its constructor:
///
///     auto& vault = scope.make<vault::VaultManagerState>(scope);
///     auto& hosts = scope.make<vault::HostManagerState>(scope);
///
/// A state has `void close()`, which wipes secrets, frees ports and waits for nothing. Calls and tasks that
/// are late still hold it: what they bring is refused by the state that should take it, see require_open().
///
/// Used on the back end's thread, where it must also be let go of: work for other threads captures neither it
/// nor a state of it.
class Scope final : public desk::States, public std::enable_shared_from_this<Scope> {
 public:
  /// `ended` is told when the last call and the last task have let go of it.
  Scope(rt::Executor back_end, KeyManagerState& keys, std::shared_ptr<rt::Signal> ended)
      : back_end_(std::move(back_end)), keys_(keys), ended_(std::move(ended)) {}
  ~Scope() override;

  bool is_open() const { return open_; }
  /// Fails, with a sentence for the user, once another account has taken this one's place.
  Result<void> require_open() const;

  /// Waits until nobody signs in or out any more. Fails when that has replaced the account.
  Task<Result<Held>> hold();
  /// For commands that use the database: opens it first.
  Task<Result<HeldDatabase>> hold(cache::Cache& cache);

  /// Null when nobody is signed in, and once the scope is closed.
  const std::string* user_id() const;

  /// Runs a task that nobody waits for, and lives until it has ended.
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

  /// Another account, or nobody, takes this one's place.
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
