#include "rt/file_threads.h"

#include <thread>

#include "rt/visits.h"

namespace vostel::rt {
namespace {

// Stand-ins stay until the program ends, so a drive that blocks everything can't add them without end.
constexpr int file_threads = 8, most_stand_ins = 64;

asio::thread_pool& file_pool() {
  static auto& pool = *new asio::thread_pool(file_threads);  // never destroyed, like the other pools
  return pool;
}

}  // namespace

Executor new_file_strand() { return asio::make_strand(file_pool()); }

/// Counts a blocked thread. The threads that are added for them stay, and serve the next ones too.
struct FileWork::StandIn {
  StandIn() {
    std::lock_guard lock(guard);
    if (++blocked <= added || added == most_stand_ins) return;
    try {
      std::thread([] { file_pool().attach(); }).detach();
      ++added;
    } catch (const std::system_error&) {
      // The system allows no more threads: the work waits until one is free.
    }
  }
  StandIn(const StandIn&) = delete;
  ~StandIn() {
    std::lock_guard lock(guard);
    --blocked;
  }
  static inline std::mutex guard;
  static inline int blocked = 0, added = 0;
};

FileWork::FileWork(const Executor& home)
    : stand_in_(std::make_shared<std::optional<StandIn>>()), blocked_(home, std::chrono::seconds(1)) {
  blocked_.async_wait([weak = std::weak_ptr(stand_in_)](boost::system::error_code cancelled) {
    auto stand_in = weak.lock();
    if (stand_in && !cancelled) stand_in->emplace();
  });
}

void Abandonable::abandon() {
  if (auto running = running_.lock())
    *running = asio::use_service<Visits>(asio::query(home_, asio::execution::context)).give_up();
}

Task<> detail::run_abandoned(std::move_only_function<void()> work) {
  Abandonable call(co_await asio::this_coro::executor);
  auto running = call.track([](std::move_only_function<void()> work) -> Task<> {
    work();
    co_return;
  }(std::move(work)));
  call.abandon();
  co_await on(asio::make_strand(blocking_pool()), std::move(running));
}

}  // namespace vostel::rt
