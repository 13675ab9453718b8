#pragma once

#include <set>

#include "account/scope.h"
#include "desk/events.h"
#include "rt/race.h"
#include "sessions/files/edit_copy.h"
#include "sessions/files/folder_watch.h"
#include "sessions/files/page_path.h"
#include "sessions/files/program.h"
#include "sessions/files/transfer_queue.h"

namespace vostel::sessions {

struct WatchInfo {
  std::string watchId, sessionId;
  PagePath remotePath, localPath, programPath;
};
BOOST_DESCRIBE_STRUCT(WatchInfo, (), (watchId, sessionId, remotePath, localPath, programPath))

/// The copies of remote files that programs of this computer work on. Pages hear of each change of a copy by
/// "sftp://file-watcher-changed" and upload it if they want to; nothing is uploaded from here. It also tells
/// whether the host's file may have been changed by somebody else meanwhile. When the program has ended they
/// hear "sftp://file-watcher-stopped".
///
/// A copy is deleted with its session, and when the vault is locked, unless its last change hasn't reached
/// the host: then it stays, and "sftp://file-watcher-kept" says where, again after each unlock until a page
/// stops that watch. Goes with the account.
class WatchedCopies {
 public:
  /// `folder` is for the copies alone.
  WatchedCopies(account::Scope& scope, const desk::Events& events, TransferQueue& transfers, FilesOf files_of,
                fs::path folder);

  /// Fetches a remote file and starts a program on the copy. A file that is open already keeps its copy, with
  /// the user's changes if there are any.
  Task<SftpResult<WatchInfo>> open_with_external(std::shared_ptr<Files> remote, std::string session_id,
                                                 std::string remote_path, std::string program);

  std::vector<WatchInfo> of_session(const std::string& session_id) const;
  std::string session_of(const std::string& watch_id) const;  ///< empty for an unknown one
  size_t count() const;

  /// Gives a copy new content, which nobody is told of. An unknown id is fine.
  Task<SftpResult<void>> write(std::string watch_id, std::string content);

  /// Ends one watch, or all of a session, and clears up. `remote` tells what has reached the host; null when
  /// it can't be asked.
  Task<> stop(std::string watch_id, std::shared_ptr<Files> remote);
  Task<> end_session(std::string session_id, std::shared_ptr<Files> remote);

  /// For a session that takes the place of a lost one.
  void take_over(const std::string& lost_session, const std::string& session_id);

  void close();

 private:
  struct Copy {
    Copy(const rt::Executor& back_end, WatchInfo info, EditCopy file)
        : info(std::move(info)),
          file(std::move(file)),
          known(this->file.content),
          ours{known},
          stop(back_end),
          programs_ended(back_end) {}
    WatchInfo info;
    EditCopy file;
    crypto::Digest known;           ///< the content that pages know of
    std::set<crypto::Digest> ours;  ///< all that pages have known of, and may have put on the host
    bool watched = false;
    int programs = 0;          ///< that work on it
    bool handed_over = false;  ///< a program gave it to another one, whose end nobody will know
    rt::Cancel stop, programs_ended;
  };
  using SharedCopy = std::shared_ptr<Copy>;

  Task<SftpResult<EditCopy>> fetch(std::shared_ptr<Files> remote, std::string session_id,
                                   std::string remote_path);
  SharedCopy find(const std::string& session_id, const std::string& remote_path) const;
  Task<SftpResult<void>> refresh(SharedCopy copy, std::shared_ptr<Files> remote);
  SftpResult<WatchInfo> start_program(SharedCopy copy, const std::string& program);
  SftpResult<void> launch(const SharedCopy& copy, const std::string& program);
  static Task<> wait_for(Program program, std::weak_ptr<Copy> weak);
  Task<> follow(SharedCopy copy, FolderWatch folder);
  Task<bool> report_changes(SharedCopy copy, FolderWatch& folder);
  Task<bool> is_ours_on_host(SharedCopy copy);
  void note_upload(const TransferJob& job, const crypto::Digest& content);
  Task<> clear_up(SharedCopy copy, std::shared_ptr<Files> remote);
  Task<> look_through(std::vector<fs::path> copy_folders, std::string user_id);
  void tell_of_unsaved(const WatchInfo& info);

  account::Scope& scope_;
  const desk::Events& events_;
  FilesOf files_of_;
  fs::path folder_;
  std::map<std::string, SharedCopy> copies_;  ///< by their watches' ids; also those whose program has ended
  struct Unsaved {
    fs::path path;
    desk::Events::Standing told;
  };
  std::map<std::string, Unsaved> unsaved_;  ///< of ended sessions, by their watches' ids
};

}  // namespace vostel::sessions
