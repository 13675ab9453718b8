#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "account/scope.h"
#include "crypto/hash.h"
#include "rt/signal.h"
#include "vault/entry_cipher.h"
#include "vault/kdf_budget.h"
#include "vault/payload.h"
#include "wire/keys/private_key.h"

namespace vostel::vault {

/// An opened payload, shared by all its users. Its secrets are wiped with the last reference.
using SharedPayload = std::shared_ptr<const DecryptedPayload>;

/// An SSH key or an identity that is open.
struct HeldEntry {
  std::optional<std::string> team_id;  ///< none for a personal entry
  SharedPayload payload;
  crypto::Digest seal;  ///< of the sealed payload that it came from; equal digests mean equal entries
};

crypto::Digest seal_of(const EncryptedEntry& record);
/// Opens an SSH key or an identity.
Result<HeldEntry> open_held_entry(const EncryptedEntry& record, EntryKind kind, const EntryCipher& cipher);

/// Why the vault has no credential for a host.
enum class HostCredentialError {
  NotLoaded,   ///< the entry hasn't been opened
  OtherVault,  ///< a team's host may only use credentials of its own team
};

/// The open SSH keys and identities of the signed-in account, and the private keys read from them ahead of
/// use. Code that connects gets credentials here:
///
///     auto credential = vault.host_credential(host.identityId, host.teamId);
///     co_await rt::within(30s, vault.parsing_ended(id));  // the key may be being read right now
///     auto key = vault.parsed_key(id);
///
/// Used on the back end's thread.
class VaultManagerState {
 public:
  /// `kdf_budget` limits the cost of reading the keys of teams ahead of use.
  VaultManagerState(account::Scope& scope, KdfBudget& kdf_budget);

  /// Stores an entry. Fails if the account that it was opened for is no longer signed in. It replaces an
  /// earlier entry with this id; a key read from that one is kept only if private key and passphrase are the
  /// same.
  Result<void> load_entry(const std::string& entry_id, HeldEntry entry);

  /// Null when the entry isn't open.
  const HeldEntry* entry(const std::string& entry_id) const;

  /// Returns the credential that a host signs in with. `host_team` is empty for a personal host, which may
  /// use every entry.
  Result<SharedPayload, HostCredentialError> host_credential(
      const std::string& entry_id, const std::optional<std::string>& host_team) const;

  /// The private key read from an entry, if it has been read.
  std::optional<wire::PrivateKey> parsed_key(const std::string& entry_id) const;
  /// Stores a key for later callers if the entry that it was read from is still open and unchanged.
  void store_parsed_key(const std::string& entry_id, const SharedPayload& read_from, wire::PrivateKey key);

  /// Exists while a key is being read ahead of use.
  class Parsing;
  /// Returns nothing if the entry's key is already being read.
  std::optional<Parsing> begin_parsing(const std::string& entry_id);
  bool is_parsing(const std::string& entry_id) const { return parsing_->running.contains(entry_id); }
  /// Whether someone waits for this entry's key to be read, so that it should come before others.
  bool is_awaited(const std::string& entry_id) const;
  /// Waits until this entry's key is no longer being read, with or without success.
  Task<> parsing_ended(std::string entry_id) const { return wait_until_ended(parsing_, std::move(entry_id)); }

  /// Drops an entry and its key. False when it wasn't open.
  bool unload_entry(const std::string& entry_id);
  /// The same for an entry that is about to change, open or not.
  void invalidate_entry(const std::string& entry_id);
  void clear_all();
  void close() { clear_all(); }

  /// Reads an entry's private key and stores it for later callers, even if this caller is cancelled first: a
  /// key derivation can't be stopped.
  Task<Result<wire::PrivateKey, wire::KeyError>> read_private_key(std::string entry_id, SharedPayload entry);

  KdfBudget& kdf_budget() { return kdf_budget_; }

 private:
  struct ParsingTable {
    explicit ParsingTable(const rt::Executor& executor) : changed(executor) {}
    struct Reader {
      uint64_t number;
      bool is_awaited = false;
    };
    std::unordered_map<std::string, Reader> running;  ///< by entry
    uint64_t last_number = 0;
    rt::Signal changed;
  };
  static Task<> wait_until_ended(std::shared_ptr<ParsingTable> parsing, std::string entry_id);

  account::Scope& scope_;
  KdfBudget& kdf_budget_;
  std::unordered_map<std::string, HeldEntry> entries_;
  std::unordered_map<std::string, wire::PrivateKey> parsed_keys_;
  std::shared_ptr<ParsingTable> parsing_;  ///< shared with the readers of keys, which may outlive this object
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
