#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "record/record.h"

namespace vostel::connect {

/// What a window may choose for one connection to a host; also its answer when an agent wants to connect.
struct PreparedHost {
  /// An identity of the vault that signs in instead of the host's own credential ("Connect as").
  std::optional<std::string> overrideIdentityId;
  /// The same for jump hosts, by host id.
  record::OrDefault<std::map<std::string, std::string>> jumpOverrideIdentityIds;
  /// The teams whose hosts take hardware keys only.
  record::OrDefault<std::vector<std::string>> hardwareKeyTeamIds;
};
BOOST_DESCRIBE_STRUCT(PreparedHost, (), (overrideIdentityId, jumpOverrideIdentityIds, hardwareKeyTeamIds))

/// Whom to connect to. With a connection id the page can answer questions and cancel while it waits.
struct ConnectInput : PreparedHost {
  std::string hostEntryId;
  std::optional<std::string> connectionId;
};
BOOST_DESCRIBE_STRUCT(ConnectInput, (PreparedHost), (hostEntryId, connectionId))

/// What the user says about logging one session; without a word the settings decide.
enum class HostChoice { on, off };
BOOST_DESCRIBE_ENUM(HostChoice, on, off)

/// A terminal to open.
struct SshConnectInput : ConnectInput {
  std::optional<std::string> sessionId;
  std::optional<HostChoice> sessionLog;
  record::OrDefault<std::vector<std::string>> sessionLogAllowedTeamIds;
};
BOOST_DESCRIBE_STRUCT(SshConnectInput, (ConnectInput), (sessionId, sessionLog, sessionLogAllowedTeamIds))

}  // namespace vostel::connect
