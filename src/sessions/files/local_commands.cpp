#include <mntent.h>

#include "platform/folders.h"
#include "sessions/files/answer.h"
#include "sessions/files/changes.h"
#include "sessions/files/commands.h"
#include "sessions/files/listing.h"
#include "sessions/files/local_files.h"
#include "sessions/files/names.h"
#include "sessions/files/text_file.h"

namespace vostel::sessions {
namespace {

/// Replaces "~" at the beginning by the home folder.
std::string expanded(const std::string& path) {
  if (path != "~" && !path.starts_with("~/")) return path;
  return platform::home_folder() / path.substr(std::min<size_t>(2, path.size()));
}

/// Returns the real path for one that the user typed.
Result<PagePath> canonicalize(const std::string& path) {
  std::error_code error;
  fs::path canonical = fs::canonical(fs::path(expanded(path)).lexically_normal(), error);
  if (!error) return PagePath{canonical};
  if (error == std::errc::no_such_file_or_directory) return fail("Path not found: " + to_page(path));
  if (error == std::errc::permission_denied) return fail("Permission denied: " + to_page(path));
  return fail("Failed to resolve path: " + error.message());
}

// On a network drive that no longer responds, this may block for minutes.
Task<Result<PagePath>> local_canonicalize(PagePath path) {
  co_return co_await rt::run_blocking([path] { return canonicalize(path.bytes); });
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
  std::set<std::string> paths;
  std::unique_ptr<FILE, decltype(&endmntent)> mounts(setmntent("/proc/self/mounts", "r"), endmntent);
  mntent entry;
  std::array<char, 16 * 1024> buffer;
  while (mounts && getmntent_r(mounts.get(), &entry, buffer.data(), buffer.size())) {
    std::string path = entry.mnt_dir;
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

/// Runs the work of a session's command on the files of this computer.
template <class T>
Task<Result<T>> here(std::string_view failure, Task<SftpResult<T>> work) {
  co_return answer(failure, co_await rt::on(file_strand(), std::move(work)));
}

std::shared_ptr<Files> all_files() { return std::make_shared<LocalFiles>(); }

Task<Result<RemoteListing>> local_list_dir(PagePath path) {
  return here("Failed to list directory: ", list_folder(all_files(), expanded(path.bytes)));
}

Task<Result<record::Nullable<RemoteEntry>>> local_get_path_info(PagePath path) {
  return here("Failed to check existence: ", look_at_path(all_files(), path.bytes));
}

Task<Result<PagePath>> local_read_link(PagePath path) {
  return here("Failed to read link: ", read_link(all_files(), path.bytes));
}

Task<Result<void>> local_create_dir(PagePath path) {
  return here("Failed to create directory: ", make_folder(all_files(), path.bytes));
}

Task<Result<void>> local_create_file(PagePath path) {
  return here("Failed to create file: ", create_file(all_files(), path.bytes));
}

Task<Result<void>> local_rename(PagePath from, PagePath to) {
  return here("Failed to rename: ", rename_entry(all_files(), from.bytes, to.bytes));
}

Task<Result<void>> local_delete(PagePath path) {
  // These files follow no links below the path: other accounts may add some to a shared folder while it is
  // being deleted.
  return here("Failed to delete: ", delete_entry(std::make_shared<LocalFiles>(path.bytes), path.bytes));
}

Task<Result<std::string>> local_read_text_file(PagePath path) {
  return here("Failed to read file: ", read_text_file(all_files(), path.bytes));
}

/// The default for new files, since pages save backups, keys and configurations here.
constexpr uint32_t only_for_owner = 0600;

/// Permissions are a number such as 0o600. Without them, an existing file keeps its own.
Task<Result<void>> local_write_text_file(PagePath path, std::string content,
                                         std::optional<uint32_t> permissions) {
  return here("Failed to write file: ",
              write_text_file(all_files(), path.bytes, std::move(content),
                              {.of_new = permissions.value_or(only_for_owner), .of_old = permissions}));
}

}  // namespace

void add_local_commands(desk::Commands& commands) {
  using desk::all_windows, desk::main_window;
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
  commands.add("local_read_text_file", all_windows, local_read_text_file, {"path"});
  commands.add("local_write_text_file", main_window, local_write_text_file,
               {"path", "content", "permissions"});
}

}  // namespace vostel::sessions
