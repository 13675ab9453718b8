#include "connect/connection_manager.h"

#include "base/log.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::connection_manager"};

}  // namespace

struct ConnectionManager::Question {
  std::string id, host_id;
  rt::Signal answered;
  std::optional<bool> answer = {};
  bool awaited = true;  ///< a task is still waiting for the answer
};

std::unique_ptr<PageAsker> ConnectionManager::register_connection(const ConnectInput& input,
                                                                  std::string session_id) {
  std::map<std::string, std::string> identities = input.jumpOverrideIdentityIds;
  if (input.overrideIdentityId) identities[input.hostEntryId] = *input.overrideIdentityId;
  std::unique_ptr<PageAsker> asker(new PageAsker(*this, input.connectionId.value_or(new_id()),
                                                 std::move(session_id), std::move(identities)));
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
  if (host_id.value_or(open->host_id) != open->host_id || question_id.value_or(open->id) != open->id) {
    log.warn("[ConnectionManager] confirm_fingerprint: Answer for host {} while host {} is asked about: {}",
             host_id.value_or("-"), open->host_id, connection_id);
    return fail("The fingerprint question for this host is no longer open");
  }
  auto question = std::exchange(open, nullptr);
  if (!question->awaited) {
    log.error("[ConnectionManager] confirm_fingerprint: Failed to send confirmation - receiver dropped: {}",
              connection_id);
    return fail("Failed to send fingerprint confirmation: receiver dropped");
  }
  question->answer = accept;
  question->answered.notify_all();
  log.info("[ConnectionManager] confirm_fingerprint: Confirmation sent successfully: {}", connection_id);
  return {};
}

Result<void> ConnectionManager::cancel_connection(const std::string& connection_id) {
  log.info("[ConnectionManager] cancel_connection: Cancelling connection: {}", connection_id);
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
  for (auto& [id, asker] : pending_)
    if (asker->session_id_ == session_id) asker->cancel();
}

void ConnectionManager::close() {
  for (auto& [id, asker] : std::exchange(pending_, {})) {
    log.info("[ConnectionManager] cancel_all: Cancelling connection: {}", id);
    asker->cancel();
  }
}

PageAsker::~PageAsker() {
  log.debug("[ConnectionManager] complete_connection: Completing connection: {}", id_);
  // A later attempt may be using the same id.
  auto found = manager_.pending_.find(id_);
  if (found != manager_.pending_.end() && found->second == this) manager_.pending_.erase(found);
}

Asker::Listener PageAsker::listener(const HostKeyTarget& target) const {
  return {&manager_.states_.events, target.hop ? id_ : session_id_};
}

namespace {
/// The event with a connection's progress on a route with jump hosts.
struct JumpProgress {
  std::string connectionId;
  record::Nullable<HopPosition> hop;
  std::string hostId, hostName;
  JumpStage stage;
};
BOOST_DESCRIBE_STRUCT(JumpProgress, (), (connectionId, hop, hostId, hostName, stage))

struct SecretWanted : WantedSecret {
  std::string connectionId;
};
BOOST_DESCRIBE_STRUCT(SecretWanted, (WantedSecret), (connectionId))

const desk::EventOf<JumpProgress> jump_progress("ssh-jump-progress");
const desk::EventOf<SecretWanted> secret_wanted("ssh-secret-wanted");
}  // namespace

void PageAsker::progress(const HostKeyTarget& target, JumpStage stage) {
  manager_.states_.events.emit(jump_progress(),
                               JumpProgress{id_, target.hop, target.host_id, target.host->name, stage});
}

void PageAsker::lacks(WantedSecret secret) {
  manager_.states_.events.emit(secret_wanted(), SecretWanted{std::move(secret), id_});
}

Task<PageAsker::Answer> PageAsker::ask(std::string host_id, std::function<void(const std::string&)> send) {
  log.debug("[ConnectionManager] arm_fingerprint_prompt: Connection {} asks about host {}", id_, host_id);
  auto id = std::to_string(++manager_.last_question_);
  auto question = std::make_shared<ConnectionManager::Question>(
      ConnectionManager::Question{std::move(id), std::move(host_id), rt::Signal(manager_.executor_)});
  question_ = question;
  struct Waiting {
    ConnectionManager::Question& question;
    ~Waiting() { question.awaited = false; }
  } waiting{*question};

  send(question->id);
  auto answer = [](std::shared_ptr<ConnectionManager::Question> question) -> Task<bool> {
    while (!question->answer) co_await question->answered.wait();
    co_return *question->answer;
  };
  auto accepted = co_await rt::within(manager_.answer_limit_, answer(question));
  if (!accepted) co_return Answer::none;
  co_return *accepted ? Answer::yes : Answer::no;
}

}  // namespace vostel::connect
