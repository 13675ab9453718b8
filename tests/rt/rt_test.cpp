/*
 * Checks the coroutine tools of rt: blocking work on other threads, time limits and cancellation,
 * connecting, and the Mutex and Bell that tasks wait on. Most tests pass a coroutine to rt::run(),
 * which runs a loop on the calling thread until that task ends and then destroys the tasks still
 * spawned on it. Two rules about cancellation recur: run_blocking() holds a cancelled caller until
 * its work is done, while compute() lets the caller go at once and leaves the work behind. Waits
 * of an hour stand for "never", so a failed cancellation shows up as a test that hangs.
 */
#include <gtest/gtest.h>

#include <thread>

#include "base/result.h"
#include "rt/bell.h"
#include "rt/connect.h"
#include "rt/file_threads.h"
#include "rt/grace.h"
#include "rt/loop.h"
#include "rt/mutex.h"
#include "rt/race.h"
#include "rt/threads.h"

namespace vostel {
namespace {

using namespace std::chrono_literals;

// Suspends first, so that its result arrives through a resumed coroutine. The unique_ptr can't be
// copied, which makes CO_TRY move the value out.
Task<Result<std::unique_ptr<int>>> half(int number) {
  co_await rt::sleep_for(1ms);
  if (number % 2) co_return fail("odd");
  co_return std::make_unique<int>(number / 2);
}

Task<Result<int>> quarter(int number) {
  auto first = CO_TRY(co_await half(number));
  // Uses `first` on both sides of a suspension inside one expression. For 12, the halves are 6 and
  // 3, and 6 + 3 - 6 gives 3; for 6, the first half is 3, whose own half fails with "odd".
  co_return *first + *CO_TRY(co_await half(*first)) - *first;
}

TEST(Try, ReturnsValuesAndErrorsInCoroutines) {
  EXPECT_EQ(rt::run(quarter(12)), 3);
  EXPECT_EQ(rt::run(quarter(6)).error().text, "odd");
}

TEST(Threads, RunBlockingWorkOnAnotherThreadAndResumeHere) {
  rt::run([]() -> Task<> {
    auto here = std::this_thread::get_id();
    auto there = co_await rt::run_blocking([] { return std::this_thread::get_id(); });
    EXPECT_NE(here, there);
    EXPECT_EQ(here, std::this_thread::get_id());
    co_await rt::run_blocking([] {});
    // Can be neither copied nor made without a value, so run_blocking() must not need an empty
    // result to fill in later.
    struct NoDefault {
      explicit NoDefault(int value) : value(std::make_unique<int>(value)) {}
      std::unique_ptr<int> value;
    };
    EXPECT_EQ(*(co_await rt::run_blocking([owned = std::make_unique<int>(1)] {
                 return NoDefault(*owned + 1);
               })).value,
              2);
  }());
}

TEST(Threads, FinishBlockingWorkWhoseCallerIsDestroyed) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    // The work takes 20ms but the loop ends after about 5ms, so the callers are destroyed while
    // their work is unfinished. It must then end without touching them.
    for (int i = 0; i < 20; ++i) {
      rt::spawn(executor,
                []() -> Task<> { co_await rt::run_blocking([] { std::this_thread::sleep_for(20ms); }); }());
    }
    co_await rt::sleep_for(5ms);
  }());
}

TEST(Threads, WaitForBlockingWorkWhenItsCallerIsCancelled) {
  rt::run([]() -> Task<> {
    for (int i = 0; i < 20; ++i) {
      auto done = std::make_shared<std::atomic<bool>>();
      auto work = [](auto done) -> Task<bool> {
        co_await rt::run_blocking([=] {
          std::this_thread::sleep_for(5ms);
          *done = true;
        });
        co_return true;
      };
      (void)co_await rt::within(1ms, work(done));
      // The limit of 1ms passes long before the 5ms of work, yet within() returns only once the
      // work has ended.
      EXPECT_TRUE(*done);
    }
  }());
}

TEST(Threads, CancelTasksOnOtherExecutors) {
  rt::run([]() -> Task<> {
    auto forever = []() -> Task<int> {
      co_await rt::sleep_for(1h);
      co_return 1;
    };
    // The task runs on another executor than its time limit, so the cancellation has to cross over
    // to it and the end has to come back.
    EXPECT_EQ(co_await rt::within(5ms, rt::on(rt::new_wire_strand(), forever())), std::nullopt);
  }());
}

