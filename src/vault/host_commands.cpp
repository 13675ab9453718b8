#include "vault/command_groups.h"

#include "base/log.h"
#include "vault/command_groups.h"
#include "vault/host_info.h"
#include "vault/host_manager.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::hosts::commands"};

Task<Result<SshHostInfo>> host_load(HostManagerState& hosts, account::KeyManagerState& keys,
                                    const people::TeamKeyManagerState& teams, EncryptedEntry encryptedHost) {
  log.debug("[HostManager] host_load: Loading host {} (team: {})", encryptedHost.id,
            in_log(encryptedHost.teamId));
  auto cipher = co_await EntryCipher::current(keys, teams);
  auto host = decrypt_host_entry(encryptedHost, cipher);
  if (!host) {
    log.error("[HostManager] host_load: Host {} can't be opened: {}", encryptedHost.id, host.error().detail);
    co_return std::unexpected(std::move(host.error()));
  }
  auto info = build_host_summary(*host, encryptedHost.id);
  CO_TRY(hosts.load_host_for_owner(cipher.epoch(), encryptedHost.id, std::move(*host)));
  co_return info;
}

bool host_unload(HostManagerState& hosts, std::string hostId) { return hosts.unload_host(hostId); }

Result<SshHostData> host_get_data(HostManagerState& hosts, std::string hostId, bool includePassword) {
  log.info("[HostManager] host_get_data: Getting host data for {} (include_password: {})", hostId,
           includePassword);
  auto host = hosts.find(hostId);
  if (!host) {
    log.error("[HostManager] host_get_data: Host not found: {}", hostId);
    return fail("Host not loaded: " + hostId);
  }
  SshHostData data{.metadata = build_host_summary(*host, std::move(hostId)), .notes = host->notes};
  if (includePassword && host->password) data.password = host->password->clone();
  return data;
}

std::vector<SshHostInfo> host_list_cached(HostManagerState& hosts) {
  std::vector<SshHostInfo> list;
  list.reserve(hosts.all().size());
  for (auto& [id, host] : hosts.all()) list.push_back(build_host_summary(*host, id));
  return list;
}

void host_clear_all(HostManagerState& hosts) { hosts.clear_all(); }

Task<Result<std::vector<std::string>>> host_forget_host_key(HostManagerState& hosts,
                                                            account::KeyManagerState& keys,
                                                            std::string hostname, uint16_t port) {
  uint64_t epoch;
  {
    auto lock = co_await keys.lock();
    if (!keys.session()) co_return fail("Not signed in");
    epoch = keys.epoch();
  }
  CO_TRY(co_await hosts.forget_host_key(epoch, hostname, port));
  if (hosts.epoch() != epoch) co_return fail("The signed-in account changed");
  auto cleared = hosts.clear_endpoint_fingerprints(hostname, port);
  log.info("[HostManager] host_forget_host_key: forgot the endpoint, {} personal host(s) cleared",
           cleared.size());
  co_return cleared;
}

}  // namespace

void add_host_commands(desk::Commands& commands) {
  commands.add("host_load", host_load, {"encryptedHost"});
  commands.add("host_unload", host_unload, {"hostId"});
  commands.add("host_get_data", host_get_data, {"hostId", "includePassword"});
  commands.add("host_list_cached", host_list_cached);
  commands.add("host_clear_all", host_clear_all);
  commands.add("host_forget_host_key", host_forget_host_key, {"hostname", "port"});
}

}  // namespace vostel::vault
