#pragma once

#include <map>

#include "platform/drives.h"
#include "rt/file_threads.h"
#include "rt/race.h"
#include "sessions/files/local_files.h"

namespace vostel::sessions {

/// What work with this computer's files does, and how long a single call to the system may take for it.
struct LocalWork {
  bool changes_files;  ///< so the end of the program waits for it
  std::chrono::steady_clock::duration longest_call;
};
inline constexpr LocalWork looking{false, std::chrono::seconds(5)};
inline constexpr LocalWork changing{true, std::chrono::seconds(60)};

/// Runs work for which `files` makes the calls to the system. Returns nothing if one of them takes too long,
/// as on a network drive whose server is gone. The work then continues alone, so it must own all that it
/// uses.
template <class T>
Task<std::optional<T>> run_here(LocalWork kind, std::shared_ptr<LocalFiles> files, Task<T> work) {
  struct Run {
    explicit Run(const rt::Executor& home) : thread(home), ended(home) {}
    rt::FileWork thread;
    rt::Signal ended;
    std::optional<T> result;
  };
  auto home = co_await rt::asio::this_coro::executor;
  auto run = std::make_shared<Run>(home);
  rt::Abandonable task(home);
  auto tracked = task.track(std::move(work));
  if (!kind.changes_files) task.abandon();
  rt::spawn(home, [](auto run, Task<T> work) -> Task<> {
    run->result = co_await rt::on(file_strand(), std::move(work));
    run->ended.notify_all();
  }(run, std::move(tracked)));

  auto result = [](auto run) -> Task<T> {
    while (!run->result) co_await run->ended.wait();
    co_return std::move(*run->result);
  };
  auto done = co_await rt::unless(files->stuck(kind.longest_call), result(run));
  if (!done) task.abandon();
  co_return done;
}

/// The deletions on this computer that are in progress, by the paths that pages have given.
struct LocalDeletions {
  std::multimap<std::string, std::shared_ptr<LocalFiles>> running;
};

/// The error for a path at which run_here() returned nothing.
inline std::string no_response(LocalWork kind, std::string_view path) {
  return platform::no_response(
      path, kind.changes_files ? platform::DriveUse::changing : platform::DriveUse::reading);
}

}  // namespace vostel::sessions
