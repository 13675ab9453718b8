#pragma once

#include <map>

#include "connect/connection_manager.h"
#include "connect/known_hosts.h"
#include "desk/events.h"
#include "settings/settings.h"
#include "vault/host_manager.h"
#include "wire/keys/public_key.h"

namespace vostel::connect {

/// Where a jump host stands on the way, counted from 1.
struct HopPosition {
  uint64_t index, count;
};
BOOST_DESCRIBE_STRUCT(HopPosition, (), (index, count))

/// A server on the way to a host, or the host itself, as the check of its key sees it.
struct HostKeyTarget {
  record::Nullable<HopPosition> hop;  ///< none for the host itself
  std::string host_id;
  vault::SharedHost host;
  std::string username;      ///< who signs in there: the host's own, or that of an identity
  bool has_stored_password;  ///< whether a stored password will go to it
};

/// The policy as the log names it.
std::string_view log_text(settings::HostKeyPolicy policy);

/// Decides about a server's key before anything secret goes there. A refusal is a sentence for the user. What
/// the arguments refer to outlives the task.
using CheckHostKey = std::function<Task<Result<void>>(const HostKeyTarget&, const wire::PublicKey&)>;

/// Checks host keys for an attempt that a user watches: by what this device knows, by the user's policy, and
/// by asking where these leave a doubt. Keys and approvals that come out of it are kept.
struct HostKeyContext {
  const desk::Events& events;
  vault::HostManagerState& hosts;
  ConnectionManager::Attempt& attempt;
  std::shared_ptr<const KnownHostsStore> known_hosts;  ///< null: only the hosts' own fingerprints count
  /// That sign in instead of the hosts' own credentials, by host.
  std::map<std::string, std::string> identities;
  settings::HostKeyPolicy policy;

  Task<Result<void>> verify_host_key(const HostKeyTarget& target, const wire::PublicKey& key);
};

}  // namespace vostel::connect
