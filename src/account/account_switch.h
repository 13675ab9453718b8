#pragma once

#include <functional>
#include <vector>

#include "account/pending_export_keys.h"
#include "rt/task.h"

namespace vostel::account {

/// What must go when the signed-in account changes: everything that the old one opened, decrypted or was
/// asked. `app/` names its holders once, in the order in which they are emptied:
///
///     account_switch.add(vault);
///
/// `vault.clear(epoch)` drops all that it holds, whoever owned it, and keeps the new epoch, so that work
/// still under way for the old account can't bring it anything. It may wait, but for no server (see
/// close_in_background) and not for the lock of the key manager, which is held all the time.
class AccountSwitch {
 public:
  explicit AccountSwitch(PendingExportKeyStore& pending) : pending_(pending) {}

  template <class Holder>
  void add(Holder& holder) {
    holders_.push_back([&holder](uint64_t epoch) { return clear(holder, epoch); });
  }

  /// For KeyManagerState::on_account_switch.
  Task<> run(uint64_t epoch, std::optional<std::string> keep_flow);

 private:
  template <class Holder>
  static Task<> clear(Holder& holder, uint64_t epoch) {
    if constexpr (std::is_void_v<decltype(holder.clear(epoch))>)
      holder.clear(epoch);
    else
      co_await holder.clear(epoch);
  }

  PendingExportKeyStore& pending_;
  std::vector<std::function<Task<>(uint64_t)>> holders_;
};

/// Takes leave of a server that may not answer any more: in the background, side by side with all others, and
/// for five seconds at most. `failed` is told why it didn't work.
void close_in_background(const rt::Executor& executor, Task<Result<void>> close,
                         std::function<void(const std::string& reason)> failed);

}  // namespace vostel::account
