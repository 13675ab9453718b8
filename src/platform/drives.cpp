/*
 * Finds out whether a drive still answers by making a system call on another thread and limiting
 * only the wait for it. A call that blocks can't be interrupted, so it is left to end alone.
 * drive_responds does this for tasks and home_responds for a thread that can't await one, while
 * drive_falls_silent repeats the question until an answer stays out.
 */
#include "platform/drives.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <future>

#include "base/text.h"
#include "platform/folders.h"
#include "rt/file_threads.h"

namespace vostel::platform {
namespace {

using namespace std::chrono_literals;

/// Blocks until the drive has responded. The system doesn't cache the answer, as it does a file's attributes.
bool ask(fs::path path) {
  struct statvfs about;
  // For a path that doesn't exist yet, the nearest existing folder is asked. Any other error ends
  // the loop, since it is an answer as well: only a call that doesn't return means silence.
  while (::statvfs(path.c_str(), &about) != 0 && errno == ENOENT && path.has_relative_path())
    path = path.parent_path();
  return true;
}

}  // namespace

std::string no_response(std::string_view path, DriveUse use) {
  return fmt::format("{} does not respond. Its drive or server may be disconnected.{}",
                     valid_text(std::string(path)),
                     use == DriveUse::changing ? " The change may still be made later." : "");
}

std::optional<std::string> mount_point_of(const fs::path& folder) {
  auto device = [](const fs::path& path) {
    struct stat found;
    return ::stat(path.c_str(), &found) == 0 ? std::optional(found.st_dev) : std::nullopt;
  };
  std::error_code unknown;
  auto path = fs::weakly_canonical(folder, unknown);
  while (path.has_relative_path() && !device(path)) path = path.parent_path();
  while (path.has_relative_path() && device(path) == device(path.parent_path())) path = path.parent_path();
  // The climb stops where the parent is on another device: with a drive mounted at /mnt/nas,
  // /mnt/nas/a/b gives /mnt/nas. Reaching the root means that no such border was found.
  if (!path.has_relative_path()) return std::nullopt;
  return valid_text(path.native());
}

Task<bool> drive_responds(fs::path path, std::chrono::steady_clock::duration limit) {
  auto answer = [](fs::path path) -> Task<bool> {
    rt::FileWork watched(co_await rt::asio::this_coro::executor);
    co_return co_await rt::compute([path] { return ask(path); }, rt::new_file_strand());
  };
  co_return (co_await rt::within(limit, rt::uncancelled(answer(std::move(path))))).has_value();
}

bool home_responds() {
  static std::future<bool> answer;
  // While an earlier question is still open, no other is asked and the wait is zero, so a dead
  // drive holds up one thread and delays only the first call.
  bool begins = !answer.valid();
  if (begins) {
    std::packaged_task<bool()> asked([] { return ask(home_folder()); });
    answer = asked.get_future();
    rt::asio::post(rt::new_file_strand(), [asked = std::move(asked)]() mutable { asked(); });
  }
  if (answer.wait_for(begins ? 500ms : 0ms) != std::future_status::ready) return false;
  answer = {};
  return true;
}

Task<> drive_falls_silent(fs::path path, DriveUse use) {
  do co_await rt::sleep_for(1s);
  while (co_await drive_responds(path, use == DriveUse::changing ? 60s : 5s));
}

}  // namespace vostel::platform
