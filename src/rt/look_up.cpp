/*
 * Resolves names with the system's blocking resolver, each on a detached thread. look_up() answers
 * literal addresses itself and otherwise runs wait_for_the_system() on a new strand, where it
 * sleeps until the thread posts the result back. Only the strand touches the shared result, so it
 * needs no lock.
 */
#include "rt/look_up.h"

#include <thread>

#include "rt/signal.h"
#include "rt/threads.h"

namespace vostel::rt {
namespace {

using asio::ip::tcp;
using boost::system::error_code;

Endpoints ask_the_system(const std::string& host, uint16_t port) {
  asio::io_context context;
  error_code error;
  auto found = tcp::resolver(context).resolve(host, std::to_string(port), error);
  if (error) return std::unexpected(error);
  return std::vector<tcp::endpoint>(found.begin(), found.end());
}

/// Must run on a strand that outlives the caller, because the answer may arrive long after the caller has
/// given up.
Task<Endpoints> wait_for_the_system(std::string host, uint16_t port) {
  struct LookUp {
    explicit LookUp(const Executor& executor) : done(executor) {}
    std::optional<Endpoints> result;
    Signal done;
  };
  auto executor = co_await asio::this_coro::executor;
  auto look_up = std::make_shared<LookUp>(executor);
  try {
    std::thread([=]() mutable {
      auto result = ask_the_system(host, port);
      // Hands over the thread's reference, so the state lives until the answer has been stored,
      // even if nobody waits any more.
      asio::post(executor, [look_up = std::move(look_up), result = std::move(result)]() mutable {
        look_up->result = std::move(result);
        look_up->done.notify_all();
      });
    }).detach();
  } catch (const std::system_error& no_thread) {
    co_return std::unexpected(error_code(no_thread.code()));
  }
  while (!look_up->result) co_await look_up->done.wait();
  co_return std::move(*look_up->result);
}

}  // namespace

Task<Endpoints> look_up(std::string host, uint16_t port) {
  error_code is_name;
  auto address = asio::ip::make_address(host, is_name);
  if (!is_name) co_return std::vector{tcp::endpoint(address, port)};
  co_return co_await on(new_wire_strand(), wait_for_the_system(std::move(host), port));
}

}  // namespace vostel::rt
