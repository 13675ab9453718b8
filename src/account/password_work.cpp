/*
 * Runs password key derivation through one strand on the blocking pool, shared by all callers.
 */
#include "account/password_work.h"

#include <boost/asio/strand.hpp>

#include "rt/threads.h"

namespace vostel::account {

rt::Executor password_strand() {
  static const rt::Executor strand = rt::asio::make_strand(rt::blocking_pool().get_executor());
  return strand;
}

}  // namespace vostel::account
