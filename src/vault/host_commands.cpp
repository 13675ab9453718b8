#include "base/log.h"
#include "vault/command_groups.h"
#include "vault/host_info.h"
#include "vault/host_manager.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::hosts::commands"};

Task<Result<SshHostInfo>> host_load(HostManagerState& hosts, account::Scope& scope,
                                    const people::TeamKeyManagerState& teams, EncryptedEntry encryptedHost) {
  auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));
  auto host = CO_TRY(decrypt_host_entry(encryptedHost, cipher));
  auto info = build_host_summary(host, encryptedHost.id);
  CO_TRY(hosts.load_host(encryptedHost.id, std::move(host)));
  co_return info;
}

bool host_unload(HostManagerState& hosts, std::string hostId) { return hosts.unload_host(hostId); }

Result<SshHostData> host_get_data(HostManagerState& hosts, std::string hostId, bool includePassword) {
  auto host = hosts.find(hostId);
  if (!host) return fail("Host not loaded: " + hostId);
  SshHostData data{.metadata = build_host_summary(*host, std::move(hostId)), .notes = host->notes};
  if (includePassword && host->password) data.password = host->password->clone();
  return data;
}

/// Signs in to this host as this identity with a typed password, until the vault is locked. Other hosts don't
/// get it. Null forgets it. Without an identity, `identityId` is empty.
Result<void> host_type_password(HostManagerState& hosts, std::string hostId, std::string identityId,
                                std::optional<SecureString> password) {
  return hosts.type_password(hostId, identityId,
                             password ? std::make_shared<const SecureString>(std::move(*password)) : nullptr);
}

/// Returns the password that was typed for this host and this identity.
std::optional<SecureString> host_typed_password(HostManagerState& hosts, std::string hostId,
                                                std::string identityId) {
  auto password = hosts.typed_password(hostId, identityId);
  if (!password) return {};
  return password->clone();
}

/// Returns the hosts that have been loaded.
std::vector<SshHostInfo> host_list_cached(HostManagerState& hosts) {
  std::vector<SshHostInfo> list;
  list.reserve(hosts.all().size());
  for (auto& [id, host] : hosts.all()) list.push_back(build_host_summary(*host, id));
  return list;
}

void host_clear_all(HostManagerState& hosts) { hosts.clear_all(); }

}  // namespace

void add_host_commands(bridge::Commands& commands) {
  commands.add("host_load", bridge::all_windows, host_load, {"encryptedHost"});
  commands.add("host_unload", bridge::all_windows, host_unload, {"hostId"});
  commands.add("host_get_data", bridge::all_windows, host_get_data, {"hostId", "includePassword"});
  commands.add("host.type_password", bridge::all_windows, host_type_password,
               {"hostId", "identityId", "password"});
  commands.add("host.typed_password", bridge::all_windows, host_typed_password, {"hostId", "identityId"});
  commands.add("host_list_cached", bridge::all_windows, host_list_cached);
  commands.add("host_clear_all", bridge::main_window, host_clear_all);

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log,
      {{"host_load", begins, info,
        "[HostManager] host_load: Loading host {encryptedHost.id} (team: {encryptedHost.teamId})"},
       {"host_load", succeeds, info, "[HostManager] host_load: Host {encryptedHost.id} loaded successfully"},
       {"host_load", fails, error, "[HostManager] host_load: {error}"},
       {"host_unload", begins, info, "[HostManager] host_unload: Unloading host {hostId}"},
       {"host_get_data", begins, info,
        "[HostManager] host_get_data: Getting host data for {hostId} (include_password: {includePassword})"},
       {"host_get_data", fails, error, "[HostManager] host_get_data: Host not found: {hostId}"},
       {"host_list_cached", begins, info, "[HostManager] host_list_cached: Listing all cached hosts"},
       {"host_clear_all", begins, info, "[HostManager] host_clear_all: Clearing all hosts from cache"}});
}

}  // namespace vostel::vault
