/*
 * Connects the commands that come from pages with the attempts they are about. pending_ maps a
 * connection id to an asker that the caller of register_connection() owns; the map holds plain
 * pointers. Answers go through the asker's open question: confirm_fingerprint() takes it out,
 * stores the answer and wakes whoever waits. Cancelling goes to the asker itself.
 */
#include "connect/connection_manager.h"

#include "base/log.h"
#include "connect/page_asker.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::connection_manager"};

}  // namespace

std::unique_ptr<PageAsker> ConnectionManager::register_connection(const ConnectInput& input,
                                                                  std::string session_id) {
  std::unique_ptr<PageAsker> asker(
      new PageAsker(*this, input.connectionId.value_or(new_id()), std::move(session_id), input));
  // Looked up by the asker's id, as that may have just been generated. A new id gives a null
  // entry, and a running attempt is cancelled before its place is taken.
  auto& place = pending_[asker->id()];
  if (place) place->cancel();
  place = asker.get();
  return asker;
}

Result<void> ConnectionManager::confirm_fingerprint(const std::string& connection_id,
                                                    const std::optional<std::string>& host_id,
                                                    const std::optional<std::string>& question_id,
                                                    bool accept) {
  log.info("[ConnectionManager] confirm_fingerprint: Connection: {}, Host: {}, Accept: {}", connection_id,
           host_id.value_or("-"), accept);
  auto found = pending_.find(connection_id);
  if (found == pending_.end()) {
    log.error("[ConnectionManager] confirm_fingerprint: Connection not found: {}", connection_id);
    return fail("Connection not found: " + connection_id);
  }
  auto& open = found->second->question_;
  if (!open) {
    log.error(
        "[ConnectionManager] confirm_fingerprint: Fingerprint confirmation already sent or not available: {}",
        connection_id);
    return fail("Fingerprint confirmation already sent or not available");
  }
  // An id that the caller leaves out counts as a match. This is checked before the question is
  // taken, so a wrong answer leaves it open.
  if (host_id.value_or(open->host_id) != open->host_id || question_id.value_or(open->id) != open->id) {
    log.warn("[ConnectionManager] confirm_fingerprint: Answer for host {} while host {} is asked about: {}",
             host_id.value_or("-"), open->host_id, connection_id);
    return fail("The fingerprint question for this host is no longer open");
  }
  // Empties the asker's own question_ through the reference, so a second answer ends in the branch
  // for those already sent.
  auto question = std::exchange(open, nullptr);
  if (!question->awaited) {
    log.error("[ConnectionManager] confirm_fingerprint: Failed to send confirmation - receiver dropped: {}",
              connection_id);
    return fail("Failed to send fingerprint confirmation: receiver dropped");
  }
  // Must be set before the notification, as the woken task reads it.
  question->answer = accept;
  question->answered.notify_all();
  log.info("[ConnectionManager] confirm_fingerprint: Confirmation sent successfully: {}", connection_id);
  return {};
}

Result<void> ConnectionManager::cancel_connection(const std::string& connection_id) {
  log.info("[ConnectionManager] cancel_connection: Cancelling connection: {}", connection_id);
  // Taken out of the map first, so cancelling the same id again reports that it isn't found.
  auto found = pending_.extract(connection_id);
  if (!found) {
    log.warn("[ConnectionManager] cancel_connection: Connection not found: {}", connection_id);
    return fail("Connection attempt not found: " + connection_id);
  }
  found.mapped()->cancel();
  log.info("[ConnectionManager] cancel_connection: Connection cancelled: {}", connection_id);
  return {};
}

void ConnectionManager::cancel_session(const std::string& session_id) {
  // cancel() must not erase entries from pending_ during this loop, as that would invalidate its
  // iterator.
  for (auto& [id, asker] : pending_)
    if (asker->session_id_ == session_id) asker->cancel();
}

void ConnectionManager::close() {
  // The loop runs over the old map while pending_ is already empty, so changes to pending_ can't
  // disturb it.
  for (auto& [id, asker] : std::exchange(pending_, {})) {
    log.info("[ConnectionManager] cancel_all: Cancelling connection: {}", id);
    asker->cancel();
  }
}

}  // namespace vostel::connect
