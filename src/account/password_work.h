#pragma once

#include "rt/threads.h"

namespace vostel::account {

/// The executor for work that derives keys from passwords.
rt::Executor password_strand();

/// Runs such work on the blocking pool, one at a time, as each needs 256 MiB. The rules of rt::compute apply.
template <class Work>
Task<std::invoke_result_t<Work>> run_password_work(Work work) {
  return rt::compute(std::move(work), password_strand());
}

}  // namespace vostel::account
