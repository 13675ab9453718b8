#pragma once

#include "connect/connector.h"
#include "connect/programs/program_room.h"
#include "connect/programs/root_access.h"
#include "platform/network_watch.h"
#include "rt/file_threads.h"
#include "rt/mutex.h"
#include "sessions/files/page_path.h"
#include "sessions/files/remote_files.h"
#include "sessions/files/transfer_queue.h"
#include "sessions/session.h"

namespace vostel::sessions {

class WatchedCopies;

enum class PrivilegeMode { standard, elevated };
BOOST_DESCRIBE_ENUM(PrivilegeMode, standard, elevated)

/// What a page needs to know of a file session.
struct SftpSessionState {
  std::string sessionId;
  PagePath remoteHome;
  std::string hostname, username;
  uint16_t port;
  PrivilegeMode privilegeMode;  ///< elevated for a root login
  std::optional<std::string> elevatedVia;
};
BOOST_DESCRIBE_STRUCT(SftpSessionState, (),
                      (sessionId, remoteHome, hostname, username, port, privilegeMode, elevatedVia))

/// A session in which a page works with a host's files.
class FileSession final : public Session {
 public:
  struct Parts {
    std::shared_ptr<connect::Connection> connection;
    std::shared_ptr<wire::sftp::Client> client;
    SftpSessionState state;
    std::string folder;  ///< the first folder that the page shows
  };
  /// Wraps a host's files so that root can change them safely; see files_for_root().
  using ForRoot =
      std::function<std::shared_ptr<Files>(std::shared_ptr<Files>, std::shared_ptr<wire::sftp::Client>)>;
  FileSession(account::Scope& scope, connect::Connector& connector, Parts parts, const ForRoot& for_root);

  const SftpSessionState& state() const { return parts_.state; }
  std::shared_ptr<Files> files() const { return root_ ? root_->files : files_; }
  /// Returns the files as root or as the signed-in user sees them. Null if the session doesn't show root's
  /// view.
  std::shared_ptr<Files> files_as(bool root) const {
    if (!root) return files_;
    return root_ ? root_->files : nullptr;
  }
  /// Whether the connection to the host is open, as far as is known.
  bool is_connected() const;
  /// Ends when the connection is lost. Doesn't keep the session alive or close it.
  Task<> lost() { return lost_.track(parts_.client->ended()); }
  std::string why_lost() const;  ///< a sentence for the user
  /// Null once the session has ended. Ask again after a wait.
  std::shared_ptr<connect::Connection> connection() const { return parts_.connection; }
  /// Runs programs on the host, over further connections where the server limits the channels of one.
  connect::ProgramRoom& programs() { return *programs_; }
  /// Copies attributes of the host's files, as root or as the signed-in user.
  std::shared_ptr<HostAttributes> attributes(std::optional<connect::RootAccess> root = {}) const {
    return std::make_shared<HostAttributes>(scope_, programs_, std::move(root));
  }

  /// Switches the session to root's view of the host, until show_as_user() is called.
  void show_as_root(connect::RootAccess access, std::shared_ptr<Files> files);
  void show_as_user();
  /// How the session became root. Null while it shows the user's own view, also when the user signed in as
  /// root.
  const connect::RootAccess* root_access() const { return root_ ? &root_->access : nullptr; }
  /// Lock this before changing the view.
  rt::Mutex& view_mutex() { return view_mutex_; }

  /// Runs a deletion until it has ended or stop_deleting() is called.
  Task<SftpResult<void>> run_deletion(Task<SftpResult<void>> deletion);
  bool is_deleting() const { return deletions_.use_count() > 1; }
  void stop_deleting();

  /// The folder that the page shows. Only the page uses it.
  std::string& current_directory() { return parts_.folder; }

  void close() override;
  /// Closes the session, and its connection too unless something else uses that.
  Task<> disconnect();

 private:
  struct Root {
    connect::RootAccess access;
    std::shared_ptr<Files> files;
  };

