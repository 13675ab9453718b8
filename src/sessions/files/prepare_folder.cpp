#include "sessions/files/prepare_folder.h"

#include "base/clock.h"
#include "base/file.h"
#include "base/log.h"
#include "base/random.h"
#include "sessions/files/listing.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"
#include "sessions/files/side_by_side.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

constexpr size_t most_entries = 200'000;      // all are in memory before the first is copied
constexpr size_t most_levels = 64;            // a faulty host may list folders without end
constexpr size_t most_requests_at_once = 64;  // hundreds per second on a host 100 ms away

/// An entry of a folder tree.
struct Found {
  std::string path;  ///< relative to the root
  Attributes attributes;
};
struct Tree {
  Attributes root = {};
  std::vector<Found> folders, files;  ///< without the root; each folder comes before its entries
  std::map<std::string, SftpError> unreadable = {};  ///< parts that can't be copied, with the error

  void sort() {
    std::erase_if(folders, [&](auto& folder) { return unreadable.contains(folder.path); });
    auto path = [](const Found& found) -> std::string_view { return found.path; };
    sort_by_name(std::span(folders), path);
    sort_by_name(std::span(files), path);
  }
};

/// Records that a part can't be copied. Fails where that must stop the transfer.
SftpResult<void> leave_out(Tree& tree, const FolderToCopy& root, const std::string& part, SftpError why) {
  if (part.empty() || !root.parts_may_fail) return std::unexpected(std::move(why));
  tree.unreadable.emplace(part, std::move(why));
  return {};
}

TransferBatch describe(const Tree& tree, FolderToCopy folder) {
  std::string_view source =
      folder.direction == TransferDirection::upload ? folder.local_path : folder.remote_path;
  auto name = name_of(without_slashes(source));
  uint64_t bytes = 0;
  for (auto& file : tree.files) bytes += file.attributes.size.value_or(0);
  return {.batchId = new_id(),
          .sessionId = std::move(folder.session_id),
          .direction = folder.direction,
          .displayName = {std::string(name.empty() ? source : name)},
          .localRootPath = {folder.local_path},
          .remoteRootPath = {folder.remote_path},
          .totalFiles = tree.files.size() + tree.unreadable.size(),
          .totalDirectories = tree.folders.size() + 1,
          .totalBytes = bytes,
          .createdAt = now_ms()};
}

/// Returns the folder that has this entry of a tree; "" is the root.
std::string folder_of(const std::string& path) {
  size_t name = name_begins(path);
  return path.substr(0, name > 0 ? name - 1 : 0);
}

/// Turns the files into jobs. `new_folders` has the relative paths of the folders that were just created; ""
/// is the root.
std::vector<QueuedFile> to_queue(const Tree& tree, const std::set<std::string>& new_folders,
                                 const FolderToCopy& root) {
  std::vector<QueuedFile> files;
  files.reserve(tree.files.size() + tree.unreadable.size());
  auto add = [&](const std::string& path) -> QueuedFile& {
    return files.emplace_back(QueuedFile{.local_path = child_path(root.local_path, path),
                                         .remote_path = child_path(root.remote_path, path),
                                         .local = root.local});
  };
  for (auto& [path, why] : tree.unreadable) {
    QueuedFile& folder = add(path);
    folder.is_folder = true;
    folder.unsuitable = Error(why);
  }
  for (auto& [path, attributes] : tree.files) {
    QueuedFile& file = add(path);
    file.target_is_new = new_folders.contains(folder_of(path));
    file.source = attributes;
    if (attributes.permissions && !attributes.is_regular())
      file.unsuitable = Error{std::string(not_a_file), {}, ErrorKind::notAFile};
  }
  return files;
}

