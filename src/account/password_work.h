#pragma once

#include "rt/threads.h"

namespace vostel::account {

/// Where work runs that derives keys from passwords.
rt::Executor password_strand();

/// Runs such work on the blocking pool, one at a time: each needs 256 MiB. The rules of rt::compute hold.
template <class Work>
Task<std::invoke_result_t<Work>> run_password_work(Work work) {
  return rt::compute(std::move(work), password_strand());
}

}  // namespace vostel::account
