#pragma once

#include "connect/inputs.h"

namespace vostel::sessions {

/// The user's choice about logging one session. Without one, the settings decide.
enum class HostChoice { on, off };
BOOST_DESCRIBE_ENUM(HostChoice, on, off)

/// A terminal to open.
struct SshConnectInput : connect::ConnectInput {
  static constexpr std::string_view field_order[] = {"hostEntryId", "connectionId", "sessionId"};
  std::optional<std::string> sessionId;
  std::optional<std::string> formerSessionId;  ///< an ended one, whose output the new history begins with
  std::optional<HostChoice> sessionLog;
  record::OrDefault<std::vector<std::string>> sessionLogAllowedTeamIds;
  /// The terminal's size, if it's known already. Some network devices ignore later changes, or even
  /// disconnect.
  std::optional<uint32_t> cols;
  std::optional<uint32_t> rows;
};
BOOST_DESCRIBE_STRUCT(SshConnectInput, (connect::ConnectInput),
                      (sessionId, formerSessionId, sessionLog, sessionLogAllowedTeamIds, cols, rows))

}  // namespace vostel::sessions