  account::Scope& scope_;
  Parts parts_;
  std::shared_ptr<connect::ProgramRoom> programs_;
  std::shared_ptr<Files> files_;
  std::optional<Root> root_;
  rt::Mutex view_mutex_;
  std::shared_ptr<rt::Cancel> deletions_;  ///< shared by those that are running
  rt::Abandonable lost_;
};

/// Returns a function that finds a session's files in their current view, or null unless the session is
/// connected.
FilesOf files_of(const Sessions& sessions);

/// What the transfer queue needs of the other states.
TransferQueue::Surroundings around_transfers(account::Scope& scope, const bridge::Events& events,
                                             const Sessions& sessions);

struct SftpOpenSessionInput : connect::ConnectInput {
  std::optional<std::string> sessionId;          ///< of a lost session to connect again; else a new one
  std::optional<std::string> terminalSessionId;  ///< the terminal whose working folder to show first
  std::optional<std::string> besideSessionId;    ///< the file session whose connection to share
};
BOOST_DESCRIBE_STRUCT(SftpOpenSessionInput, (connect::ConnectInput),
                      (sessionId, terminalSessionId, besideSessionId))

/// Opens and ends the file sessions of an account. Where possible, a session shares the connection of a
/// terminal on the same host, so that the user doesn't sign in again.
class FileSessions {
 public:
  FileSessions(account::Scope& scope, Sessions& sessions, connect::Connector& connector,
               const platform::NetworkWatch& network, TransferQueue& transfers, FileSession::ForRoot for_root)
      : scope_(scope),
        sessions_(sessions),
        connector_(connector),
        network_(network),
        transfers_(transfers),
        for_root_(std::move(for_root)) {}

  /// Callbacks for the state of sessions. What they use must outlive this object.
  struct Watcher {
    std::function<void(const SftpSessionState& state, const connect::Server& server)> began = [](auto&...) {};
    /// The host has stopped to respond, or responds again.
    std::function<void(const std::string& session_id, bool silent)> silent = [](auto&, bool) {};
    /// The connection was lost, not closed on this side.
    std::function<void(const std::string& session_id, const Error& why)> lost = [](auto&, auto&) {};
    /// The session couldn't be opened.
    std::function<void(const std::string& session_id, const Error& why)> failed = [](auto&, auto&) {};
  };
  void watch(Watcher watcher) { watcher_ = std::move(watcher); }
  /// Reports that a session couldn't be opened. `why` is the error that its page gets.
  void note_failure(const std::string& session_id, const Error& why) const {
    watcher_.failed(session_id, why);
  }

  /// Opens a session, or connects a lost one again. That keeps its id, and its transfers and the local copies
  /// of its files go on, unless the host is another server now.
  Task<SftpResult<SftpSessionState>> open(std::string id, connect::Asker& asker, vault::SharedHost host,
                                          SftpOpenSessionInput input, WatchedCopies& copies);
  /// Runs `open`, which opens a session. While another pane does the same, waits for its result instead.
  Task<Result<SftpSessionState>> open_once(std::string id, Task<Result<SftpSessionState>> open);

  SftpResult<std::shared_ptr<FileSession>> find(const std::string& id) const;
  /// Returns the ids of the sessions with the same host, host key and user.
  std::vector<std::string> like(const std::string& id) const;
  size_t count() const { return sessions_.all<FileSession>().size(); }

  /// Ends a session, its transfers and the local copies of its files.
  Task<SftpResult<void>> end(std::string id, WatchedCopies& copies);

  void close();

 private:
  struct Opening {  ///< whose result several panes may wait for
    rt::Signal ended;
    std::optional<Result<SftpSessionState>> result = {};
  };

  std::shared_ptr<connect::Connection> shared_connection(const SftpOpenSessionInput& input) const;
  Task<SftpResult<FileSession::Parts>> begin(connect::Asker& asker, const SftpOpenSessionInput& input);
  Task<SftpResult<FileSession::Parts>> start(connect::Asker& asker, const SftpOpenSessionInput& input);
  Task<> follow(std::string id, std::weak_ptr<FileSession> session, Task<> lost);
  /// Checks after a change of the network whether the host still responds.
  Task<> watch_host(const std::string& id, std::weak_ptr<FileSession> session) const;

  account::Scope& scope_;
  Sessions& sessions_;
  connect::Connector& connector_;
  const platform::NetworkWatch& network_;
  TransferQueue& transfers_;
  FileSession::ForRoot for_root_;
  std::map<std::string, ReservedId> reserved_ids_;
  std::map<std::string, std::shared_ptr<Opening>> opening_;
  Watcher watcher_;
};

}  // namespace vostel::sessions