/// Creates the root of a tree and its folders with `create`, level by level. Returns those that didn't exist
/// before. Leaves out folders that can't be created, with everything in them.
template <class Create>
Task<SftpResult<std::set<std::string>>> create_folders(const FolderToCopy& to_copy, Files& files,
                                                       std::string root, Tree& tree, Create create) {
  std::set<std::string> created, left_out;
  if (CO_TRY(co_await create(files, root, tree.root))) created.insert("");
  std::map<size_t, std::vector<Found>> levels;
  for (auto& folder : tree.folders) levels[size_t(std::ranges::count(folder.path, '/'))].push_back(folder);
  auto create_part = [&](const Found& folder) -> Task<SftpResult<void>> {
    if (left_out.contains(folder_of(folder.path))) {
      left_out.insert(folder.path);
      co_return SftpResult<void>();
    }
    auto is_new = co_await create(files, child_path(root, folder.path), folder.attributes);
    if (is_new && *is_new) created.insert(folder.path);
    if (is_new) co_return SftpResult<void>();
    // If the connection is lost, fail instead of leaving out every folder.
    if (!co_await files.stat(root)) co_return std::unexpected(std::move(is_new.error()));
    left_out.insert(folder.path);
    co_return leave_out(tree, to_copy, folder.path, std::move(is_new.error()));
  };
  for (auto& [depth, folders] : levels)
    CO_TRY(co_await side_by_side(folders, most_requests_at_once, create_part));
  auto is_inside = [&](const std::string& path) { return left_out.contains(folder_of(path)); };
  std::erase_if(tree.folders, [&](auto& folder) { return left_out.contains(folder.path); });
  std::erase_if(tree.files, [&](auto& file) { return is_inside(file.path); });
  std::erase_if(tree.unreadable, [&](auto& part) { return is_inside(part.first); });
  co_return created;
}

/// Whether the disk takes this path for the same as one that differs only in case.
Task<SftpResult<bool>> ignores_case(Files& files, std::string path) {
  std::string folder = path.substr(0, name_begins(path));
  // It always has the same name, so that a retry removes it if the connection is lost now.
  auto probe = child_path(folder, ".CASE.vostel");
  for (int attempts = 3;; --attempts) {
    auto made = co_await files.make_folder(probe, {});
    bool ignores = (co_await files.lstat(child_path(folder, ".case.vostel"))).has_value();
    auto removed = co_await files.remove_folder(probe);
    if (removed) co_return ignores;
    if (!made && made.error().is_refusal()) {
      // In a write-protected folder, only files that exist can be replaced.
      auto entries = co_await files.list(folder);
      auto lowered = [](const Entry& entry) { return lower_case(entry.name); };
      co_return !entries || std::ranges::count(*entries, lower_case(name_of(path)), lowered) < 2;
    }
    // Another copy into the same folder may have removed it. Otherwise, the connection or the folder is lost.
    if (attempts == 0) co_return std::unexpected((made ? removed : made).error());
  }
}

/// Gives files whose names differ only in case different ones, if the target's disk requires it. Otherwise,
/// one would replace the other. The files are sorted by their lower case.
Task<SftpResult<void>> keep_apart(Files& files, std::vector<QueuedFile>& queued,
                                  std::string QueuedFile::* target) {
  auto lowered = [&](const QueuedFile& file) { return lower_case(file.*target); };
  SftpResult<void> done;
  auto first = std::ranges::adjacent_find(queued, {}, lowered);
  if (first == queued.end() || !CO_TRY(co_await ignores_case(files, (*first).*target))) co_return done;
  std::set<std::string> taken;
  for (auto& file : queued) {
    std::string path = file.*target, folder = path.substr(0, name_begins(path));
    for (int number = 1; !taken.insert(lowered(file)).second; ++number)
      file.*target = folder + numbered_name(name_of(path), std::to_string(number));
  }
  co_return done;
}

// Upload

SftpResult<void> refuse_link(const std::string& path, const Attributes& attributes) {
  if (!attributes.is_symlink()) return {};
  return invalid_input("Folder upload does not support symbolic links: " + path, ErrorKind::linkNotCopied);
}

