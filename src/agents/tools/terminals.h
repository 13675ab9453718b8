#pragma once

#include "agents/access/approvals.h"
#include "agents/access/settings.h"
#include "agents/mirror/terminal_mirror.h"
#include "rt/mutex.h"
#include "sessions/terminal/terminals.h"

namespace vostel::agents {

/// A terminal that the window has opened for an agent. It is an ordinary tab, which the user can watch and
/// take over.
struct AgentTerminal {
  std::string id, session_id, host_id, host_name;
  Agent agent;
  std::vector<std::string> teams;  ///< of the host and its jump hosts
  std::shared_ptr<TerminalMirror> mirror;
  /// Held while the user is asked about input, as the input before may change what the terminal shows.
  std::unique_ptr<rt::Mutex> question = std::make_unique<rt::Mutex>();
  bool taken_over = false;  ///< no longer belongs to the agent
  std::chrono::steady_clock::time_point confirmed,
      ended_at{};  ///< `confirmed` is when the window last allowed the route
};

/// An agent's terminal in the form for pages.
struct AgentTerminalInfo {
  std::string terminalId, sessionId, hostId, hostName, agentId, agentName;
  bool takenOver;
  /// Only when true: the agent has lost its access. Programs that it started may still be running, and could
  /// pass for the user's own.
  std::optional<bool> accessEnded = {};
};
BOOST_DESCRIBE_STRUCT(AgentTerminalInfo, (),
                      (terminalId, sessionId, hostId, hostName, agentId, agentName, takenOver, accessEnded))

/// The terminals of all agents. Pages get "agents://changed". Belongs to the account.
class AgentTerminals {
 public:
  static constexpr size_t most_of_one_agent = 16;

  struct States {
    const bridge::Events& events;
    sessions::Sessions& sessions;
    sessions::Terminals& terminals;
    Approvals& approvals;
  };
  AgentTerminals(const rt::Executor& back_end, States states);

  /// Reserves a place for a terminal that is being opened, until the result is destroyed. Fails when the
  /// agent has too many terminals.
  Result<std::shared_ptr<void>> reserve(const std::string& agent_id);

  /// Sets a terminal that no page has shown yet to the default size of its mirror.
  Task<> set_usual_size(std::string session_id);

  /// Adds a terminal, and gives it a mirror with its output so far. Fails when its session has ended.
  Result<std::shared_ptr<AgentTerminal>> add(AgentTerminal terminal);

  /// Finds a terminal of this agent. Other agents' terminals aren't found.
  Result<std::shared_ptr<AgentTerminal>> find(const std::string& id, const Agent& agent) const;

  /// Returns the terminal's session, or null when it has ended.
  std::shared_ptr<sessions::Terminal> session_of(const AgentTerminal& terminal) const;

  /// Also returns terminals whose agents have lost their access, until the session ends or the user takes it
  /// over.
  std::vector<AgentTerminalInfo> list() const;

  void remove(const std::string& id);
  /// Gives the agent's terminal in this session to the user. Returns false when there is none.
  bool take_over(const std::string& session_id);
  /// Takes these terminals away from their agents. The user keeps the tabs.
  void end(const std::function<bool(const AgentTerminal&)>& concerned);

  /// Removes terminals that the user has taken over, and ended ones: after their agent has read all output,
  /// or after 10 minutes.
  void sweep();

 private:
  void changed() const { states_.events.emit(agents_changed(), {}); }
  /// Withdraws requests to type in this terminal.
  void withdraw_input(const AgentTerminal& terminal) const;

  rt::Executor back_end_;
  States states_;
  TerminalMirrors mirrors_;
  std::map<std::string, std::shared_ptr<AgentTerminal>> all_;
  std::map<std::string, AgentTerminalInfo> left_;  ///< by session: those whose agents have lost their access
  std::multiset<std::string> reserved_;            ///< by agent
  /// Columns and rows of every session, as set by pages.
  std::unordered_map<std::string, std::pair<uint32_t, uint32_t>> sizes_;
};

}  // namespace vostel::agents
