#pragma once

#include <boost/asio/strand.hpp>

#include "rt/threads.h"

namespace vostel::keys {

/// Where work runs that derives keys from passwords.
rt::asio::strand<rt::asio::thread_pool::executor_type>& password_strand();

/// Runs such work on the blocking pool, one at a time: each needs 256 MiB. The rules of rt::run_blocking
/// hold.
template <class Work>
Task<std::invoke_result_t<Work>> run_password_work(Work work) {
  // Results that hold keys have no default value, which co_spawn needs.
  using Result = std::optional<std::invoke_result_t<Work>>;
  auto result = co_await rt::asio::co_spawn(
      password_strand(), [work = std::move(work)]() mutable -> Task<Result> { co_return work(); },
      rt::asio::use_awaitable);
  co_return std::move(*result);
}

}  // namespace vostel::keys
