#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "record/record.h"

namespace vostel::connect {

/// The choices that a page can make for one connection to a host; also its answer when an agent wants to
/// connect.
struct PreparedHost {
  static constexpr std::string_view list_reaches = "overrideIdentityId";
  /// An identity of the vault that is used instead of the host's own credential ("Connect as").
  std::optional<std::string> overrideIdentityId;
  /// The same for jump hosts, by host id.
  record::OrDefault<std::map<std::string, std::string>> jumpOverrideIdentityIds;
  /// The teams whose hosts accept only hardware keys.
  record::OrDefault<std::vector<std::string>> hardwareKeyTeamIds;

  /// Returns the identity that replaces a server's own credential: that of the host, or of a jump host.
  std::optional<std::string> identity_for(const std::string& host_id, bool is_jump_host) const {
    if (!is_jump_host) return overrideIdentityId;
    auto found = jumpOverrideIdentityIds.find(host_id);
    return found == jumpOverrideIdentityIds.end() ? std::nullopt : std::optional(found->second);
  }
};
BOOST_DESCRIBE_STRUCT(PreparedHost, (), (overrideIdentityId, jumpOverrideIdentityIds, hardwareKeyTeamIds))

/// The host to connect to. With a connection id, the page can answer questions and cancel the attempt.
struct ConnectInput : PreparedHost {
  static constexpr std::string_view field_order[] = {"hostEntryId", "connectionId"};
  std::string hostEntryId;
  std::optional<std::string> connectionId;
};
BOOST_DESCRIBE_STRUCT(ConnectInput, (PreparedHost), (hostEntryId, connectionId))

}  // namespace vostel::connect
