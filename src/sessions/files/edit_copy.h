#pragma once

#include "base/file.h"
#include "crypto/hash.h"
#include "sessions/files/files.h"
#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// A local copy of a host's file, for programs that can only open local files. Its path is
/// FOLDER/SESSION/HOST-KEY/NAME, and only the user can read it. A hidden note beside it has the checksum of
/// the host's file: even after a crash it shows whether the copy has unsaved changes or can be deleted.
struct EditCopy {
  fs::path path;
  std::string user_id;      ///< the account whose vault has the host
  std::string remote_path;  ///< as the user opened it
  std::string real_path;    ///< the target if `remote_path` is a link, else the same
  crypto::Digest content;   ///< the checksum of the host's file, as far as is known
  Attributes on_host = {};  ///< the attributes of the host's file with this content; empty if unknown
  bool has_rival = false;   ///< someone else has changed the host's file, as far as is known
  bool as_root = false;     ///< opened with root's view of the host, so only root may upload it
};

/// Fetches a file of at most 512 MiB into a new folder. Runs on a file_strand().
Task<SftpResult<EditCopy>> fetch_edit_copy(std::shared_ptr<Files> remote, std::string remote_path,
                                           fs::path folder, std::string user_id,
                                           std::shared_ptr<Progress> progress);

/// Follows the links in a file's path, so that saving to it replaces the file. Returns the file's attributes.
Task<FileResult<Attributes>> find_real_file(std::shared_ptr<Files> remote, std::string& path);

struct HostFile {
  Attributes attributes;
  crypto::Digest content;
};
/// Looks at the file that a copy is from. Doesn't read it if it still has the known size and time.
Task<FileResult<HostFile>> look_at_host(std::shared_ptr<Files> remote, EditCopy copy);

// These functions block.
std::optional<crypto::Digest> checksum_of(const fs::path& file);  ///< nothing when it can't be read
SftpResult<void> write_note(const EditCopy& copy);
void remove_note(const fs::path& copy);  ///< leaves the copy to the user: vostel won't delete it
/// Whether the user has saved something else beside the copy, such as an exported version.
bool has_company(const fs::path& copy);
/// Whether a program that was started to open the copy may still be running. It may save it at any time.
bool is_in_use(const fs::path& copy);
void remove_edit_copy(const fs::path& copy);  ///< also removes its folder, with all that is in it

/// A copy with changes that never reached the host, or one beside which the user has saved other files.
struct UnsavedCopy {
  fs::path path;
  std::string user_id, remote_path;
  bool has_changes;  ///< of its own
};
/// Returns the folders of all copies below the folder of the sessions' folders.
std::vector<fs::path> find_copy_folders(const fs::path& folder);
/// Returns the account's copies below `folder` that clear_edit_copies() would keep.
std::vector<UnsavedCopy> find_unsaved_copies(const fs::path& folder, const std::string& user_id);
/// Removes all copies of an account, with what the user has saved beside them.
Result<void> remove_edit_copies(const fs::path& folder, const std::string& user_id);
/// Removes the copies in these folders, except those that are in use, and those with work that is nowhere
/// else. Returns the latter.
std::vector<UnsavedCopy> clear_edit_copies(const std::vector<fs::path>& copy_folders);

/// Returns the file name for the local copy of a remote path.
std::string make_local_file_name(std::string_view remote_path);

}  // namespace vostel::sessions
