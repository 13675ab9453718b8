#pragma once

#include <set>

#include "account/scope.h"
#include "bridge/events.h"
#include "rt/race.h"
#include "sessions/files/edit_copy.h"
#include "sessions/files/folder_watch.h"
#include "sessions/files/page_path.h"
#include "sessions/files/program.h"
#include "sessions/files/transfer_queue.h"

namespace vostel::sessions {

/// A local copy of a host's file that is open in a program on this computer.
struct WatchInfo {
  std::string watchId, sessionId;
  PagePath remotePath, localPath, programPath;
};
BOOST_DESCRIBE_STRUCT(WatchInfo, (), (watchId, sessionId, remotePath, localPath, programPath))

/// Local copies of remote files that are open in other programs. Each saved change is sent to pages as
/// "sftp://file-watcher-changed", which also says whether someone else may have changed the host's file
/// meanwhile. Uploading it is up to the page. Once the program has ended, "sftp://file-watcher-stopped"
/// follows.
///
/// A copy is deleted when its session is closed or the vault is locked, unless it has changes that the host
/// doesn't have. Then it stays, and "sftp://file-watcher-kept" says where, again after each unlock until a
/// page stops that watch. A copy that a program still has open stays until that has ended, and what it saves
/// is reported the same way. Belongs to one account and is closed with it.
class WatchedCopies {
 public:
  /// `folder` must be used for nothing but the copies.
  WatchedCopies(account::Scope& scope, const bridge::Events& events, TransferQueue& transfers,
                FilesOf files_of, fs::path folder);

  /// Fetches a remote file and opens the copy in a program. If the file is already open, its copy is used
  /// again, with the user's changes. Changes that the user has skipped uploading are moved to another copy,
  /// which is reported like one of an ended session. `as_root` says whose view `remote` is.
  Task<SftpResult<WatchInfo>> open_with_external(std::shared_ptr<Files> remote, bool as_root,
                                                 std::string session_id, std::string remote_path,
                                                 std::string program);

  /// Stops fetching a file that is being opened. open_with_external() then fails as cancelled.
  void stop_opening(const std::string& session_id, const std::string& remote_path);

  std::vector<WatchInfo> of_session(const std::string& session_id) const;
  std::string session_of(const std::string& watch_id) const;  ///< empty if unknown
  /// Whether this is the copy of a file that was opened as root. Then only root may upload it.
  bool is_roots(const std::string& session_id, const std::string& local_path) const;
  size_t count() const;

  /// Replaces the content of a copy without reporting a change. Ignores an unknown id.
  Task<SftpResult<void>> write(std::string watch_id, std::string content);

  /// Ends one watch, or all of a session, and deletes the copies unless they have unsaved changes. `remote`
  /// is used to compare them with the host's files; null if the host can't be reached.
  Task<> stop(std::string watch_id, std::shared_ptr<Files> remote);
  Task<> end_session(std::string session_id, std::shared_ptr<Files> remote);

  /// Returns the hosts' files of which this account has copies that aren't uploaded, also of a locked vault.
  Task<std::vector<PagePath>> unsaved_of(std::string user_id) const;

  /// Moves the copies of a lost session to the one that replaces it.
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
          program_ended(back_end) {}
    WatchInfo info;
    EditCopy file;
    crypto::Digest known;           ///< the last content that was reported to pages
    std::set<crypto::Digest> ours;  ///< all contents that were reported, and that pages may have uploaded
    std::optional<crypto::Digest> skipped;  ///< the content that the user chose not to upload
    bool as_root = false;                   ///< opened with root's view of the host
    bool watched = false;
    /// Programs that may have it open. One that ends at once has passed it to another one, whose end can't be
    /// noticed, and counts forever.
    int programs = 0;
    rt::Cancel stop;
    rt::Signal program_ended;
  };
  using SharedCopy = std::shared_ptr<Copy>;

  Task<SftpResult<EditCopy>> fetch(std::shared_ptr<Files> remote, std::string session_id,
                                   std::string remote_path, rt::Cancel stop);
  SharedCopy find(const std::string& session_id, const std::string& remote_path) const;
  Task<SftpResult<void>> refresh(SharedCopy copy, std::shared_ptr<Files> remote, rt::Cancel stop);
  SftpResult<WatchInfo> start_program(SharedCopy copy, const std::string& program);
  SftpResult<void> launch(const SharedCopy& copy, const std::string& program);
  static Task<> wait_for(Program program, std::weak_ptr<Copy> weak, fs::path folder);
  Task<> follow(SharedCopy copy, FolderWatch folder);
  Task<> report_changes(SharedCopy copy, FolderWatch& folder);
  Task<bool> is_ours_on_host(SharedCopy copy);
  void note_upload(const TransferJob& job, const Copied* copied);
  Task<> clear_up(SharedCopy copy, std::shared_ptr<Files> remote);
  Task<> report_late_save(WatchInfo info, EditCopy file);
  Task<> look_through(std::string user_id);
  void tell_of_unsaved(const WatchInfo& info, bool has_changes);

  account::Scope& scope_;
  const bridge::Events& events_;
  FilesOf files_of_;
  fs::path folder_;
  std::map<std::string, SharedCopy> copies_;  ///< by watch id, including those whose program has ended
  std::map<std::pair<std::string, std::string>, rt::Cancel> opening_;  ///< by session id and remote path
  struct Unsaved {
    fs::path path;
    bridge::Events::Standing told;
  };
  std::map<std::string, Unsaved> unsaved_;  ///< of ended sessions, by watch id
  rt::Cancel closed_{scope_.back_end()};
};

}  // namespace vostel::sessions
