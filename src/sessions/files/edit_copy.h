#pragma once

#include "base/file.h"
#include "crypto/hash.h"
#include "sessions/files/files.h"
#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// A file of a host as a copy on this computer, for programs that know only files: FOLDER/SESSION/KEY/NAME,
/// where nobody else can read it. A hidden note beside it says what the host has, so that a copy with unsaved
/// changes can be told from one that can go, even after a crash.
struct EditCopy {
  fs::path path;
  std::string user_id;      ///< whose vault the host is in
  std::string remote_path;  ///< as the user opened it
  std::string real_path;    ///< the file that this leads to if it's a link, else the same
  crypto::Digest content;   ///< what the host has, as far as is known
  Attributes on_host = {};  ///< the host's file when it was fetched
};

/// Fetches a file of at most 512 MiB. Runs on a file_strand().
Task<SftpResult<EditCopy>> fetch_edit_copy(std::shared_ptr<Files> remote, std::string remote_path,
                                           fs::path session_folder, std::string user_id);

// These block.
std::optional<crypto::Digest> checksum_of(const fs::path& file);  ///< nothing when it can't be read
SftpResult<void> write_note(const EditCopy& copy);
void remove_note(const fs::path& copy);       ///< for a copy that is the user's own from now on
void remove_edit_copy(const fs::path& copy);  ///< and the folders that are empty then

/// A copy with changes that never reached the host.
struct UnsavedCopy {
  fs::path path;
  std::string user_id, remote_path;
};
/// Removes the copies in these folders unless they are unsaved, and returns those.
std::vector<UnsavedCopy> clear_edit_copies(const std::vector<fs::path>& copy_folders);

/// What the copy of a remote path is called here.
std::string make_local_file_name(std::string_view remote_path);

}  // namespace vostel::sessions
