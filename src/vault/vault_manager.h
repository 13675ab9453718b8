#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "account/scope.h"
#include "crypto/hash.h"
#include "rt/signal.h"
#include "vault/kdf_budget.h"
#include "vault/payload.h"
#include "wire/keys/private_key.h"

namespace vostel::vault {

/// An opened payload, shared by all who use it; its secrets are wiped with the last of them.
using SharedPayload = std::shared_ptr<const DecryptedPayload>;

/// An SSH key or an identity that is open.
struct HeldEntry {
  std::optional<std::string> team_id;  ///< none for a personal entry
  SharedPayload payload;
  crypto::Digest seal;  ///< of the sealed payload that it came from: the same seal holds the same entry
};

/// Why a host gets no credential from the vault.
enum class HostCredentialError {
  NotLoaded,   ///< nobody has opened the entry
  OtherVault,  ///< a team's host takes credentials of its own team only
};

/// The SSH keys and identities of the signed-in account that are open, and the private keys read from them
/// ahead of use. Who connects takes credentials from here:
///
///     auto credential = vault.host_credential(host.identityId, host.teamId);
///     co_await rt::within(30s, vault.parsing_ended(id));  // somebody may be reading the key right now
///     auto key = vault.parsed_key(id);
///
/// Used on the back end's thread.
class VaultManagerState {
 public:
  /// `kdf_budget` is what reading the keys of teams ahead of use may cost.
  VaultManagerState(account::Scope& scope, KdfBudget& kdf_budget);

  /// Holds an entry; fails when another account has taken the place of the one that it was opened for. An
  /// entry already held under the id is replaced, and the key read from it goes with it, unless both have the
  /// same seal.
  Result<void> load_entry(const std::string& entry_id, HeldEntry entry);

  /// Null when the entry isn't open.
  const HeldEntry* entry(const std::string& entry_id) const;

  /// What a host signs in with. `host_team` is none for a personal host, which may use every entry.
  Result<SharedPayload, HostCredentialError> host_credential(
      const std::string& entry_id, const std::optional<std::string>& host_team) const;

  /// The private key read from an entry, if that has been done.
  std::optional<wire::PrivateKey> parsed_key(const std::string& entry_id) const;
  /// Keeps a key for the next who needs it, as long as the entry that it was read from is still held.
  void store_parsed_key(const std::string& entry_id, const SharedPayload& read_from, wire::PrivateKey key);

  /// While one of these lives, a key is being read ahead of use.
  class Parsing;
  /// An entry that is being read already gets none.
  std::optional<Parsing> begin_parsing(const std::string& entry_id);
  bool is_parsing(const std::string& entry_id) const { return parsing_->running.contains(entry_id); }
  /// Waits until nobody reads this entry's key any more, with or without success.
  Task<> parsing_ended(std::string entry_id) const { return wait_until_ended(parsing_, std::move(entry_id)); }

  /// Drops an entry and its key. False when it wasn't open.
  bool unload_entry(const std::string& entry_id);
  /// The same for an entry that is about to change, open or not.
  void invalidate_entry(const std::string& entry_id);
  void clear_all();
  void close() { clear_all(); }

  /// Reads an entry's private key and keeps it for the next who needs it, also when this caller is cancelled
  /// before it is done: nothing can stop a key derivation.
  Task<Result<wire::PrivateKey, wire::KeyError>> read_private_key(std::string entry_id, SharedPayload entry);

  KdfBudget& kdf_budget() { return kdf_budget_; }

 private:
  struct ParsingTable {
    explicit ParsingTable(const rt::Executor& executor) : changed(executor) {}
    std::unordered_map<std::string, uint64_t> running;  ///< by entry, with the number of who reads it
    uint64_t last_number = 0;
    rt::Signal changed;
  };
  static Task<> wait_until_ended(std::shared_ptr<ParsingTable> parsing, std::string entry_id);

  account::Scope& scope_;
  KdfBudget& kdf_budget_;
  std::unordered_map<std::string, HeldEntry> entries_;
  std::unordered_map<std::string, wire::PrivateKey> parsed_keys_;
  std::shared_ptr<ParsingTable> parsing_;  ///< shared with who reads keys, as they may end last
};

class VaultManagerState::Parsing {
 public:
  Parsing(Parsing&&) = default;
  Parsing& operator=(Parsing&&) = delete;
  ~Parsing();

 private:
  friend VaultManagerState;
  Parsing(std::shared_ptr<ParsingTable> table, std::string entry_id, uint64_t number)
      : table_(std::move(table)), entry_id_(std::move(entry_id)), number_(number) {}
  std::shared_ptr<ParsingTable> table_;
  std::string entry_id_;
  uint64_t number_;
};

}  // namespace vostel::vault
