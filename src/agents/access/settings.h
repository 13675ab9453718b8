#pragma once

#include "account/device_keys.h"
#include "account/scope.h"
#include "agents/access/approval.h"
#include "agents/access/store.h"
#include "agents/rules/shares.h"
#include "bridge/events.h"

namespace vostel::agents {

/// Tells pages that any data about agents has changed, so that they fetch it again.
inline const bridge::EventOf<json::object> agents_changed("agents://changed");

/// What the agents of the signed-in account may do: the settings on this device, and what the pages have sent
/// about hosts, folders and teams. Belongs to the account.
class AgentSettings {
 public:
  AgentSettings(account::Scope& scope, const bridge::Events& events, fs::path data_folder,
                account::CachedDeviceKeys& device_keys)
      : scope_(scope), events_(events), folder_(std::move(data_folder)), device_keys_(device_keys) {}

  /// Reads the settings from the disk on the first call. Fails while no account is signed in.
  Task<Result<void>> load();

  /// Null before the settings are loaded and after the account was closed. The pointer is valid only until
  /// the caller suspends.
  const Documents* get() const;

  /// Changes a copy of one document, saves it, and uses it if saving has succeeded. `change` returns whether
  /// there is anything to save.
  template <class Document>
  Task<Result<void>> change(std::function<Result<bool>(Document&)> change);

  /// The account's files. Valid only after load().
  std::shared_ptr<AgentStore> store() const { return store_; }

  const Tree* tree() const { return tree_ ? &*tree_ : nullptr; }
  void set_tree(Tree tree) { tree_ = std::move(tree); }
  const TeamPolicies& teams() const { return teams_; }
  void set_teams(TeamPolicies teams) { teams_ = std::move(teams); }

  // The rights that result from all this. Before the settings are loaded, there are none.

  /// What the user has set, before the limits of teams.
  Shares shares() const;
  std::optional<EffectiveShare> share_of(const std::string& host) const;
  /// What agents may really do on each server.
  Shares in_force() const;
  std::optional<EffectiveShare> in_force(const std::string& host) const;

  /// Fails when the account was closed, agents are turned off, or the agent's key was revoked.
  Result<void> check(const Agent& agent) const;

  void close();

 private:
  Sharing sharing() const { return {documents_->access, documents_->grants, tree()}; }

  account::Scope& scope_;
  const bridge::Events& events_;
  fs::path folder_;
  account::CachedDeviceKeys& device_keys_;
  rt::Mutex working_;  ///< held while documents are loaded or changed
  std::shared_ptr<AgentStore> store_;
  std::optional<Documents> documents_;
  std::optional<Tree> tree_;
  TeamPolicies teams_;
};

}  // namespace vostel::agents
