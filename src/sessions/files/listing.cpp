/*
 * Lists folders and describes single paths for pages, on top of the Files interface. list_folder()
 * gets its entries through list_dir_guarded(), which bounds their time and number, and converts
 * them with describe_entry(), as look_at_path() does for one path. follow_links() stands apart: it
 * takes a path through its links and leaves the end in its arguments.
 */
#include "sessions/files/listing.h"

#include "base/file.h"
#include "base/log.h"
#include "rt/race.h"
#include "sessions/files/names.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

constexpr std::chrono::seconds longest_listing{300};

std::string permission_text(uint32_t mode) {
  std::string text = "rwxrwxrwx";
  // The mask moves from the owner's read bit to the others' execute bit. For 0644, i = 2 tests
  // 0100, which is clear, and the result is "rw-r--r--". Higher bits have no effect.
  for (size_t i = 0; i < text.size(); ++i)
    if (!(mode & (0400u >> i))) text[i] = '-';
  return text;
}

}  // namespace

Task<SftpResult<std::vector<Entry>>> list_dir_guarded(Files& files, std::string path,
                                                      std::string_view operation) {
  // There are two layers: the outer one is empty after a timeout, the inner one holds the entries
  // or the failure.
  auto entries = co_await rt::within(longest_listing, files.list(path));
  if (!entries) {
    log.warn("[SFTP] {}: directory listing timed out", operation);
    co_return io_error(
        fmt::format("Listing the folder {} took longer than {} seconds.", path, longest_listing.count()));
  }
  // Either the list came back too long, or the Files object gave up on it by itself.
  bool too_large = *entries ? (*entries)->size() > most_listed_entries
                            : entries->error().kind == FileFailure::Kind::too_large;
  if (too_large) {
    log.warn("[SFTP] {}: directory listing too large, stopped", operation);
    co_return invalid_input(
        fmt::format("The folder {} is too large to list: more than {} entries.", path, most_listed_entries));
  }
  if (!*entries) {
    log.error("[SFTP] {}: Failed to read directory: {}", operation, entries->error().reason);
    co_return io_error("Failed to read directory: ", entries->error());
  }
  co_return std::move(**entries);
}

RemoteEntry describe_entry(std::string path, std::string name, const Attributes& attributes) {
  RemoteEntry entry{.name = {std::move(name)}, .path = {std::move(path)}};
  entry.isDir = attributes.is_directory();
  entry.isHidden = entry.name.bytes.starts_with('.');
  if (!entry.isDir) entry.size = attributes.size.value_or(0);
  if (attributes.times) entry.modified = attributes.times->modified;
  if (attributes.permissions) entry.permissions = permission_text(*attributes.permissions);
  if (attributes.owner) entry.uid = attributes.owner->uid;
  if (attributes.is_symlink()) entry.isLink = true;
  // Tests the set-user-ID and set-group-ID bits: 04755 & 06000 is 04000, so such a file is marked.
  if (attributes.is_regular() && *attributes.permissions & 06000) entry.hasSetId = true;
  return entry;
}

Task<SftpResult<RemoteListing>> list_folder(std::shared_ptr<Files> files, std::string path) {
  // If this fails, the path stays as given, and the listing itself reports what is wrong.
  if (auto real = co_await files->real_path(path)) path = std::move(*real);
  auto found = CO_TRY(co_await list_dir_guarded(*files, path, "list_dir"));
  // Must come before child_path(), so that no rejected name becomes part of a path.
  std::erase_if(found, [](auto& entry) { return !is_name(entry.name); });
  // The returned range starts where the folders end. Each part is sorted by itself, which keeps
  // folders first.
  auto others = std::ranges::partition(found, [](auto& entry) { return entry.attributes.is_directory(); });
  for (auto group : {std::span(found.begin(), others.begin()), std::span(others.begin(), others.end())})
    sort_by_name(group, [](auto& entry) -> std::string_view { return entry.name; });

  RemoteListing listing{{path}, {}};
  listing.entries.reserve(found.size());
  for (auto& entry : found) {
    auto entry_path = child_path(path, entry.name);
    auto& line = listing.entries.emplace_back(
        describe_entry(std::move(entry_path), std::move(entry.name), entry.attributes));
    line.owner = std::move(entry.owner);
  }
  co_return listing;
}

Task<SftpResult<record::Nullable<RemoteEntry>>> look_at_path(std::shared_ptr<Files> files, std::string path) {
  using Kind = FileFailure::Kind;
  auto attributes = co_await files->stat(path);
  if (attributes) {
    std::string name(name_of(path));
    co_return describe_entry(std::move(path), std::move(name), *attributes);
  }
  auto kind = attributes.error().kind;
  // Both give null instead of an error. Other failures, such as a timeout, don't tell whether the
  // file is there, so they are passed on.
  if (kind == Kind::absent || kind == Kind::refused) co_return record::Nullable<RemoteEntry>();
  co_return std::unexpected(SftpError(attributes.error()));
}

// `found` must be what lstat() gave for `path`; both are updated together. Success only means that
// no link is left to follow: `found` may still hold a failure from lstat().
Task<FileResult<void>> follow_links(Files& files, std::string& path, FileResult<Attributes>& found) {
  constexpr int most_links = 40;  // as in Linux
  for (int links = 0; found && found->is_symlink(); ++links) {
    if (links == 0) {
      path = CO_TRY(co_await files.real_path(path));
    } else {  // this server only tidies paths
      if (links == most_links || !files.may_follow(*found))
        co_return other_failure("vostel does not follow this link: " + path);
      // A relative target starts at the link's folder, and an absolute one replaces it: for a link
      // /a/b, "c" leads to /a/c and "/x" to /x.
      path = fs::path(path).parent_path() / CO_TRY(co_await files.read_link(path));
    }
    found = co_await files.lstat(path);
  }
  co_return FileResult<void>();
}

Task<SftpResult<PagePath>> read_link(std::shared_ptr<Files> files, std::string path) {
  co_return PagePath{CO_TRY(co_await files->read_link(std::move(path)))};
}

}  // namespace vostel::sessions
