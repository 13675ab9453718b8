#include "vault/host_manager.h"

#include <algorithm>

#include "base/log.h"
#include "rt/threads.h"
#include "vault/host_text.h"

namespace vostel::vault {
namespace {

constexpr Log host_log{"vostel_lib::hosts::manager"};
constexpr Log fingerprint_log{"vostel_lib::fingerprints::manager"};

std::string_view beginning_of(std::string_view lookup_hash) { return lookup_hash.substr(0, 16); }

}  // namespace

Result<void> HostManagerState::load_host(const std::string& host_id, SshHost host) {
  if (auto open = scope_.require_open(); !open) {
    host_log.warn("[HostManager] load_host: dropping {} decrypted for a previous account", host_id);
    return open;
  }
  host_log.info("[HostManager] load_host: Loading host into cache: {}", host_id);
  hosts_.insert_or_assign(host_id, std::make_shared<const SshHost>(std::move(host)));
  return {};
}

SharedHost HostManagerState::find(const std::string& host_id) const {
  auto found = hosts_.find(host_id);
  return found == hosts_.end() ? nullptr : found->second;
}

Result<void, VaultError> HostManagerState::update_host_fingerprint(const std::string& host_id,
                                                                   std::string fingerprint) {
  auto host = find(host_id);
  if (!host) {
    host_log.error("[HostManager] update_host_fingerprint: Host not found in cache: {}", host_id);
    return std::unexpected(VaultError{VaultError::Kind::EntryNotFound, "Host not found: " + host_id});
  }
  host_log.info("[HostManager] update_host_fingerprint: Updating fingerprint for host {}: {}", host_id,
                fingerprint);
  host_log.info(
      "[HostManager] update_host_fingerprint: Fingerprint updated successfully for host {}: {} -> {}",
      host_id, host->serverFingerprint.value_or("None"), fingerprint);
  auto changed = std::make_shared<SshHost>(*host);
  changed->serverFingerprint = std::move(fingerprint);
  replace(host_id, std::move(changed));
  return {};
}

std::vector<std::string> HostManagerState::clear_endpoint_fingerprints(std::string_view hostname,
                                                                       uint16_t port) {
  auto endpoint = host_port_key(hostname, port);
  std::vector<std::string> cleared;
  for (auto& [id, host] : hosts_) {
    if (host->teamId || !host->serverFingerprint || host_port_key(host->host, host->port) != endpoint)
      continue;
    auto changed = std::make_shared<SshHost>(*host);
    changed->serverFingerprint.reset();
    host = std::move(changed);
    cleared.push_back(id);
  }
  std::ranges::sort(cleared);
  return cleared;
}

bool HostManagerState::unload_host(const std::string& host_id) {
  if (!hosts_.erase(host_id)) {
    host_log.warn("[HostManager] unload_host: Host not found in cache: {}", host_id);
    return false;
  }
  host_log.info("[HostManager] unload_host: Host {} unloaded from cache (auto-zeroized)", host_id);
  return true;
}

void HostManagerState::clear_all() {
  host_log.info("[HostManager] clear_all: Cleared all {} hosts from cache (auto-zeroized)", hosts_.size());
  hosts_.clear();
}

void FingerprintManagerState::load_encrypted(EncryptedFingerprintRecord record) {
  fingerprint_log.debug("[FingerprintManager] load_encrypted: Loading fingerprint {} (hash: {}, team_id: {})",
                        record.id, beginning_of(record.hostnameHash), in_log(record.teamId));
  auto hash = record.hostnameHash;
  remove(hash);
  if (auto former = hash_of_id_.find(record.id); former != hash_of_id_.end()) remove(former->second);
  hash_of_id_.emplace(record.id, hash);
  by_hash_.emplace(std::move(hash),
                   Held{std::make_shared<const EncryptedFingerprintRecord>(std::move(record)), nullptr});
}

Result<FingerprintManagerState::Opened> FingerprintManagerState::get_by_host_with_team(
    const std::string& lookup_hash, const FingerprintEndpoint& endpoint, const EntryCipher& cipher) {
  fingerprint_log.info("[FingerprintManager] get_by_host_with_team: Looking up (team: {}, hash: {}...)",
                       in_log(endpoint.team_id), beginning_of(lookup_hash));
  auto found = by_hash_.find(lookup_hash);
  if (found == by_hash_.end()) {
    fingerprint_log.info("[FingerprintManager] get_by_host_with_team: Not found in encrypted cache");
    return nullptr;
  }
  auto& [record, opened] = found->second;
  if (opened) {
    fingerprint_log.info("[FingerprintManager] get_by_host_with_team: Found in decrypted cache");
  } else {
    opened = std::make_shared<const DecryptedFingerprint>(TRY(decrypt_fingerprint(*record, cipher)));
    fingerprint_log.info("[FingerprintManager] get_by_host_with_team: Successfully decrypted and cached");
  }
  if (endpoint_of(*opened) == endpoint) return opened;
  fingerprint_log.warn(
      "[FingerprintManager] Fingerprint {} is filed under another endpoint's lookup value; ignoring it",
      opened->id);
  return nullptr;
}

Task<Result<std::vector<FingerprintManagerState::Opened>>> FingerprintManagerState::list_all(
    EntryCipher cipher) {
  std::vector<Held> to_open;
  for (auto& [hash, held] : by_hash_)
    if (!held.opened) to_open.push_back(held);
  if (!to_open.empty()) {
    fingerprint_log.debug(
        "[FingerprintManager] 🔓 LAZY DECRYPT BATCH: Decrypting {} fingerprints for list view",
        to_open.size());
    auto open_all = [to_open = std::move(to_open), cipher = std::move(cipher)]() mutable {
      for (auto& [record, opened] : to_open) {
        auto fingerprint = decrypt_fingerprint(*record, cipher);
        if (fingerprint)
          opened = std::make_shared<const DecryptedFingerprint>(std::move(*fingerprint));
        else
          fingerprint_log.warn("[FingerprintManager] Skipping fingerprint {} - decryption failed: {}",
                               record->id, fingerprint.error().text);
      }
      return std::move(to_open);
    };
    auto opened_now = co_await rt::run_blocking(std::move(open_all));
    CO_TRY(scope_.require_open());
    for (auto& [record, opened] : opened_now)
      if (auto held = by_hash_.find(record->hostnameHash);
          held != by_hash_.end() && held->second.record == record)
        held->second.opened = std::move(opened);
  }
  std::vector<Opened> all;
  for (auto& [hash, held] : by_hash_)
    if (held.opened) all.push_back(held.opened);
  fingerprint_log.debug("[FingerprintManager] list_all: === END === Returning {} fingerprints", all.size());
  co_return all;
}

void FingerprintManagerState::remove(std::string lookup_hash) {
  auto found = by_hash_.find(lookup_hash);
  if (found == by_hash_.end()) return;
  fingerprint_log.info("[FingerprintManager] remove: Removing fingerprint with hash {} from both caches",
                       beginning_of(lookup_hash));
  hash_of_id_.erase(found->second.record->id);
  by_hash_.erase(found);
}

void FingerprintManagerState::remove_by_id(const std::string& record_id) {
  fingerprint_log.info("[FingerprintManager] remove_by_id: Looking up fingerprint with ID {}", record_id);
  auto found = hash_of_id_.find(record_id);
  if (found == hash_of_id_.end()) {
    fingerprint_log.warn("[FingerprintManager] remove_by_id: Fingerprint {} not found in cache", record_id);
    return;
  }
  fingerprint_log.info("[FingerprintManager] remove_by_id: Found fingerprint {} with hash {}, removing",
                       record_id, beginning_of(found->second));
  remove(found->second);
}

void FingerprintManagerState::clear_all() {
  fingerprint_log.info("[FingerprintManager] clear: Clearing all fingerprints from both caches");
  by_hash_.clear();
  hash_of_id_.clear();
}

}  // namespace vostel::vault
