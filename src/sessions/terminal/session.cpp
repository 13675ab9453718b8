/*
 * Keeps a bounded history of terminal output and the table of open SSH sessions. Each account
 * switch passes a new epoch to clear(), which empties the table, and a session may enter it only
 * with the current epoch.
 */
#include "sessions/terminal/session.h"

#include "account/account_switch.h"
#include "base/log.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::session"};

}  // namespace

void OutputHistory::push(Bytes chunk) {
  bytes_ += chunk.size();
  chunks_.push_back(std::move(chunk));
  // The newest chunk stays even if it alone exceeds the limit: after a push of 9 MiB, it is the
  // only one left. bytes_ must stay the sum of the chunks' sizes.
  while (chunks_.size() > 1 && (bytes_ > most_bytes || chunks_.size() > most_chunks)) {
    bytes_ -= chunks_.front().size();
    chunks_.pop_front();
  }
}

void OutputHistory::clear() {
  chunks_.clear();
  bytes_ = 0;
}

Task<Result<void>> disconnect_session(std::shared_ptr<SshSession> session) {
  // Cancels first, so that whatever still writes to the session gives up before the wait for the
  // host begins.
  session->closed.cancel();
  co_return co_await session->host.disconnect();
}

Result<void> SshSessionManager::add_session_for_owner(uint64_t epoch, const std::string& session_id,
                                                      std::shared_ptr<SshSession> session) {
  if (epoch != epoch_) {
    log.warn("[SSH] Session {} was connected for a previous account; closing it", session_id);
    return fail("The signed-in account changed while this operation was running; its result was discarded");
  }
  if (!sessions_.try_emplace(session_id, std::move(session)).second)
    return fail(fmt::format("SSH session '{}' is already open.", session_id));
  log.info("[SessionManager] add_session_for_owner: Added SSH session {} (total: {})", session_id,
           sessions_.size());
  return {};
}

std::shared_ptr<SshSession> SshSessionManager::find(const std::string& session_id) const {
  auto found = sessions_.find(session_id);
  return found == sessions_.end() ? nullptr : found->second;
}

std::shared_ptr<SshSession> SshSessionManager::take(const std::string& session_id) {
  auto taken = sessions_.extract(session_id);
  return taken ? std::move(taken.mapped()) : nullptr;
}

void SshSessionManager::clear(uint64_t epoch) {
  // The epoch is set even when nothing is open, because a session may still be connecting: one
  // begun under epoch 3 is refused once this has set 4.
  epoch_ = epoch;
  if (sessions_.empty()) return;
  log.info("[SessionManager] close_all_for_owner: Closing {} SSH session(s) of the previous account",
           sessions_.size());
  // The exchange empties the table before any closing starts. The callback copies the id, since
  // the old entries are gone after the loop.
  for (auto& [id, session] : std::exchange(sessions_, {}))
    account::close_in_background(executor_, disconnect_session(session), [id](auto& reason) {
      log.warn("[SessionManager] close_all_for_owner: Failed to close {}: {}", id, reason);
    });
}

}  // namespace vostel::sessions
