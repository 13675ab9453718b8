#pragma once

#include "rt/task.h"

namespace vostel::account {

/// Where work runs that derives keys from passwords.
rt::Executor password_strand();

/// Runs such work on the blocking pool, one at a time: each needs 256 MiB. The rules of rt::run_blocking
/// hold.
template <class Work>
Task<std::invoke_result_t<Work>> run_password_work(Work work) {
  auto task = [](Work work) -> Task<std::invoke_result_t<Work>> { co_return work(); };
  return rt::on(password_strand(), task(std::move(work)));
}

}  // namespace vostel::account