Task<SftpResult<Tree>> walk_local(FolderToCopy to_copy) {
  Files& local = *to_copy.local;
  auto& root = to_copy.local_path;
  auto found = co_await local.lstat(root);
  if (!found) co_return io_error(fmt::format("Failed to inspect '{}': {}", root, found.error().reason));
  CO_TRY(refuse_link(root, *found));
  if (!found->is_directory()) co_return invalid_input("Folder upload requires a directory: " + root);

  Tree tree{.root = *found};
  std::vector<std::string> unread{""};
  while (!unread.empty()) {
    std::string folder = std::move(unread.back());
    unread.pop_back();
    std::string path = folder.empty() ? root : child_path(root, folder);
    auto entries = co_await local.list(path);
    if (!entries) {
      SftpError why(SftpError::Kind::io,
                    fmt::format("Failed to read '{}': {}", path, entries.error().reason));
      CO_TRY(leave_out(tree, to_copy, folder, std::move(why)));
      continue;
    }
    for (auto& entry : *entries) {
      Found item{folder.empty() ? entry.name : child_path(folder, entry.name), entry.attributes};
      if (auto fits = refuse_link(child_path(path, entry.name), entry.attributes); !fits) {
        CO_TRY(leave_out(tree, to_copy, item.path, std::move(fits.error())));
        continue;
      }
      if (item.attributes.is_directory()) unread.push_back(item.path);
      (item.attributes.is_directory() ? tree.folders : tree.files).push_back(std::move(item));
    }
  }
  tree.sort();
  co_return tree;
}

/// Creates a folder unless it exists. Returns whether it is new.
Task<SftpResult<bool>> create_upload_dir(Files& remote, std::string path, Attributes source) {
  auto is_folder = [&](const Attributes& found) -> SftpResult<bool> {
    if (found.is_directory()) return false;
    return invalid_input(
        fmt::format("Cannot upload folder because '{}' is a file on the remote host.", path));
  };
  if (auto found = co_await remote.stat(path)) co_return is_folder(*found);
  auto made = co_await remote.make_folder(path, {.permissions = permissions_for_copy(source)});
  if (made) co_return true;
  // Another program may have created it meanwhile.
  if (auto found = co_await remote.stat(path)) co_return is_folder(*found);
  log.error("[SFTP] enqueue_directory_upload: Failed to create remote directory: {}", made.error().reason);
  co_return io_error("Failed to create remote directory: ", made.error());
}

// Download

SftpError refuse_folder_link(const std::string& path) {
  return {SftpError::Kind::invalid_input, "Folder download only follows links to files: " + path,
          ErrorKind::linkNotCopied};
}

Task<SftpResult<Attributes>> check_download_root(Files& remote, std::string root, bool is_part) {
  auto found = is_part ? co_await remote.lstat(root) : co_await remote.stat(root);
  if (!found) {
    log.error("[SFTP] collect_remote_tree: Failed to inspect remote directory: {}", found.error().reason);
    co_return io_error("Failed to inspect remote directory: " + found.error().reason);
  }
  if (found->is_symlink()) co_return std::unexpected(refuse_folder_link(root));
  if (!found->is_directory()) co_return invalid_input("Folder download requires a directory: " + root);
  co_return *found;
}

/// Fails for names with which a hostile server could make us write outside the folder.
SftpResult<void> check_name(const std::string& path, const std::string& name) {
  if (is_name(name)) return {};
  return invalid_input("Rejected unsafe remote path segment outside download directory: " + path);
}

Task<SftpResult<Tree>> walk_remote(Files& remote, FolderToCopy to_copy, Attributes root_attributes) {
  auto& root = to_copy.remote_path;
  Tree tree{.root = root_attributes};
  std::vector<std::string> level{""};
  auto read_folder = [&](const std::string& folder) -> Task<SftpResult<void>> {
    std::string full_path = folder.empty() ? root : child_path(root, folder);
    auto entries = co_await list_dir_guarded(remote, full_path, "collect_remote_tree");
    if (!entries) co_return leave_out(tree, to_copy, folder, std::move(entries.error()));
    std::vector<Found> links;
    for (auto& [name, attributes, owner] : *entries) {
      if (tree.folders.size() + tree.files.size() + 1 >= most_entries)
        co_return invalid_input(
            fmt::format("Folder download stopped: more than {} entries in {}", most_entries, root));
      Found found{folder.empty() ? name : child_path(folder, name), attributes};
      CO_TRY(check_name(found.path, name));
      if (attributes.is_symlink())
        links.push_back(std::move(found));
      else
        (attributes.is_directory() ? tree.folders : tree.files).push_back(std::move(found));
    }
    co_return co_await side_by_side(links, most_requests_at_once, [&](Found& link) -> Task<SftpResult<void>> {
      auto path = child_path(root, link.path);
      auto target = co_await remote.stat(path);
      if (target && target->is_regular())
        tree.files.push_back({link.path, *target});
      else if (to_copy.parts_may_fail)
        co_return leave_out(tree, to_copy, link.path, refuse_folder_link(path));
      co_return SftpResult<void>();
    });
  };
  for (size_t depth = 0; !level.empty(); ++depth) {
    if (depth > most_levels)
      co_return invalid_input(
          fmt::format("Folder download stopped: deeper than {} levels in {}", most_levels, root));
    size_t known = tree.folders.size();
    CO_TRY(co_await side_by_side(level, most_listings_at_once, read_folder));
    level.clear();
    for (auto& folder : std::span(tree.folders).subspan(known)) level.push_back(folder.path);
  }
  // If the connection is lost, fail instead of listing every folder as unreadable.
  if (!tree.unreadable.empty() && !co_await remote.stat(root))
    co_return std::unexpected(std::move(tree.unreadable.begin()->second));
  tree.sort();
  co_return tree;
}

