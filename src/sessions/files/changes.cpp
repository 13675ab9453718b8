/*
 * Changes entries on a host: makes, renames and deletes them and sets their permissions. Most
 * operations end in tell(), which turns the plain failure from `Files` into the error for the page
 * and logs it on the way. Deleting and renaming try the simple request first and take the longer
 * way only when the host refuses it: a tree is emptied and removed level by level, and a rename
 * that changes only case goes through a name in between.
 */
#include "sessions/files/changes.h"

#include <ranges>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "sessions/files/listing.h"
#include "sessions/files/names.h"
#include "sessions/files/side_by_side.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

constexpr size_t most_at_once = 64;  // deletes hundreds per second on a host 100 ms away

/// Puts `tried` before the reason of a failure, and logs that under the name `operation`. Otherwise logs what
/// was `done`.
template <class T>
SftpResult<T> tell(std::string_view operation, std::string_view tried, FileResult<T> result,
                   std::string_view done = {}) {
  // Callers that pass no `done` get no line for success from here.
  if (result && !done.empty()) log.debug("[SFTP] {}: Successfully {}", operation, done);
  return with_error(std::move(result), [&](const FileFailure& failure) {
    log.error("[SFTP] {}: {}{}", operation, tried, failure.reason);
    return io_error(tried, failure).error();
  });
}

Task<SftpResult<void>> remove_file(Files& files, std::string path) {
  co_return tell("delete", "Failed to remove file: ", co_await files.remove(path), "removed file " + path);
}

/// Removes everything from a folder except subfolders, and returns their paths.
Task<SftpResult<std::vector<std::string>>> remove_files_in(Files& files, std::string folder) {
  std::vector<std::string> folders, others;
  for (auto& entry : CO_TRY(co_await list_dir_guarded(files, folder, "delete")))
    (entry.attributes.is_directory() ? folders : others).push_back(child_path(folder, entry.name));
  // The subfolders are returned only if all these deletions succeed, so remove_tree() doesn't go
  // deeper below a folder that it can't empty.
  CO_TRY(co_await side_by_side(others, most_at_once,
                               [&](const std::string& path) { return remove_file(files, path); }));
  co_return folders;
}

// Goes down level by level, deleting files and collecting folders, then removes the folders from
// the deepest level up, because a folder must be empty to be removed. With /a/f and /a/b/g, the
// levels are {/a}, {/a/b} and {}: first f goes, then g, then /a/b and last /a.
Task<SftpResult<void>> remove_tree(Files& files, std::string root) {
  std::vector<std::vector<std::string>> levels{{root}};
  while (!levels.back().empty()) {
    std::vector<std::string> next;
    auto visit = [&](std::string& folder) -> Task<SftpResult<void>> {
      // Another account may have replaced the folder by a link since it was listed.
      if (folder != root) {
        auto now = CO_TRY(tell("delete", "Failed to inspect directory: ", co_await files.lstat(folder)));
        // Leaves an empty string in the level, because the path is dealt with here. The way back
        // up drops such strings, or it would try to remove them as folders.
        if (!now.is_directory()) co_return co_await remove_file(files, std::exchange(folder, {}));
      }
      auto folders = CO_TRY(co_await remove_files_in(files, folder));
      std::ranges::move(folders, std::back_inserter(next));
      co_return SftpResult<void>();
    };
    CO_TRY(co_await side_by_side(levels.back(), most_listings_at_once, visit));
    levels.push_back(std::move(next));
  }
  for (auto& level : levels | std::views::reverse) {
    std::erase(level, "");
    auto remove = [&](const std::string& folder) -> Task<SftpResult<void>> {
      co_return tell("delete", "Failed to remove directory: ", co_await files.remove_folder(folder),
                     "removed directory " + folder);
    };
    CO_TRY(co_await side_by_side(level, most_at_once, remove));
  }
  log.debug("[SFTP] delete: Successfully removed directory tree {}", root);
  co_return SftpResult<void>();
}

/// In one step, some systems do nothing and report success.
Task<FileResult<void>> rename_in_two_steps(Files& files, std::string from, std::string to) {
  // Being stopped between the two renames would leave the entry under a name that the user never
  // chose.
  co_await rt::asio::this_coro::reset_cancellation_state(rt::asio::disable_cancellation());
  auto between = to.substr(0, name_begins(to)) + numbered_name(name_of(to), new_id());
  CO_TRY(co_await files.rename(from, between));
  auto moved = co_await files.rename(between, to);
  // Tries to give the entry its old name back. Only if that fails too does the reason say where it
  // is now.
  if (!moved && !co_await files.rename(between, from)) moved.error().reason += ". It is now at " + between;
  co_return moved;
}

}  // namespace

