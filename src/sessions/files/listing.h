#pragma once

#include "record/record.h"
#include "sessions/files/page_path.h"
#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// The most entries that a folder may have to be listed.
inline constexpr size_t most_listed_entries = 100'000;
/// How many folders to list at the same time. Each listing may take 64 MiB.
inline constexpr size_t most_listings_at_once = 8;

/// Returns the entries of a folder, in no particular order, or an error for the user. `operation` is for the
/// log.
Task<SftpResult<std::vector<Entry>>> list_dir_guarded(Files& files, std::string path,
                                                      std::string_view operation);

/// One line in a list of files.
struct RemoteEntry {
  PagePath name, path;
  bool isDir;  ///< false for a link, whatever it leads to
  std::optional<uint64_t> size;
  std::optional<int64_t> modified;         ///< seconds since 1970
  std::optional<std::string> permissions;  ///< as "rwxr-xr-x"
  bool isHidden;
  std::optional<uint32_t> uid;
  std::optional<std::string> owner;
  std::optional<bool> isLink;    ///< only for links
  std::optional<bool> hasSetId;  ///< only for files that have a set-user-ID or set-group-ID bit
};
BOOST_DESCRIBE_STRUCT(RemoteEntry, (),
                      (name, path, isDir, size, modified, permissions, isHidden, uid, owner, isLink,
                       hasSetId))

RemoteEntry describe_entry(std::string path, std::string name, const Attributes& attributes);

struct RemoteListing {
  PagePath path;
  std::vector<RemoteEntry> entries;  ///< folders first, each group by name
};
BOOST_DESCRIBE_STRUCT(RemoteListing, (), (path, entries))

/// Returns the entries of a folder: first folders, then files, both sorted by name.
Task<SftpResult<RemoteListing>> list_folder(std::shared_ptr<Files> files, std::string path);

/// Returns the entry at a path and follows links. Null if there is none that the user may see.
Task<SftpResult<record::Nullable<RemoteEntry>>> look_at_path(std::shared_ptr<Files> files, std::string path);

/// If `found`, which was found at `path`, is a link, sets both to what it leads to in the end. Fails if the
/// path can't be resolved.
Task<FileResult<void>> follow_links(Files& files, std::string& path, FileResult<Attributes>& found);

/// Returns the target as the link names it.
Task<SftpResult<PagePath>> read_link(std::shared_ptr<Files> files, std::string path);

}  // namespace vostel::sessions
