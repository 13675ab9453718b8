#include "connect/page_asker.h"

#include "base/log.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::connection_manager"};

/// The event with a connection's progress on a route with jump hosts.
struct JumpProgress {
  std::string connectionId;
  record::Nullable<HopPosition> hop;
  std::string hostId, hostName;
  JumpStage stage;
};
BOOST_DESCRIBE_STRUCT(JumpProgress, (), (connectionId, hop, hostId, hostName, stage))

/// A host's message to the user during sign-in.
struct HostMessage {
  std::string connectionId, hostId, hostName, message;
  /// Set if the host waits until the user presses Enter, for `ssh_confirm_fingerprint`.
  std::optional<std::string> questionId = {};
};
BOOST_DESCRIBE_STRUCT(HostMessage, (), (connectionId, hostId, hostName, message, questionId))

/// Signing in to a host failed because a secret is missing or wrong. The failed call returns after this
/// event.
struct SecretWanted : WantedSecret {
  std::string connectionId;
};
BOOST_DESCRIBE_STRUCT(SecretWanted, (WantedSecret), (connectionId))

constexpr size_t most_messages = 5;  // pages show no more

const bridge::EventOf<JumpProgress> jump_progress("ssh-jump-progress");
const bridge::EventOf<HostMessage> host_message_heard("ssh-host-message");
const bridge::EventOf<SecretWanted> secret_wanted("ssh-secret-wanted");

}  // namespace

PageAsker::~PageAsker() {
  log.debug("[ConnectionManager] complete_connection: Completing connection: {}", id_);
  // A later attempt may be using the same id.
  auto found = manager_.pending_.find(id_);
  if (found != manager_.pending_.end() && found->second == this) manager_.pending_.erase(found);
  log.debug("[ConnectionManager] complete_connection: Connection completed: {}", id_);
}

Asker::Listener PageAsker::listener(const HostKeyTarget& target) const {
  return {&manager_.states_.events, target.hop ? id_ : session_id_};
}

void PageAsker::progress(const HostKeyTarget& target, JumpStage stage) {
  messages_.clear();
  manager_.states_.events.emit(jump_progress(),
                               JumpProgress{id_, target.hop, target.host_id, target.host->name, stage});
}

void PageAsker::hears(const HostKeyTarget& target, std::string message) {
  // A message may hold a link to sign in with, which the next page must also show if the tab moves there.
  messages_.push_back(manager_.states_.events.emit_standing(
      host_message_heard(), HostMessage{id_, target.host_id, target.host->name, std::move(message)}));
  if (messages_.size() > most_messages) messages_.pop_front();
}

Task<bool> PageAsker::sends_enter(const HostKeyTarget& target, std::string message) {
  bridge::Events::Standing standing;
  co_return co_await ask(target.host_id, [&](const std::string& id) {
    standing = manager_.states_.events.emit_standing(
        host_message_heard(), HostMessage{id_, target.host_id, target.host->name, std::move(message), id});
  });
}

void PageAsker::lacks(WantedSecret secret) {
  manager_.states_.events.emit(secret_wanted(), SecretWanted{std::move(secret), id_});
}

Task<bool> PageAsker::ask(std::string host_id, std::function<void(const std::string&)> send) {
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
  while (!question->answer) co_await question->answered.wait();
  co_return *question->answer;
}

}  // namespace vostel::connect
