/*
 * Caches fingerprint records under their lookup value and keeps the decrypted form beside each one
 * once it has been needed. A second map leads from record id to lookup value, and the two maps
 * must change together, which is why replacing and removing go through one private method. A
 * single lookup decrypts in place, while listing decrypts copies on a blocking thread and merges
 * the results afterwards. Because the cache can change during that wait, the merge checks the
 * account and the identity of each record.
 */
#include "vault/fingerprint_manager.h"

#include "base/log.h"
#include "rt/threads.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::fingerprints::manager"};

// Shortens a lookup value for the log. The result points into the argument and must not outlive
// it.
std::string_view beginning_of(std::string_view lookup_hash) { return lookup_hash.substr(0, 16); }

}  // namespace

void FingerprintManagerState::load_encrypted(EncryptedFingerprintRecord record) {
  log.debug("[FingerprintManager] load_encrypted: Loading fingerprint {} (hash: {}, team_id: {})", record.id,
            beginning_of(record.hostnameHash), in_log(record.teamId));
  auto hash = record.hostnameHash;
  // Both removals must come before the inserts, since emplace leaves an existing key untouched. If
  // id "a" moves from hash h1 to h2, this line drops whatever was under h2 and the next drops "a"
  // under h1. Without them the old row would stay.
  remove(hash);
  if (auto former = hash_of_id_.find(record.id); former != hash_of_id_.end()) remove(former->second);
  hash_of_id_.emplace(record.id, hash);
  by_hash_.emplace(std::move(hash),
                   Held{std::make_shared<const EncryptedFingerprintRecord>(std::move(record)), nullptr});
}

Result<FingerprintManagerState::Opened> FingerprintManagerState::get_by_host_with_team(
    const std::string& lookup_hash, const FingerprintEndpoint& endpoint, const EntryCipher& cipher) {
  log.info("[FingerprintManager] get_by_host_with_team: Looking up (team: {}, hash: {}...)",
           in_log(endpoint.team_id), beginning_of(lookup_hash));
  auto found = by_hash_.find(lookup_hash);
  if (found == by_hash_.end()) {
    log.info("[FingerprintManager] get_by_host_with_team: Not found in encrypted cache");
    return nullptr;
  }
  auto& [record, opened] = found->second;
  if (opened) {
    log.info("[FingerprintManager] get_by_host_with_team: Found in decrypted cache");
  } else {
    // When decryption fails, TRY returns before the assignment. The slot stays null, and the next
    // lookup tries again.
    opened = std::make_shared<const DecryptedFingerprint>(TRY(decrypt_fingerprint(*record, cipher)));
    log.info("[FingerprintManager] get_by_host_with_team: Successfully decrypted and cached");
  }
  // The lookup value stands outside the sealed payload, so a row may carry the wrong one.
  // Comparing with the decrypted endpoint keeps the key of one host from being returned for
  // another.
  if (endpoint_of(*opened) == endpoint) return opened;
  log.warn("[FingerprintManager] Fingerprint {} is filed under another endpoint's lookup value; ignoring it",
           opened->id);
  return nullptr;
}

Task<Result<std::vector<FingerprintManagerState::Opened>>> FingerprintManagerState::list_all(
    EntryCipher cipher) {
  // These are copies that share the records, so the blocking thread works without touching
  // by_hash_.
  std::vector<Held> to_open;
  for (auto& [hash, held] : by_hash_)
    if (!held.opened) to_open.push_back(held);
  if (!to_open.empty()) {
    log.debug("[FingerprintManager] 🔓 LAZY DECRYPT BATCH: Decrypting {} fingerprints for list view",
              to_open.size());
    auto open_all = [to_open = std::move(to_open), cipher = std::move(cipher)]() mutable {
      for (auto& [record, opened] : to_open) {
        auto fingerprint = decrypt_fingerprint(*record, cipher);
        // One fingerprint that can't be opened stays null and is left out of the list. The others
        // are still returned.
        if (fingerprint)
          opened = std::make_shared<const DecryptedFingerprint>(std::move(*fingerprint));
        else
          log.warn("[FingerprintManager] Skipping fingerprint {} - decryption failed: {}", record->id,
                   fingerprint.error().text);
      }
      return std::move(to_open);
    };
    auto opened_now = co_await rt::run_blocking(std::move(open_all));
    // The account may have changed during the wait, so this comes before any result is written to
    // the cache.
    CO_TRY(scope_.require_open());
    for (auto& [record, opened] : opened_now)
      if (auto held = by_hash_.find(record->hostnameHash);
          held != by_hash_.end() && held->second.record == record)
        held->second.opened = std::move(opened);
  }
  std::vector<Opened> all;
  // Reads the cache again, so earlier results are included. A record loaded during the wait is
  // still unopened and is missing from this list.
  for (auto& [hash, held] : by_hash_)
    if (held.opened) all.push_back(held.opened);
  log.debug("[FingerprintManager] list_all: === END === Returning {} fingerprints", all.size());
  co_return all;
}

// The value is taken by copy because callers pass a string stored in hash_of_id_, and the erase
// below destroys it.
void FingerprintManagerState::remove(std::string lookup_hash) {
  auto found = by_hash_.find(lookup_hash);
  if (found == by_hash_.end()) return;
  log.info("[FingerprintManager] remove: Removing fingerprint with hash {} from both caches",
           beginning_of(lookup_hash));
  // The id is read from the entry in by_hash_, so that entry has to be erased second.
  hash_of_id_.erase(found->second.record->id);
  by_hash_.erase(found);
}

void FingerprintManagerState::remove_by_id(const std::string& record_id) {
  log.info("[FingerprintManager] remove_by_id: Looking up fingerprint with ID {}", record_id);
  auto found = hash_of_id_.find(record_id);
  if (found == hash_of_id_.end()) {
    log.warn("[FingerprintManager] remove_by_id: Fingerprint {} not found in cache", record_id);
    return;
  }
  log.info("[FingerprintManager] remove_by_id: Found fingerprint {} with hash {}, removing", record_id,
           beginning_of(found->second));
  remove(found->second);
}

void FingerprintManagerState::clear_all() {
  log.info("[FingerprintManager] clear: Clearing all fingerprints from both caches");
  by_hash_.clear();
  hash_of_id_.clear();
}

}  // namespace vostel::vault
