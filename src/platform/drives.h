#pragma once

#include "base/file.h"
#include "rt/race.h"
#include "rt/uncancelled.h"

/// The drives that users' paths lead to. On a network drive whose server is gone, calls to the system may
/// block forever.
namespace vostel::platform {

enum class DriveUse { reading, changing };

/// The error for a path whose drive doesn't respond.
std::string no_response(std::string_view path, DriveUse use);

/// Returns whether the drive responds within this time.
Task<bool> drive_responds(fs::path path, std::chrono::steady_clock::duration limit);

/// The mount point of the drive that a folder is on, or would be on; nothing for the system's drive. Blocks.
std::optional<std::string> mount_point_of(const fs::path& folder);

/// Whether the home folder's drive responds. If not, all that reads there blocks: GTK and the browser engine,
/// too, when they open a dialog or start a page's process. Waits for half a second at most. To be called on
/// the main thread, which can't wait for a task.
bool home_responds();

/// Ends when the drive hasn't responded for 5 seconds, or for a minute if it's being changed.
Task<> drive_falls_silent(fs::path path, DriveUse use);

/// Runs work with files on the drive that a path leads to. Fails if the drive doesn't respond. Work that has
/// begun then continues alone, so it must own all that it uses.
///
///     co_await platform::on_drive(path, DriveUse::reading, rt::use_files([path] { return read(path); }));
template <class T>
Task<Result<T>> on_drive(fs::path path, DriveUse use, Task<Result<T>> work) {
  if (!co_await drive_responds(path, std::chrono::seconds(5)))
    co_return fail(no_response(path.native(), DriveUse::reading));
  auto done = co_await rt::unless(drive_falls_silent(path, use), rt::uncancelled(std::move(work)));
  if (done) co_return std::move(*done);
  co_return fail(no_response(path.native(), use));
}

}  // namespace vostel::platform
