#pragma once

#include "agents/access/activity.h"
#include "base/random.h"

namespace vostel::agents {

/// Whoever calls with an access key.
struct Agent {
  std::string id, name;  ///< the key's
};

enum class ApprovalKind { command, terminalInput, writeFile, sudoPassword };
BOOST_DESCRIBE_ENUM(ApprovalKind, command, terminalInput, writeFile, sudoPassword)
enum class ApprovalReason { filesNotShared };
BOOST_DESCRIBE_ENUM(ApprovalReason, filesNotShared)
enum class ApprovalAnswer { once, always, deny };
BOOST_DESCRIBE_ENUM(ApprovalAnswer, once, always, deny)

/// A question to the user. Texts of agents are in their visible form.
struct Approval {
  std::string id, agentId, agentName, hostId, hostName;
  ApprovalKind kind = ApprovalKind::command;
  std::string detail;                     ///< the command, what is typed, or the path
  std::optional<std::string> terminalId;  ///< where it would be typed
  std::optional<bool> asRoot;             ///< only when true
  std::optional<ActivityKind> action;     ///< for which sudo wants its password
  std::optional<std::string> username;    ///< whose password that is
  std::optional<bool> wrongPassword;      ///< only when true: the last one was
  std::optional<bool> anyCommand;         ///< only when true: it may run any, so sudo may be its own work
  std::optional<std::string> preview;     ///< the beginning of what would be written
  std::optional<uint64_t> size;
  std::optional<bool> append;       ///< only when true: that is added to the file
  std::optional<std::string> rule;  ///< what "always" adds to the rules
  std::optional<ApprovalReason> reason;
  int64_t createdAt = 0, expiresAt = 0;  ///< filled in when it is asked
};
BOOST_DESCRIBE_STRUCT(Approval, (),
                      (id, agentId, agentName, hostId, hostName, kind, detail, terminalId, asRoot, action,
                       username, wrongPassword, anyCommand, preview, size, append, rule, reason, createdAt,
                       expiresAt))

/// What a desktop notice says of a question: who wants what kind of thing where, never what exactly.
struct ApprovalPrompt {
  std::string title, body;
};
ApprovalPrompt prompt_of(const Approval& approval);

}  // namespace vostel::agents
