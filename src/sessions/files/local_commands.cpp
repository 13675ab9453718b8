/*
 * Answers the pages' commands for files on this computer and registers them by name. Many commands
 * hand a path and a piece of work to here(), which runs it through run_here() under a time limit
 * and turns the outcome into an answer with the command's own error prefix. Canonicalizing calls
 * run_here() itself, while the trash commands go through platform::on_drive(). Deletions share one
 * `LocalDeletions`: local_delete() enters its `LocalFiles` there for as long as it waits, so that
 * local_stop_deleting() can find it by path.
 */
#include <mntent.h>

#include "platform/folders.h"
#include "platform/trash.h"
#include "sessions/files/answer.h"
#include "sessions/files/changes.h"
#include "sessions/files/commands.h"
#include "sessions/files/listing.h"
#include "sessions/files/local_work.h"
#include "sessions/files/names.h"
#include "sessions/files/text_file.h"

namespace vostel::sessions {
namespace {

/// Replaces "~" at the beginning by the home folder.
std::string expanded(const std::string& path) {
  // "~user" stays as it is. For "~", substr(1) is empty and the home folder remains; for "~/docs",
  // substr(2) gives "docs". The minimum keeps substr() from throwing for "~", which has no
  // position 2.
  if (path != "~" && !path.starts_with("~/")) return path;
  return platform::home_folder() / path.substr(std::min<size_t>(2, path.size()));
}

/// Returns the real path for one that the user typed.
Task<Result<PagePath>> canonicalize(std::string path) {
  std::error_code error;
  // lexically_normal() resolves ".." in the text before any link is followed: "/a/link/../b"
  // becomes "/a/b" wherever the link leads. canonical() then requires that the path exists.
  fs::path canonical = fs::canonical(fs::path(expanded(path)).lexically_normal(), error);
  if (!error) co_return PagePath{canonical};
  if (error == std::errc::no_such_file_or_directory) co_return fail("Path not found: " + to_page(path));
  if (error == std::errc::permission_denied) co_return fail("Permission denied: " + to_page(path));
  co_return fail("Failed to resolve path: " + error.message());
}

// canonicalize() makes no calls through the `LocalFiles`, whose count thus stays at 0. So the 5
// seconds of `looking` apply to the whole lookup rather than to a single call.
Task<Result<PagePath>> local_canonicalize(PagePath path) {
  auto found = co_await run_here(looking, std::make_shared<LocalFiles>(), canonicalize(path.bytes));
  if (found) co_return std::move(*found);
  co_return fail("Failed to resolve path: " + no_response(looking, to_page(path.bytes)));
}
PagePath local_get_home_dir() { return {platform::home_folder()}; }
/// Returns the home folder if there is no downloads folder.
PagePath local_get_downloads_dir() { return {platform::downloads_folder()}; }

/// The root folder, or a mounted disk or network folder.
struct Drive {
  PagePath name, path;
};
BOOST_DESCRIBE_STRUCT(Drive, (), (name, path))

std::vector<Drive> mounted_drives() {
  static constexpr std::string_view for_users[] = {"/media/", "/run/media/", "/mnt/"};
  static constexpr std::string_view over_networks[] = {"nfs",        "nfs4",        "cifs",      "smb3",
                                                       "fuse.sshfs", "fuse.rclone", "fuse.davfs"};
  // Sorts the paths and drops repeated ones, as when something is mounted over another mount.
  std::set<std::string> paths;
  // Without the table, the loop ends at once and the root folder is the only drive.
  std::unique_ptr<FILE, decltype(&endmntent)> mounts(setmntent("/proc/self/mounts", "r"), endmntent);
  mntent entry;
  std::array<char, 16 * 1024> buffer;
  while (mounts && getmntent_r(mounts.get(), &entry, buffer.data(), buffer.size())) {
    // Copied, since `entry` points into `buffer`, which the next call overwrites.
    std::string path = entry.mnt_dir;
    // The added slash lets a mount at "/mnt" itself match "/mnt/", while "/mnt2" still doesn't.
    bool for_user =
        std::ranges::any_of(for_users, [&](auto folder) { return (path + "/").starts_with(folder); });
    if (for_user || std::ranges::find(over_networks, entry.mnt_type) != std::end(over_networks))
      paths.insert(path);
  }
  std::vector<Drive> drives{{{"/"}, {"/"}}};
  for (auto& path : paths) drives.push_back({{std::string(name_of(path))}, {path}});
  return drives;
}

Task<std::vector<Drive>> local_get_drives() { return rt::run_blocking(mounted_drives); }

/// Answers a command with the result of `work(files, path)` on this computer.
template <class Work,
          class Done = std::invoke_result_t<Work, std::shared_ptr<LocalFiles>, std::string>::value_type>
Task<Result<typename Done::value_type>> here(
    std::string_view failure, LocalWork kind, std::string path, Work work,
    std::shared_ptr<LocalFiles> files = std::make_shared<LocalFiles>()) {
  // `work` must take the path by value: after a timeout it goes on alone, when this frame is gone.
  // `failure` is a view that is read after the wait, so callers pass literals.
  auto done = co_await run_here(kind, files, work(files, path));
  if (!done) done = io_error(no_response(kind, path));
  co_return answer(failure, std::move(*done));
}

// Unlike the other commands that use here(), this one expands "~".
Task<Result<RemoteListing>> local_list_dir(PagePath path) {
  return here("Failed to list directory: ", looking, expanded(path.bytes), list_folder);
}

Task<Result<record::Nullable<RemoteEntry>>> local_get_path_info(PagePath path) {
  return here("Failed to check existence: ", looking, path.bytes, look_at_path);
}

Task<Result<PagePath>> local_read_link(PagePath path) {
  return here("Failed to read link: ", looking, path.bytes, read_link);
}

Task<Result<void>> local_create_dir(PagePath path) {
  return here("Failed to create directory: ", changing, path.bytes, make_folder);
}

Task<Result<void>> local_create_file(PagePath path) {
  return here("Failed to create file: ", changing, path.bytes, create_file);
}

Task<Result<void>> local_rename(PagePath from, PagePath to) {
  // here() hands over a single path, so the lambda carries the second one. It captures by value
  // because this function returns without waiting for the work.
  auto rename = [to](auto files, std::string from) { return rename_entry(files, std::move(from), to.bytes); };
  return here("Failed to rename: ", changing, from.bytes, rename);
}

Task<Result<void>> local_delete(LocalDeletions& deletions, PagePath path) {
  // These files follow no links below the path: other accounts may add some to a shared folder while it is
  // being deleted.
  auto files = std::make_shared<LocalFiles>(path.bytes);
  // A multimap allows two deletions of the same path at once. The iterator stays valid while
  // others come and go, so erase() below removes just this one.
  auto running = deletions.running.emplace(path.bytes, files);
  auto done = co_await here("Failed to delete: ", changing, path.bytes, delete_entry, files);
  deletions.running.erase(running);
  // A deletion that succeeded before the stop took effect still counts as done.
  if (!done && files->stopped()) co_return fail(ErrorKind::cancelled, "Deletion stopped");
  co_return done;
}

/// Stops the deletions of these paths, which then fail as cancelled.
void local_stop_deleting(const LocalDeletions& deletions, std::vector<PagePath> paths) {
  // A stop takes effect when a deletion next calls place(); a call to the system that has begun
  // isn't interrupted.
  for (auto& path : paths)
    for (auto [at, end] = deletions.running.equal_range(path.bytes); at != end; ++at) at->second->stop();
}

/// Whether `local.trash` can be used for this file. Otherwise, it can only be deleted for good.
Task<Result<bool>> local_has_trash(PagePath path) {
  using platform::DriveUse;
  return platform::on_drive(path.bytes, DriveUse::reading,
                            rt::use_files([=]() -> Result<bool> { return platform::has_trash(path.bytes); }));
}

/// Moves a file or a folder to the desktop's trash.
Task<Result<void>> local_trash(PagePath path) {
  using platform::DriveUse;
  CO_TRY(answer("Failed to delete: ", check_deletable(path.bytes)));
  co_return co_await platform::on_drive(path.bytes, DriveUse::changing,
                                        rt::use_files([=] { return platform::move_to_trash(path.bytes); }));
}

Task<Result<std::string>> local_read_text_file(PagePath path) {
  return here("Failed to read file: ", looking, path.bytes, read_text_file);
}

/// The default for new files, since pages save backups, keys and configurations here.
constexpr uint32_t only_for_owner = 0600;

/// Permissions are a number such as 0o600. Without them, an existing file keeps its own.
Task<Result<void>> local_write_text_file(PagePath path, std::string content,
                                         std::optional<uint32_t> permissions) {
  auto write = [&](auto files, std::string path) {
    return write_text_file(files, std::move(path), std::move(content),
                           {.of_new = permissions.value_or(only_for_owner), .of_old = permissions});
  };
  // Waits here instead of returning the task, as `write` refers to `content` and `permissions` in
  // this coroutine's frame.
  co_return co_await here("Failed to write file: ", changing, path.bytes, write);
}

}  // namespace

// The names in braces belong to the arguments that a page sends, in the order of the parameters.
// The `LocalDeletions` of local_delete() and local_stop_deleting() isn't among them.
void add_local_commands(bridge::Commands& commands) {
  using bridge::all_windows, bridge::main_window;
  commands.add("local_canonicalize", all_windows, local_canonicalize, {"path"});
  commands.add("local_get_home_dir", all_windows, local_get_home_dir);
  commands.add("local_get_downloads_dir", main_window, local_get_downloads_dir);
  commands.add("local_get_drives", all_windows, local_get_drives);
  commands.add("local_list_dir", all_windows, local_list_dir, {"path"});
  commands.add("local_get_path_info", all_windows, local_get_path_info, {"path"});
  commands.add("local.read_link", all_windows, local_read_link, {"path"});
  commands.add("local_create_dir", all_windows, local_create_dir, {"path"});
  commands.add("local_create_file", all_windows, local_create_file, {"path"});
  commands.add("local_rename", all_windows, local_rename, {"from", "to"});
  commands.add("local_delete", all_windows, local_delete, {"path"});
  commands.add("local.stop_deleting", all_windows, local_stop_deleting, {"paths"});
  commands.add("local.has_trash", all_windows, local_has_trash, {"path"});
  commands.add("local.trash", all_windows, local_trash, {"path"});
  commands.add("local_read_text_file", all_windows, local_read_text_file, {"path"});
  commands.add("local_write_text_file", main_window, local_write_text_file,
               {"path", "content", "permissions"});
}

}  // namespace vostel::sessions