SftpResult<void> check_deletable(const std::string& path) {
  if (trimmed(path).empty()) return invalid_input("Delete requires a remote path.");
  // Catches "/" as well as "//". An empty path would match too, so it has to be refused before
  // this for the right message.
  if (path.find_first_not_of('/') == path.npos)
    return invalid_input("Refusing to delete the remote root directory.");
  // A path such as /srv/x/.. means /srv, which is not the entry that it seems to name.
  if (has_name(path, ".") || has_name(path, ".."))
    return invalid_input("Refusing to delete a path with '.' or '..': " + path);
  return {};
}

Task<SftpResult<void>> make_folder(std::shared_ptr<Files> files, std::string path) {
  co_return tell("mkdir", "Failed to create directory: ", co_await files->make_folder(std::move(path), {}));
}

Task<SftpResult<void>> create_file(std::shared_ptr<Files> files, std::string path) {
  auto file = co_await files->create(std::move(path), {}, 0);
  // The file counts as created only once it is closed without an error.
  auto closed = file ? co_await (*file)->close() : std::unexpected(std::move(file.error()));
  co_return tell("create_file", "Failed to create file: ", std::move(closed));
}

// Going from /srv/Readme to /srv/README gives true if the listing has no entry spelled README. If
// it has one, that is another file, or `from` and `to` are equal, and the answer is false. It is
// also false when the folder can't be listed, so that nothing is renamed on a guess.
Task<bool> changes_only_case(Files& files, const std::string& from, const std::string& to) {
  auto folder = to.substr(0, name_begins(to));
  if (!from.starts_with(folder) || lower_case(from) != lower_case(to)) co_return false;
  // A name without a folder is relative, so its folder is the current one.
  auto entries = co_await files.list(folder.empty() ? "." : folder);
  if (!entries) co_return false;
  co_return std::ranges::find(*entries, name_of(to), &Entry::name) == entries->end();
}

Task<SftpResult<void>> rename_entry(std::shared_ptr<Files> files, std::string from, std::string to) {
  auto moved = co_await files->check_rename(from, to);
  if (moved) {
    moved = co_await files->rename(from, to);
    if (!moved && co_await changes_only_case(*files, from, to))
      moved = co_await rename_in_two_steps(*files, from, to);
  }
  // Hosts report only "Failure" for a folder on another disk, but also for a full disk and much else. So
  // pages say that it may be that.
  bool is_other_disk =
      !moved && (moved.error().kind == FileFailure::Kind::other_disk || moved.error().reason == "Failure" ||
                 moved.error().reason.ends_with(": Invalid cross-device link"));
  // This moves the failure out of `moved`, so its kind and reason have to be looked at before.
  auto done = tell("rename", "Failed to rename: ", std::move(moved));
  if (is_other_disk) done.error().told = ErrorKind::otherDisk;
  co_return done;
}

Task<SftpResult<void>> change_permissions(std::shared_ptr<Files> files, std::string path,
                                          PermissionChange change) {
  auto found = CO_TRY(tell("chmod", "Failed to stat file: ", co_await files->stat(path)));
  // The bits that survive: the type, for folders also set-user-ID, set-group-ID and sticky, and
  // the permissions outside the mask. With mode 020 and mask 022, a folder with 042755 gets
  // 042775, while a file with 0104755 gets 0100775 and loses its set-user-ID bit.
  uint32_t kept = 0170000 | (found.is_directory() ? 07000 : 0) | (0777 & ~change.mask);
  uint32_t permissions = (found.permissions.value_or(0) & kept) | (change.mode & change.mask & 0777);
  co_return tell("chmod", "Failed to set permissions: ",
                 co_await files->set_attributes(path, {.permissions = permissions}),
                 fmt::format("set permissions {:o} on {}", permissions, path));
}

Task<SftpResult<void>> delete_entry(std::shared_ptr<Files> files, std::string path) {
  CO_TRY(check_deletable(path));
  // Everything but a folder can go at once.
  auto removed = co_await files->remove(path);
  if (removed) {
    log.debug("[SFTP] delete: Successfully removed file {}", path);
    co_return SftpResult<void>();
  }
  // Uses lstat() so that a link isn't taken for the folder it points to.
  auto found = CO_TRY(tell("delete", "Failed to get metadata: ", co_await files->lstat(path)));
  // ProFTPD describes a link by its target, whose content must stay if the user may not delete the link.
  bool is_link = removed.error().kind == FileFailure::Kind::refused && co_await files->read_link(path);
  bool is_folder = found.is_directory() && !is_link;
  // For anything but a folder this repeats the removal that has just failed, now with tell() to
  // log and word the failure.
  co_return co_await (is_folder ? remove_tree : remove_file)(*files, std::move(path));
}

}  // namespace vostel::sessions