SftpError refuse_download_link(const std::string& path) {
  return {SftpError::Kind::invalid_input, "Refusing to download through a symbolic link: " + path,
          ErrorKind::linkNotCopied};
}

/// Creates a folder unless it exists, and fails for a link. Returns whether the folder is new.
Task<SftpResult<bool>> create_download_dir(Files& local, std::string path, Attributes source) {
  auto made = co_await local.make_folder(path, {.permissions = permissions_for_copy(source)});
  if (made) co_return true;
  auto found = co_await local.lstat(path);
  if (found && found->is_symlink()) co_return std::unexpected(refuse_download_link(path));
  if (found && found->is_directory()) co_return false;
  co_return io_error(fmt::format("Failed to create local directory '{}': ", path), made.error());
}

/// Creates the folders of a tree, and returns those that didn't exist before.
Task<SftpResult<std::set<std::string>>> prepare_download_folders(const FolderToCopy& to_copy, Tree& tree) {
  Files& local = *to_copy.local;
  auto& root = to_copy.local_path;
  auto created = CO_TRY(co_await create_folders(to_copy, local, root, tree, create_download_dir));
  if (to_copy.parts_may_fail) co_return created;  // a file that would replace a link is a conflict
  for (auto& file : tree.files) {
    if (created.contains(folder_of(file.path))) continue;
    auto path = child_path(root, file.path);
    auto found = co_await local.lstat(path);
    if (found && found->is_symlink()) co_return std::unexpected(refuse_download_link(path));
  }
  co_return created;
}

}  // namespace

Task<SftpResult<FolderTransfer>> prepare_folder(std::shared_ptr<Files> remote, FolderToCopy folder) {
  Tree tree;
  std::set<std::string> created;
  if (folder.direction == TransferDirection::upload) {
    if (!folder.local) folder.local = std::make_shared<LocalFiles>();
    tree = CO_TRY(co_await walk_local(folder));
    if (folder.is_part)  // the user retries it
      co_await restore_folder(*folder.local, folder.local_path, *remote, folder.remote_path);
    created = CO_TRY(co_await create_folders(folder, *remote, folder.remote_path, tree, create_upload_dir));
  } else {
    CO_TRY(reject_parent_traversal(folder.local_path));
    auto root = CO_TRY(co_await check_download_root(*remote, folder.remote_path, folder.is_part));
    tree = CO_TRY(co_await walk_remote(*remote, folder, root));
    if (!folder.local) folder.local = std::make_shared<LocalFiles>(folder.local_path);
    co_await restore_folder(*remote, folder.remote_path, *folder.local, folder.local_path);
    created = CO_TRY(co_await prepare_download_folders(folder, tree));
  }
  auto files = to_queue(tree, created, folder);
  if (folder.direction == TransferDirection::upload)
    CO_TRY(co_await keep_apart(*remote, files, &QueuedFile::remote_path));
  else
    CO_TRY(co_await keep_apart(*folder.local, files, &QueuedFile::local_path));
  co_return FolderTransfer{describe(tree, std::move(folder)), std::move(files)};
}

SftpResult<void> reject_parent_traversal(const std::string& destination) {
  if (!has_name(destination, "..")) return {};
  return invalid_input("Rejected download destination containing parent-directory traversal: " + destination);
}

}  // namespace vostel::sessions