TEST(Race, CancelsAndUnwindsATaskAfterItsTimeLimit) {
  rt::run([]() -> Task<> {
    bool undone = false;
    auto slow = [&]() -> Task<int> {
      // Its destructor shows that the frame of the cancelled coroutine was unwound, which must
      // have happened by the time within() returns.
      struct Undo {
        bool& done;
        ~Undo() { done = true; }
      } undo{undone};
      co_await rt::sleep_for(1h);
      co_return 1;
    };
    EXPECT_EQ(co_await rt::within(1ms, slow()), std::nullopt);
    EXPECT_TRUE(undone);
    EXPECT_EQ(co_await rt::within(1h, []() -> Task<int> { co_return 2; }()), 2);
  }());
}

TEST(Race, GivesACancelledTaskTimeToEnd) {
  rt::run([]() -> Task<> {
    auto work = [](auto time, bool& done) -> Task<int> {
      co_await rt::sleep_for(time);
      done = true;
      co_return 1;
    };
    bool quick = false, slow = false;
    // The grace counts from the cancellation: 20ms of work fit into an hour, so it completes
    // although its limit was 1ms.
    co_await rt::within(1ms, rt::with_grace(1h, work(20ms, quick)));
    co_await rt::within(1ms, rt::with_grace(1ms, work(1h, slow)));
    EXPECT_TRUE(quick);
    EXPECT_FALSE(slow);
    // Without a cancellation the grace limits nothing: 20ms of work succeed despite a grace of
    // 1ms. This sets `slow`, so it has to follow the check above.
    EXPECT_EQ(co_await rt::with_grace(1ms, work(20ms, slow)), 1);
  }());
}

TEST(Race, PassesOnAnExceptionBeforeTheTimeLimit) {
  auto fail = []() -> Task<int> {
    co_await rt::sleep_for(1ms);
    throw std::runtime_error("no more memory");
  };
  EXPECT_THROW(rt::run(rt::within(1s, fail())), std::runtime_error);
}

TEST(Race, CancelsRunningAndLaterTasks) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    rt::Cancel cancel(executor);
    // The task gets a copy of `cancel`, and cancelling through it must also reach what runs
    // through the original.
    rt::spawn(executor, [](rt::Cancel cancel) -> Task<> {
      co_await rt::sleep_for(1ms);
      cancel.cancel();
    }(cancel));
    auto slow = []() -> Task<int> {
      co_await rt::sleep_for(1h);
      co_return 1;
    };
    EXPECT_EQ(co_await cancel.run(slow()), std::nullopt);
    // A cancellation is lasting: a task that starts afterwards ends without a result as well.
    EXPECT_EQ(co_await cancel.run(slow()), std::nullopt);
  }());
}

TEST(Connect, DoesntWaitForAddressesThatDontRespond) {
  namespace asio = rt::asio;
  using asio::ip::tcp;
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    auto listen = [&](const char* address, int backlog) {
      // Port 0 lets the system choose a free port, which local_endpoint() then tells.
      tcp::acceptor acceptor(executor, {asio::ip::make_address(address), 0}, false);
      acceptor.listen(backlog);
      return acceptor;
    };
    auto good = listen("127.0.0.1", 10), silent = listen("127.0.0.2", 0);
    // Once the queue of a listening socket is full, the system drops all further packets to it.
    std::vector<tcp::socket> queue;
    // Fills the queue until a connection fails to come about within 200ms. The sockets must stay
    // open in `queue`, since closing them could make room again.
    while (auto next = co_await rt::connect({silent.local_endpoint()}, 200ms))
      queue.push_back(std::move(*next));
    tcp::endpoint refuses(asio::ip::address_v4::loopback(), 1);

    struct Case {
      std::vector<tcp::endpoint> addresses;
      boost::system::error_code error;
      std::chrono::milliseconds most;
    };
    // A silent address must not use up the limit of 2s before the next one is tried, hence 1500ms.
    // A good first address or plain refusals must not wait at all, hence 240ms. In the last case a
    // refusal and a silent address end in the timeout.
    for (auto& [addresses, error, most] : std::vector<Case>{
             {{silent.local_endpoint(), good.local_endpoint()}, {}, 1500ms},
             {{refuses, silent.local_endpoint(), good.local_endpoint()}, {}, 1500ms},
             {{good.local_endpoint(), silent.local_endpoint()}, {}, 240ms},
             {{refuses, refuses}, asio::error::connection_refused, 240ms},
             {{refuses, silent.local_endpoint()}, asio::error::timed_out, 3s},
         }) {
      auto begun = std::chrono::steady_clock::now();
      auto connected = co_await rt::connect(addresses, 2s);
      EXPECT_EQ(connected ? boost::system::error_code() : connected.error(), error);
      if (connected) EXPECT_EQ(connected->remote_endpoint(), good.local_endpoint());
      EXPECT_LT(std::chrono::steady_clock::now() - begun, most);
    }
  }());
}

