/*
 * Empties the holders of account state one by one when the account changes, and closes connections
 * to servers in a separate task with a time limit.
 */
#include "account/account_switch.h"

#include "base/log.h"
#include "rt/race.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::account_scope"};

constexpr std::chrono::seconds close_limit{5};

Task<> close_in_time(Task<Result<void>> close, std::function<void(const std::string&)> failed) {
  auto closed = co_await rt::within(close_limit, std::move(close));
  // Two layers: the outer one is empty when the time ran out, the inner one holds the error of a
  // close that did end.
  if (!closed)
    failed("no answer in time");
  else if (!*closed)
    failed(closed->error().text);
}

}  // namespace

Task<> AccountSwitch::run(uint64_t epoch, std::optional<std::string> keep_flow) {
  log.info("[AccountScope] Signed-in account changed (epoch {}): wiping account-scoped state", epoch);
  pending_.clear_all_except(keep_flow);
  // Each holder is awaited before the next, so a later one finds the earlier ones already empty.
  for (auto& clear : holders_) co_await clear(epoch);
}

void close_in_background(const rt::Executor& executor, Task<Result<void>> close,
                         std::function<void(const std::string&)> failed) {
  rt::spawn(executor, close_in_time(std::move(close), std::move(failed)));
}

}  // namespace vostel::account
