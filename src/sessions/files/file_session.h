#pragma once

#include "connect/connections.h"
#include "connect/elevation.h"
#include "connect/program_room.h"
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

/// A host's files, as a page works with them.
class FileSession final : public Session {
 public:
  struct Parts {
    std::shared_ptr<connect::Connection> connection;
    std::shared_ptr<wire::sftp::Client> client;
    SftpSessionState state;
    std::string folder;  ///< where the page begins
  };
  /// Makes a server's files safe to work with for root.
  using ForRoot =
      std::function<std::shared_ptr<Files>(std::shared_ptr<Files>, std::shared_ptr<wire::sftp::Client>)>;
  FileSession(const rt::Executor& back_end, connect::Connections& connections, Parts parts,
              const ForRoot& for_root);

  const SftpSessionState& state() const { return parts_.state; }
  const std::shared_ptr<Files>& files() const { return root_ ? root_->files : files_; }
  /// Whether the host can still be asked, as far as this side knows.
  bool is_connected() const;
  /// Waits until it can't. Doesn't hold the session, which stays open until somebody closes it.
  Task<> lost() const { return parts_.client->ended(); }
  std::string why_lost() const;  ///< a sentence for the user
  /// Null once it has ended.
  const std::shared_ptr<connect::Connection>& connection() const { return parts_.connection; }
  /// Finds room for programs on the host.
  connect::ProgramRoom& programs() { return programs_; }

  /// Shows root's view of the host in place of the user's own, until it is told to go back.
  void show_as_root(connect::RootAccess access, std::shared_ptr<Files> files);
  void show_as_user();
  /// How root was reached; null while the user's own view is shown, also for one who signed in as root.
  const connect::RootAccess* root_access() const { return root_ ? &root_->access : nullptr; }
  /// For who changes the view.
  rt::Mutex& view_mutex() { return view_mutex_; }

  /// Where its page stands. Only the page goes by it.
  std::string& current_directory() { return parts_.folder; }

  void close() override;
  /// Closes it, and takes leave of the host unless somebody else uses the connection too.
  Task<> disconnect();

 private:
  struct Root {
    connect::RootAccess access;
    std::shared_ptr<Files> files;
  };

  Parts parts_;
  connect::ProgramRoom programs_;
  std::shared_ptr<Files> files_;
  std::optional<Root> root_;
  rt::Mutex view_mutex_;
};

/// Finds a session's files as they are to be used now; null when there is no such session.
FilesOf files_of(const Sessions& sessions);

/// What the transfer queue needs of the other states.
TransferQueue::Surroundings around_transfers(account::Scope& scope, const desk::Events& events,
                                             const Sessions& sessions);

/// Opens the file sessions of an account and ends them. A session uses the connection of a terminal on the
/// same host where it may: then nobody signs in again.
class FileSessions {
 public:
  FileSessions(account::Scope& scope, Sessions& sessions, connect::Connections& connections,
               TransferQueue& transfers, FileSession::ForRoot for_root)
      : scope_(scope),
        sessions_(sessions),
        connections_(connections),
        transfers_(transfers),
        for_root_(std::move(for_root)) {}

  /// Who follows how they fare. For one who lives as long as this.
  struct Watcher {
    std::function<void(const SftpSessionState& state)> began = [](auto&) {};
    /// Nobody here has ended it.
    std::function<void(const std::string& session_id, const Error& why)> lost = [](auto&, auto&) {};
    /// There never was one.
    std::function<void(const std::string& session_id, const Error& why)> failed = [](auto&, auto&) {};
  };
  void watch(Watcher watcher) { watcher_ = std::move(watcher); }
  /// A session couldn't be opened: `why` is what its page hears.
  void note_failure(const std::string& session_id, const Error& why) const {
    watcher_.failed(session_id, why);
  }

  struct Wish : connect::ConnectInput {
    std::optional<std::string> sessionId;          ///< a new one unless given
    std::optional<std::string> terminalSessionId;  ///< the terminal in whose folder to begin
  };
  Task<SftpResult<SftpSessionState>> open(Place place, connect::Asker& asker, vault::SharedHost host,
                                          Wish wish);

  SftpResult<std::shared_ptr<FileSession>> find(const std::string& id) const;
  /// Those on the same host and as the same user that have lost their line.
  std::vector<std::string> lost_like(const std::string& id) const;
  size_t count() const { return sessions_.all<FileSession>().size(); }

  /// Ends a session with its transfers and the copies of its files.
  Task<SftpResult<void>> end(std::string id, WatchedCopies& copies);

  void close() { places_.clear(); }

 private:
  std::shared_ptr<connect::Connection> shared_connection(const Wish& wish) const;
  Task<SftpResult<FileSession::Parts>> start(connect::Asker& asker, const Wish& wish);
  Task<> follow(std::weak_ptr<FileSession> session, Task<> lost);

  account::Scope& scope_;
  Sessions& sessions_;
  connect::Connections& connections_;
  TransferQueue& transfers_;
  FileSession::ForRoot for_root_;
  std::map<std::string, Place> places_;
  Watcher watcher_;
};
BOOST_DESCRIBE_STRUCT(FileSessions::Wish, (connect::ConnectInput), (sessionId, terminalSessionId))

}  // namespace vostel::sessions
