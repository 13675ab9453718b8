/*
 * Checks that the data folder can be used before anything is opened in it, and turns each obstacle
 * into a message for the user. The checks run from ownership through a read-only disk to file
 * locks, so that the most specific cause is reported first. A separate step clears leftovers of
 * interrupted writes.
 */
#include "app/data_folder.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/descriptor.h"

namespace vostel::app {
namespace {

std::string name_of(uid_t user) {
  // An account without an entry, as can happen in containers, is shown by its number.
  auto* account = ::getpwuid(user);
  return account ? account->pw_name : std::to_string(user);
}

/// Returns the owner if it's another user. Empty if the path doesn't exist.
std::optional<uid_t> other_owner(const fs::path& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0 || status.st_uid == ::geteuid()) return {};
  return status.st_uid;
}

bool is_closed(const fs::path& path) {
  std::error_code ignored;
  int uses = fs::is_directory(path, ignored) ? R_OK | W_OK | X_OK : R_OK;
  // `AT_EACCESS` tests with the effective user, the same one that `other_owner` compares with. A
  // missing path gives another error and doesn't count as closed.
  return ::faccessat(AT_FDCWD, path.c_str(), uses, AT_EACCESS) != 0 && errno == EACCES;
}

/// SQLite would wait as if another program held the lock.
bool lacks_locks(const fs::path& folder) {
  Descriptor file(::open((folder / "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  // A start and length of 0 cover the whole file, however long.
  struct flock whole = {};
  whole.l_type = F_WRLCK;
  // `F_SETLK` doesn't wait. A lock held by another process gives a different error than `ENOLCK`,
  // so it isn't taken for missing support.
  return file >= 0 && ::fcntl(file, F_SETLK, &whole) != 0 && errno == ENOLCK;
}

Result<void> require_no_other_owner(fs::path place) {
  std::error_code ignored;
  while (!fs::exists(place, ignored) && place.has_relative_path()) place = place.parent_path();
  // The folder may not exist yet, so this is the owner of its nearest existing parent.
  auto owner = other_owner(place);
  if (!owner) return {};
  auto name = name_of(*owner);
  return fail(fmt::format("The folder {} belongs to {}. Start vostel as {}, not as root.", place.native(),
                          name, name));
}

}  // namespace

Result<void> open_data_folder(const fs::path& folder) {
  // Must come before the folder is made: otherwise root would leave a folder in the user's home
  // that the user can't open.
  if (::geteuid() == 0) TRY(require_no_other_owner(folder));
  auto made = make_private_folder(folder);
  std::error_code ignored;
  if (!made && !fs::exists(folder, ignored))
    return fail(fmt::format("vostel cannot create its folder {}: {}.", folder.native(), made.error().reason));

  auto places = paths_in(folder);
  places.insert(places.begin(), folder);
  // Another owner alone is no obstacle; the place must also be inaccessible.
  for (auto& place : places)
    if (auto owner = other_owner(place); owner && is_closed(place))
      return fail(
          fmt::format("vostel cannot use its folder {0}, because {1} belongs to {2}. To get it back, run:\n\n"
                      "sudo chown -R {3} '{0}'",
                      folder.native(), place == folder ? "it" : place.filename().native(), name_of(*owner),
                      name_of(::geteuid())));
  if (::access(folder.c_str(), W_OK) != 0 && errno == EROFS)
    return fail(
        fmt::format("vostel cannot use its folder {}, because its disk is read-only.", folder.native()));
  if (lacks_locks(folder))
    return fail(
        fmt::format("vostel cannot use its folder {}, because files cannot be locked there. If it is "
                    "on a network drive, the drive's lock service may not be running.",
                    folder.native()));
  return {};
}

void remove_unfinished_data(const fs::path& folder) {
  remove_unfinished_files(folder);
  std::error_code ignored;
  // `symlink_status` doesn't follow links, so linked folders are left alone.
  for (auto& path : paths_in(folder))
    if (fs::is_directory(fs::symlink_status(path, ignored)) && path.filename() != "session-logs" &&
        path.filename() != "vostel-edit")
      remove_unfinished_files(path);
}

}  // namespace vostel::app
