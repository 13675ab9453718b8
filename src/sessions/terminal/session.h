#pragma once

#include <deque>
#include <unordered_map>

#include "connect/route.h"
#include "sessions/terminal/end_reason.h"

namespace vostel::sessions {

/// The last output of a terminal, in the pieces in which it came.
class OutputHistory {
 public:
  static constexpr size_t most_bytes = 8 << 20, most_chunks = 10'000;

  /// Takes a piece, and drops the oldest ones that are too much. The newest always stays.
  void push(Bytes chunk);
  const std::deque<Bytes>& chunks() const { return chunks_; }
  void clear();

 private:
  std::deque<Bytes> chunks_;
  size_t bytes_ = 0;
};

/// A terminal on a host.
struct SshSession {
  SshSession(const rt::Executor& back_end, connect::HostConnection host,
             std::unique_ptr<wire::ssh::Channel> shell)
      : host(std::move(host)), shell(std::move(shell)), closed(back_end) {}

  connect::HostConnection host;
  std::unique_ptr<wire::ssh::Channel> shell;
  OutputHistory history;
  rt::Cancel closed;  ///< thrown when this side ends the session: what still writes to it gives up
};

/// Ends a session: throws `closed` and takes leave of the host, for at most 5 seconds.
Task<Result<void>> disconnect_session(std::shared_ptr<SshSession> session);

/// The terminals that are open. Used on the back end's thread.
class SshSessionManager {
 public:
  explicit SshSessionManager(const rt::Executor& back_end) : executor_(back_end) {}

  /// Keeps a session that was connected for the account of `epoch`. Fails when the account has changed since,
  /// or when the id is in use.
  Result<void> add_session_for_owner(uint64_t epoch, const std::string& session_id,
                                     std::shared_ptr<SshSession> session);

  /// Null when there is none.
  std::shared_ptr<SshSession> find(const std::string& session_id) const;
  /// Takes it out; null when there was none.
  std::shared_ptr<SshSession> take(const std::string& session_id);
  size_t size() const { return sessions_.size(); }

  /// For the account switch: closes all sessions in the background, side by side.
  void clear(uint64_t epoch);
  uint64_t epoch() const { return epoch_; }

 private:
  rt::Executor executor_;
  uint64_t epoch_ = 0;
  std::unordered_map<std::string, std::shared_ptr<SshSession>> sessions_;
};

}  // namespace vostel::sessions
