#pragma once

#include "agents/access/approvals.h"
#include "agents/access/settings.h"
#include "agents/mirror/terminal_mirror.h"
#include "sessions/terminal/terminals.h"

namespace vostel::agents {

/// A terminal that the window has opened for an agent: an ordinary tab, which the user watches and may take
/// over.
struct AgentTerminal {
  std::string id, session_id, host_id, host_name;
  Agent agent;
  std::vector<std::string> teams;  ///< on the way to the host
  std::shared_ptr<TerminalMirror> mirror;
  bool taken_over = false;  ///< the agent's no more
  std::chrono::steady_clock::time_point confirmed,
      ended_at{};  ///< the window has said that the way is still allowed
};

/// What pages are told of one.
struct AgentTerminalInfo {
  std::string terminalId, sessionId, hostId, hostName, agentId, agentName;
  bool takenOver;
};
BOOST_DESCRIBE_STRUCT(AgentTerminalInfo, (),
                      (terminalId, sessionId, hostId, hostName, agentId, agentName, takenOver))

/// The terminals of all agents. Pages hear "agents://changed". Goes with the account.
class AgentTerminals {
 public:
  static constexpr size_t most_of_one_agent = 16;

  struct States {
    const desk::Events& events;
    sessions::Sessions& sessions;
    sessions::Terminals& terminals;
    Approvals& approvals;
  };
  AgentTerminals(const rt::Executor& back_end, States states);

  /// Keeps a place for a terminal that is being opened, until it is dropped. Fails when the agent has too
  /// many.
  Result<std::shared_ptr<void>> reserve(const std::string& agent_id);

  /// Has the host take a terminal that no page has shown yet for as large as its mirror will be.
  Task<> set_usual_size(std::string session_id);

  /// Gives a terminal its mirror, with what it has printed so far. Fails when its session has ended.
  Result<std::shared_ptr<AgentTerminal>> add(AgentTerminal terminal);

  /// An agent knows only its own.
  Result<std::shared_ptr<AgentTerminal>> find(const std::string& id, const Agent& agent) const;

  /// The session behind one; null when it has ended.
  std::shared_ptr<sessions::Terminal> session_of(const AgentTerminal& terminal) const;

  std::vector<AgentTerminalInfo> list() const;

  void remove(const std::string& id);
  /// From now on it's the user's alone. False when no agent has one in this session.
  bool take_over(const std::string& session_id);
  /// Takes them away from their agents and leaves the tabs to the user.
  void end(const std::function<bool(const AgentTerminal&)>& concerned);

  /// Forgets those that are over: once their agent has read the end, or after a while.
  void sweep();

 private:
  void changed() const { states_.events.emit(agents_changed(), {}); }
  /// Takes back what its agent has asked to type there.
  void withdraw_input(const AgentTerminal& terminal) const;

  rt::Executor back_end_;
  States states_;
  TerminalMirrors mirrors_;
  std::map<std::string, std::shared_ptr<AgentTerminal>> all_;
  std::multiset<std::string> reserved_;  ///< by agent
  /// As pages have set it: columns and rows of every session.
  std::unordered_map<std::string, std::pair<uint32_t, uint32_t>> sizes_;
};

}  // namespace vostel::agents
