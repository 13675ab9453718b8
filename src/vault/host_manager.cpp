#include "vault/host_manager.h"

#include <algorithm>

#include "base/log.h"
#include "vault/host_text.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::hosts::manager"};

}  // namespace

Result<void> HostManagerState::load_host(const std::string& host_id, SshHost host) {
  if (auto open = scope_.require_open(); !open) {
    log.warn("[HostManager] load_host: dropping {} decrypted for a previous account", host_id);
    return open;
  }
  log.info("[HostManager] load_host: Loading host into cache: {}", host_id);
  put(host_id, std::make_shared<const SshHost>(std::move(host)));
  return {};
}

SharedHost HostManagerState::find(const std::string& host_id) const {
  auto found = hosts_.find(host_id);
  return found == hosts_.end() ? nullptr : found->second;
}

void HostManagerState::replace(const std::string& host_id, SharedHost changed) {
  // A password that is saved with the host, or removed from it, also replaces the one that was typed.
  if (changed->password != hosts_.at(host_id)->password)
    for (auto& identity : {std::string(), changed->identityId.value_or("")})
      typed_passwords_.erase({host_id, identity});
  put(host_id, std::move(changed));
}

void HostManagerState::put(const std::string& host_id, SharedHost host) {
  auto& place = hosts_[host_id];
  // What was typed for a server must not be sent to another one.
  if (place && (host_port_key(place->host, place->port) != host_port_key(host->host, host->port) ||
                place->jumpHostIds != host->jumpHostIds))
    forget_typed_passwords(host_id);
  place = std::move(host);
  changed_.notify_all();
}

void HostManagerState::forget_typed_passwords(const std::string& host_id) {
  std::vector<std::string> found{host_id};
  for (size_t i = 0; i < found.size(); ++i)
    for (auto& [id, host] : hosts_)
      if (std::ranges::count(host->jumpHostIds, found[i]) && !std::ranges::count(found, id))
        found.push_back(id);
  std::erase_if(typed_passwords_,
                [&](auto& typed) { return std::ranges::count(found, typed.first.first) > 0; });
}

Result<void> HostManagerState::type_password(const std::string& host_id, const std::string& identity_id,
                                             std::shared_ptr<const SecureString> password) {
  TRY(scope_.require_open());
  if (password)
    typed_passwords_.insert_or_assign({host_id, identity_id}, std::move(password));
  else
    typed_passwords_.erase({host_id, identity_id});
  return {};
}

std::shared_ptr<const SecureString> HostManagerState::typed_password(const std::string& host_id,
                                                                     const std::string& identity_id) const {
  auto found = typed_passwords_.find({host_id, identity_id});
  return found == typed_passwords_.end() ? nullptr : found->second;
}

void HostManagerState::forget_typed(const std::shared_ptr<const SecureString>& rejected) {
  std::erase_if(typed_passwords_, [&](auto& typed) { return typed.second == rejected; });
}

void HostManagerState::withdraw_passwords(const std::string& host_id) {
  std::erase_if(typed_passwords_, [&](auto& typed) {
    bool is_hosts = typed.first.first == host_id;
    if (is_hosts) withdrawn_.push_back(typed.second);
    return is_hosts;
  });
}

bool HostManagerState::is_withdrawn(const std::shared_ptr<const SecureString>& password) const {
  return std::ranges::any_of(withdrawn_, [&](auto& former) { return former.lock() == password; });
}

Result<void, VaultError> HostManagerState::update_host_fingerprint(const std::string& host_id,
                                                                   std::string fingerprint, std::string way) {
  auto host = find(host_id);
  if (!host) {
    log.error("[HostManager] update_host_fingerprint: Host not found in cache: {}", host_id);
    return std::unexpected(VaultError{VaultError::Kind::EntryNotFound, "Host not found: " + host_id});
  }
  log.info("[HostManager] update_host_fingerprint: Updating fingerprint for host {}: {}", host_id,
           fingerprint);
  log.info("[HostManager] update_host_fingerprint: Fingerprint updated successfully for host {}: {} -> {}",
           host_id, host->serverFingerprint.value_or("None"), fingerprint);
  auto changed = std::make_shared<SshHost>(*host);
  changed->serverFingerprint = std::move(fingerprint);
  changed->fingerprintWay = std::move(way);
  replace(host_id, std::move(changed));
  return {};
}

std::vector<std::string> HostManagerState::clear_fingerprints(
    const std::function<bool(const std::string& host_id, const SshHost& host)>& concerned) {
  std::vector<std::string> cleared;
  for (auto& [id, host] : hosts_) {
    if (host->teamId || !host->serverFingerprint || !concerned(id, *host)) continue;
    auto changed = std::make_shared<SshHost>(*host);
    changed->serverFingerprint.reset();
    host = std::move(changed);
    cleared.push_back(id);
  }
  std::ranges::sort(cleared);
  return cleared;
}

bool HostManagerState::unload_host(const std::string& host_id) {
  forget_typed_passwords(host_id);
  if (!hosts_.erase(host_id)) {
    log.warn("[HostManager] unload_host: Host not found in cache: {}", host_id);
    return false;
  }
  log.info("[HostManager] unload_host: Host {} unloaded from cache (auto-zeroized)", host_id);
  return true;
}

void HostManagerState::clear_all() {
  log.info("[HostManager] clear_all: Cleared all {} hosts from cache (auto-zeroized)", hosts_.size());
  hosts_.clear();
  typed_passwords_.clear();
}

}  // namespace vostel::vault