TEST(Mutex, ServesTasksInOrderAndSkipsCancelledOnes) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    rt::Mutex mutex;
    std::vector<int> order;
    int left = 0;
    auto enter = [&](int number) -> Task<> {
      auto lock = co_await mutex.lock();
      order.push_back(number);
      co_await rt::sleep_for(1ms);
      ++left;
    };
    {
      // Held while the others line up, so that none of them can enter early. Number 0 gives up
      // after 1ms and must leave no gap or trace in the order.
      auto lock = co_await mutex.lock();
      auto waits = [&]() -> Task<int> {
        co_await enter(0);
        co_return 0;
      };
      for (int number : {1, 2}) rt::spawn(executor, enter(number));
      EXPECT_EQ(co_await rt::within(1ms, waits()), std::nullopt);
      rt::spawn(executor, enter(3));
      // Gives number 3 time to join the queue before the lock is released at the end of this
      // block.
      co_await rt::sleep_for(1ms);
    }
    while (left < 3) co_await rt::sleep_for(1ms);
    auto last = co_await mutex.lock();
    EXPECT_EQ(order, (std::vector{1, 2, 3}));
  }());
}

TEST(Mutex, PassesOverATaskThatIsCancelledWhenItsTurnComes) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    rt::Mutex mutex;
    rt::Cancel cancel(executor);
    // An optional, so that the other task can release the lock at a chosen moment.
    auto held = std::make_optional(co_await mutex.lock());
    rt::spawn(executor, [](rt::Mutex& mutex, rt::Cancel cancel) -> Task<> {
      EXPECT_FALSE(co_await cancel.run(mutex.lock()));
    }(mutex, cancel));
    rt::spawn(executor, [](rt::Cancel cancel, std::optional<rt::Mutex::Lock>& held) -> Task<> {
      co_await rt::sleep_for(1ms);
      cancel.cancel();
      // Follows the cancellation without a suspension, so the lock is released before the
      // cancelled task has had a chance to run again. If it were handed to that task and lost, the
      // wait at the end would time out.
      held.reset();
    }(cancel, held));
    co_await rt::asio::post(executor, rt::asio::use_awaitable);  // the other one waits first
    EXPECT_TRUE(co_await rt::within(10s, mutex.lock()));
  }());
}

/// As when a program sends thousands of requests at once.
TEST(Mutex, ServesALongQueueQuickly) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    rt::Mutex mutex;
    {
      auto held = co_await mutex.lock();
      for (int i = 0; i < 20'000; ++i)
        rt::spawn(executor, [](rt::Mutex& mutex) -> Task<> {
          auto lock = co_await mutex.lock();
          // Keeps the lock over one more turn of the loop, so that handing it on goes through the
          // queue.
          co_await rt::asio::post(co_await rt::asio::this_coro::executor, rt::asio::use_awaitable);
        }(mutex));
      co_await rt::asio::post(executor, rt::asio::use_awaitable);
    }
    // Queued behind the 20,000 others, so the limit covers serving them all. The cost of one turn
    // must therefore not grow with the length of the queue.
    EXPECT_TRUE(co_await rt::within(10s, mutex.lock()));
  }());
}

