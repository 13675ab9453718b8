/*
 * Holds the strand on the blocking pool that keeps password work to one job at a time.
 */
#include "keys/password_work.h"

namespace vostel::keys {

rt::asio::strand<rt::asio::thread_pool::executor_type>& password_strand() {
  // Built once, on first use: a strand per call would let jobs overlap.
  static auto strand = rt::asio::make_strand(rt::blocking_pool().get_executor());
  return strand;
}

}  // namespace vostel::keys
