#include "rt/threads.h"

#include <malloc.h>
#include <pthread.h>

#include <array>
#include <atomic>
#include <boost/asio/strand.hpp>
#include <thread>

#include "rt/bell.h"
#include "rt/loop.h"

namespace vostel::rt {
namespace {

constexpr int wire_threads = 4;       // encryption takes so little that these serve all connections
constexpr int blocking_threads = 16;  // most of them wait for the disk, so there may be more than cores

// Bursts of data allocate and free megabytes again and again. Returning that memory to the system each time
// would cost more than encrypting the data, so it is returned once a minute, and only after some work.
constexpr int kept_between_bursts = 64 << 20;

// Who has worked less than this has hardly allocated anything.
constexpr auto hardly = std::chrono::milliseconds(200);

std::chrono::nanoseconds processor_time(clockid_t of) {
  timespec time;
  clock_gettime(of, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

/// Returns the unused end of this thread's heap to the system; with `all`, also other unused memory of the
/// process.
Task<> return_memory(bool all) {
  auto worker = all ? CLOCK_PROCESS_CPUTIME_ID : CLOCK_THREAD_CPUTIME_ID;
  while (true) {
    auto before = processor_time(worker);
    co_await sleep_for(std::chrono::minutes(1));
    if (processor_time(worker) - before < hardly) continue;
    if (all) co_await run_blocking([] { malloc_trim(0); });
    // Trimming leaves out the ends of all heaps but the first. The allocator shortens a heap when a large
    // block in it is freed.
    mallopt(M_TRIM_THRESHOLD, 0);
    void* volatile block = malloc(256 * 1024);
    free(block);
    mallopt(M_TRIM_THRESHOLD, kept_between_bursts);
  }
}

// Both pools are never destroyed, so that the process can exit without waiting for work that may never
// return.
Loop& next_wire_loop() {
  static auto& loops = [] -> std::array<Loop, wire_threads>& {
    mallopt(M_TRIM_THRESHOLD, kept_between_bursts);
    mallopt(M_MMAP_THRESHOLD, 32 << 20);

    auto& loops = *new std::array<Loop, wire_threads>;
    for (auto& loop : loops) {
      std::thread thread([&loop] { loop.run(); });
      pthread_setname_np(thread.native_handle(), "wire");
      thread.detach();
      spawn(loop.executor(), return_memory(&loop == &loops.front()));
    }
    return loops;
  }();
  static std::atomic<unsigned> next = 0;
  return loops[next++ % wire_threads];
}

Task<> carry_out(std::move_only_function<void()> work) {
  work();
  co_return;
}

}  // namespace

Executor new_wire_strand() { return next_wire_loop().executor(); }

asio::thread_pool& blocking_pool() {
  static auto& pool = *new asio::thread_pool(blocking_threads);
  return pool;
}

Executor blocking_executor() { return blocking_pool().get_executor(); }

Task<> detail::run_work(std::move_only_function<void()> work) {
  // A task's cancellation comes to its executor. On the bare pool that might be another thread, in the midst
  // of the work.
  co_await run_work_on(asio::make_strand(blocking_pool()), std::move(work));
}

Task<> detail::run_work_on(Executor executor, std::move_only_function<void()> work) {
  return run_on(std::move(executor), carry_out(std::move(work)));
}

Task<> detail::run_apart(Executor executor, std::move_only_function<void()> work) {
  struct Outcome {
    Bell ended;
    std::atomic<bool> done = false;
    std::exception_ptr failure = {};
  };
  auto outcome = std::make_shared<Outcome>();
  asio::co_spawn(executor, carry_out(std::move(work)), [outcome](std::exception_ptr failure) {
    outcome->failure = failure;
    outcome->done = true;
    outcome->ended.ring();
  });
  while (!outcome->done) co_await outcome->ended.wait();
  if (outcome->failure) std::rethrow_exception(outcome->failure);
}

void detail::run(Task<> task) {
  Loop loop;
  std::exception_ptr failure;
  asio::co_spawn(loop.executor(), std::move(task), [&](std::exception_ptr error) {
    failure = error;
    loop.stop();
  });
  loop.run();
  if (failure) std::rethrow_exception(failure);
}

}  // namespace vostel::rt
