#pragma once

#include "base/file.h"
#include "crypto/hash.h"
#include "sessions/files/files.h"
#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// A file of a host as a copy on this computer, for programs that know only files: FOLDER/SESSION/KEY/NAME,
/// where nobody else can read it. The key begins with the checksum of what was copied, so that even after a
/// crash an edited copy can be told from one that nobody needs.
struct EditCopy {
  fs::path path;
  crypto::Digest content;   ///< when it was made
  Attributes on_host = {};  ///< the host's file then
};

/// Fetches a file of at most 512 MiB. Runs on a file_strand().
Task<SftpResult<EditCopy>> fetch_edit_copy(std::shared_ptr<Files> remote, std::string remote_path,
                                           fs::path session_folder);

// These block.
std::optional<crypto::Digest> checksum_of(const fs::path& file);  ///< nothing when it can't be read
void remove_edit_copy(const fs::path& copy);                      ///< and the folders that are empty then
/// Removes what a crash left behind in the folders of sessions, unless somebody has edited it.
void clear_edit_copies(const std::vector<fs::path>& session_folders);

/// What the copy of a remote path is called here.
std::string make_local_file_name(std::string_view remote_path);

}  // namespace vostel::sessions
