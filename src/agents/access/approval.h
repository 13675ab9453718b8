#pragma once

#include "agents/access/activity.h"
#include "agents/rules/decision.h"
#include "base/random.h"

namespace vostel::agents {

/// A call that has no response yet. Its client has chosen the id, so other clients with the same access key
/// may use it at the same time.
struct OpenCall {
  std::string agent_id, id;
  std::string request_id = {};  ///< of the parked request that it waits for
};

/// A caller with an access key.
struct Agent {
  std::string id, name;  ///< of the access key
  std::weak_ptr<OpenCall> call = {};
};

/// `hostKey` precedes `sudoPassword` if the user hasn't confirmed the host's key on this device.
enum class ApprovalKind { command, terminalInput, writeFile, sudoPassword, hostKey };
BOOST_DESCRIBE_ENUM(ApprovalKind, command, terminalInput, writeFile, sudoPassword, hostKey)
enum class ApprovalAnswer { once, always, deny };
BOOST_DESCRIBE_ENUM(ApprovalAnswer, once, always, deny)

/// A request to the user. Texts from agents name invisible characters, as in "ls⟨U+200B⟩".
struct Approval {
  std::string id, agentId, agentName, hostId, hostName;
  ApprovalKind kind = ApprovalKind::command;
  std::string detail;                     ///< the command, the terminal's input, the path, or the host key
  std::optional<std::string> terminalId;  ///< the terminal for the input
  std::optional<std::vector<uint32_t>> keys;  ///< where the symbols of keys begin in the input, as in "^U"
  std::optional<bool> asRoot;                 ///< only when true
  std::optional<ActivityKind> action;         ///< the action for which sudo needs a password
  std::optional<std::string> username;        ///< the user whose password that is
  std::optional<bool> wrongPassword;          ///< only when true: the previous password was wrong
  std::optional<std::string> preview;         ///< the beginning of what would be written
  std::optional<uint64_t> size;
  std::optional<bool> append;       ///< only when true: the content is added to the file
  std::optional<std::string> rule;  ///< the rule that "always" adds
  std::optional<ApprovalReason> reason;
  /// Only when true: the terminal doesn't show that a shell waits for the input. If no program reads it, the
  /// shell runs it later.
  std::optional<bool> noPrompt;
  /// What the terminal's line shows around the place for the input.
  std::optional<std::string> before, after;
  int64_t createdAt = 0, expiresAt = 0;  ///< set when the request is made
};
BOOST_DESCRIBE_STRUCT(Approval, (),
                      (id, agentId, agentName, hostId, hostName, kind, detail, terminalId, keys, asRoot,
                       action, username, wrongPassword, preview, size, append, rule, reason, noPrompt, before,
                       after, createdAt, expiresAt))

/// The text of a desktop notification: which agent wants to do what kind of action on which host, without the
/// details.
struct ApprovalPrompt {
  std::string title, body;
};
ApprovalPrompt prompt_of(const Approval& approval);
/// The same for a terminal that the user must sign in to.
ApprovalPrompt prompt_to_sign_in(const std::string& agent_name, const std::string& host_name);

}  // namespace vostel::agents