TEST(Bell, WakesATaskFromAnotherThread) {
  rt::run([]() -> Task<> {
    rt::Bell bell;
    bell.ring();
    co_await bell.wait();  // returns at once, as the bell has rung
    // The wait above has used up the ring, so this one finds nothing.
    EXPECT_FALSE(co_await rt::within(1ms, bell.wait()));
    std::atomic<int> told = 0;
    std::jthread teller([&] {
      for (int number = 1; number <= 10'000; ++number) {
        // Stored before the ring, so a task that is woken sees the new number. Wakes needn't match
        // rings one to one: the loop below looks at the number again after each, and the last ring
        // follows the last number.
        told = number;
        bell.ring();
      }
    });
    while (told < 10'000) co_await bell.wait();
  }());
}

TEST(Bell, LetsATaskEndWithItsLoop) {
  rt::Bell bell;
  bool ended = false;
  rt::run([](rt::Bell& bell, bool& ended) -> Task<> {
    rt::spawn(co_await rt::asio::this_coro::executor, [](rt::Bell& bell, bool& ended) -> Task<> {
      struct End {
        bool& ended;
        ~End() { ended = true; }
      } end{ended};
      co_await bell.wait();
    }(bell, ended));
    // Lets the spawned task reach its wait before the loop ends.
    co_await rt::sleep_for(1ms);
  }(bell, ended));
  EXPECT_TRUE(ended);
  // The waiting task and its loop are gone by now, so ringing must not reach for either.
  bell.ring();
}

/// As on a network drive whose server is gone.
TEST(FileThreads, LeaveOtherWorkAloneWhenFilesBlock) {
  std::promise<void> server_returns;
  auto blocks = [returns = server_returns.get_future().share()] {
    returns.wait();
    return 1;
  };
  rt::Loop loop;
  // Forty blocked tasks must not use up the threads that run_blocking() and use_files() need,
  // which the task below checks while they are all stuck.
  for (int i = 0; i < 40; ++i)
    rt::spawn(loop.executor(), [](auto blocks) -> Task<> {
      auto home = co_await rt::asio::this_coro::executor;
      rt::FileWork thread(home);
      rt::Abandonable task(home);
      auto work = task.track([](auto blocks) -> Task<int> { co_return blocks(); }(blocks));
      task.abandon();
      co_await rt::on(rt::new_file_strand(), std::move(work));
    }(blocks));
  rt::spawn(loop.executor(), [](rt::Loop& loop) -> Task<> {
    EXPECT_EQ(co_await rt::within(10s, rt::run_blocking([] { return 2; })), 2);
    EXPECT_EQ(co_await rt::within(10s, rt::use_files([] { return 3; })), 3);
    loop.stop();
  }(loop));
  loop.run();

  auto ended = std::chrono::steady_clock::now();
  // Reports false, as file work is still blocked, and must do so soon instead of waiting for it.
  // Once the server returns, it is asked again until it reports true, so that the loop is
  // destroyed with no work left.
  EXPECT_FALSE(loop.drop_tasks());
  EXPECT_LT(std::chrono::steady_clock::now() - ended, 5s);
  server_returns.set_value();
  while (!loop.drop_tasks()) std::this_thread::sleep_for(1ms);
}

/// Neither a cancelled caller nor the end of a loop waits for compute().
TEST(Compute, DoesntDelayACancelledCallerOrTheEndOfALoop) {
  auto begun = std::chrono::steady_clock::now();
  std::promise<void> go_on;
  std::shared_future<void> told = go_on.get_future();
  // Holds its own copy of the future, as the work goes on after its callers are gone.
  auto long_work = [told] {
    told.wait();
    return 7;
  };
  rt::run([](auto long_work) -> Task<> {
    EXPECT_EQ(co_await rt::compute([] { return 7; }), 7);
    EXPECT_FALSE(co_await rt::within(10ms, rt::compute(long_work)));
    rt::spawn(co_await rt::asio::this_coro::executor,
              [](auto work) -> Task<> { co_await rt::compute(work); }(long_work));
    co_await rt::sleep_for(1ms);
  }(long_work));
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 5s);
  // Comes only after run() has returned: had either caller waited for its work, the test would
  // hang before this line.
  go_on.set_value();
}

TEST(Compute, RethrowsExceptionsOfTheWorkToItsCaller) {
  // The exception arises on another thread and must be carried back through the coroutine and out
  // of run() with its type intact.
  EXPECT_THROW(rt::run(rt::compute([]() -> int { throw std::bad_alloc(); })), std::bad_alloc);
}

}  // namespace
}  // namespace vostel
