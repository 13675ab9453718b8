#pragma once

#include "account/scope.h"
#include "bridge/events.h"
#include "rt/bell.h"
#include "rt/race.h"
#include "sessions/files/edit_copy.h"
#include "sessions/files/folder_watch.h"
#include "sessions/files/page_path.h"
#include "sessions/files/program.h"
#include "sessions/files/transfer_queue.h"

namespace vostel::sessions {

// What happens with a copy, and what pages say about it, follows from its state alone. After each event,
// WatchedCopies::decide() finds the state from what is known:
//
// | state     | what is known                                 | next event: next state                 |
// |-----------|-----------------------------------------------|----------------------------------------|
// | same      | the host's file has what was saved last       | a save: changed                        |
// | changed   | it lacks that, so pages are asked to upload   | an upload begins: uploading            |
// | away      | the same, but the host can't be reached       | a page has reconnected: changed        |
// | uploading | an upload is under way                        | it completes: same; otherwise: left    |
// | conflict  | someone else has changed the host's file, too | the user's answer: uploading, left     |
// | left      | the upload was skipped or stopped, or failed  | a save: changed; a retry: uploading    |

/// How an edited copy and its host's file differ.
enum class CopyState { same, changed, away, uploading, conflict, left };
BOOST_DESCRIBE_ENUM(CopyState, same, changed, away, uploading, conflict, left)

/// A local copy of a host's file that is open in a program on this computer.
struct WatchInfo {
  std::string watchId, sessionId;
  PagePath remotePath, localPath, programPath;
  CopyState state = CopyState::same;
};
BOOST_DESCRIBE_STRUCT(WatchInfo, (), (watchId, sessionId, remotePath, localPath, programPath, state))

/// Local copies of remote files that are open in other programs. Each saved change is sent to pages as
/// "sftp://file-watcher-changed". Uploading it is up to the page. Once the program has ended,
/// "sftp://file-watcher-stopped" follows.
///
/// A copy is deleted when its session is closed or the vault is locked, unless it has changes that the host
/// doesn't have. Then it stays, and "sftp://file-watcher-kept" says where, again after each unlock until a
/// page stops that watch. A copy that a program still has open stays until that has ended, and what it saves
/// is reported the same way. Belongs to one account and is closed with it.
class WatchedCopies {
 public:
  /// `files_of` returns null for a host that can't be reached. `folder` must be used for nothing but the
  /// copies.
  WatchedCopies(account::Scope& scope, const bridge::Events& events, TransferQueue& transfers,
                FilesOf files_of, fs::path folder);

  /// A host's file, as a page shows it.
  struct Opened {
    std::shared_ptr<Files> remote;
    bool as_root;  ///< whether `remote` is root's view
    std::string session_id, host_name, path;
  };
  /// Fetches a remote file and opens the copy in a program. If the file is already open, its copy is used
  /// again, with the user's changes, unless the user has chosen to leave the host's version there.
  Task<SftpResult<WatchInfo>> open_with_external(Opened file, std::string program);

  /// Stops fetching a file that is being opened. open_with_external() then fails as cancelled.
  void stop_opening(const std::string& session_id, const std::string& remote_path);

  std::vector<WatchInfo> of_session(const std::string& session_id) const;
  /// Returns the copy that an upload with these paths brings back to its host, if it is one. Its file may
  /// have another name by now. While it's being renamed, waits.
  Task<std::optional<EditCopy>> find_edited(std::string session, std::string here, std::string there) const;
  size_t count() const;

  /// Replaces the content of a copy without reporting a change. Ignores an unknown id.
  Task<SftpResult<void>> write(std::string watch_id, std::string content);

  /// Carries out `rename`, which renames a file or folder on the host of these sessions. Copies of files
  /// there are uploaded to their new paths from then on.
  Task<Result<void>> follow_rename(std::vector<std::string> sessions, std::string from, std::string to,
                                   Task<Result<void>> rename);

  /// Ends one watch, or all of a session, and deletes the copies unless they have unsaved changes.
  Task<> stop(std::string watch_id);
  Task<> end_session(std::string session_id);

  /// Returns the hosts' files of which this account has copies that aren't uploaded, also of a locked vault.
  Task<std::vector<PagePath>> unsaved_of(std::string user_id) const;

  void reconnected(const std::string& session_id);

  void close();

 private:
  struct Copy {
    WatchInfo info;
    EditCopy file;
    rt::Cancel stop;
    crypto::Digest here = file.content;        ///< the content that was saved last
    std::optional<crypto::Digest> asked = {};  ///< the content that pages were last asked to upload
    bridge::Events::Standing question = {};    ///< asks them until the upload begins
    std::string job = {};                      ///< the last upload
    std::string former_path = {};          ///< from before it was renamed last, as pages may still know it
    bool is_moving = false;                ///< it's just being renamed
    std::optional<JobStatus> upload = {};  ///< its status; none until the content `asked` for is on its way
    bool watched = false;
    /// Programs that may have it open. One that ends at once has passed it to another one, whose end can't be
    /// noticed, and counts forever.
    int programs = 0;
    rt::Bell news = {};  ///< rings when something in this struct has changed

    /// Whether the host's file has what was saved last.
    bool is_same() const { return here == file.content && !file.has_rival; }
    /// Whether pages must still be asked to upload that.
    bool has_news() const { return !is_same() && here != asked; }
    bool is_uploading() const { return upload && !is_finished(*upload); }
  };
  using SharedCopy = std::shared_ptr<Copy>;

  Task<SftpResult<EditCopy>> fetch(const Opened& file, rt::Cancel stop);
  Task<SftpResult<void>> refresh(SharedCopy copy, const Opened& file, rt::Cancel stop);
  SftpResult<WatchInfo> start_program(SharedCopy copy, const std::string& program);
  static Task<> wait_for(Program program, std::weak_ptr<Copy> weak, fs::path folder);
  void decide(Copy& copy);
  Task<> follow(SharedCopy copy, FolderWatch folder);
  Task<> ask_for_upload(SharedCopy copy);
  void note_upload(const TransferJob& job, const Copied* copied);
  Task<> look_after_upload(SharedCopy copy, uint64_t size);
  Task<> clear_up(SharedCopy copy);
  Task<bool> remove(WatchInfo info);
  Task<> wait_for_late_save(WatchInfo info);
  Task<> look_through(std::string user_id);
  void tell_of_unsaved(const WatchInfo& info, bool has_changes);

  account::Scope& scope_;
  const bridge::Events& events_;
  TransferQueue& transfers_;
  FilesOf files_of_;
  fs::path folder_;
  std::map<std::string, SharedCopy> copies_;  ///< by watch id, including those whose program has ended
  std::map<std::string, std::map<std::string, rt::Cancel>> opening_;  ///< by session id and remote path
  struct Unsaved {
    fs::path path;
    bridge::Events::Standing told;
  };
  std::map<std::string, Unsaved> unsaved_;  ///< of ended sessions, by watch id
  rt::Cancel closed_{scope_.back_end()};
};

}  // namespace vostel::sessions
