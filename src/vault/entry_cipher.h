#pragma once

#include <map>
#include <optional>

#include "account/key_manager.h"
#include "crypto/entry_seal.h"
#include "people/teams/team_keys.h"
#include "vault/entry.h"

namespace vostel::vault {

/// What an entry holds. It decides what the text that the payload is bound to must say.
enum class EntryKind { ssh_key, identity, host, folder, fingerprint };

/// Why an entry could not be opened or sealed. As an Error it has the vault's own words; a command that must
/// say it otherwise has `at` and `cause`.
struct EntryFault {
  enum class At {
    account,         ///< nobody is signed in, and the entry is personal
    binding,         ///< the payload belongs to another record, team or workspace
    team_key,        ///< not loaded
    entry_key_text,  ///< these four: not base64
    entry_key_nonce_text,
    payload_text,
    payload_nonce_text,
    entry_key_nonce,  ///< these two: not 12 bytes
    payload_nonce,
    entry_key,  ///< does not open, or can't be wrapped
    payload,    ///< does not open
  };
  At at;
  crypto::CryptoError cause;  ///< its `detail` is the whole sentence where no cipher was asked
  operator Error() const;
};

/// Opens and seals vault entries of all kinds with the keys that the signed-in account had at one moment. It
/// owns copies of them, so it may go to another thread, and outlive the account's session.
///
///     auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));
///     auto opened = TRY(cipher.open(entry, EntryKind::host));
///     auto payload = TRY(read_payload(opened.payload));   // vault/payload_text.h
class EntryCipher {
 public:
  /// Takes the keys of the scope's account and of its teams. Fails when another account has taken its place.
  static Task<Result<EntryCipher>> of(account::Scope& scope, const people::TeamKeyManagerState& teams);
  /// The same for `user_id` only; fails when that account isn't the one that is signed in.
  static Task<Result<EntryCipher>> for_user(std::string user_id, account::Scope& scope,
                                            const people::TeamKeyManagerState& teams);
  /// For who holds the key manager's lock.
  EntryCipher(const account::KeyManagerState& keys, const people::TeamKeyManagerState& teams);

  /// Null when nobody is signed in. Entries of teams may open all the same.
  const std::string* user_id() const { return account_ ? &account_->user_id : nullptr; }

  /// Checks that the payload belongs to this record, its owner and its kind, and only then uses a key.
  Result<crypto::OpenedEntry, EntryFault> open(const EncryptedEntry& entry, EntryKind kind) const;

  /// Seals a payload under a new entry key for the owner that the entry names. The entry brings its id, team,
  /// workspace and `payloadAad` (see crypto/entry_binding.h); what else it holds is replaced.
  Result<EncryptedEntry, EntryFault> seal(EncryptedEntry entry, ByteView payload) const;
  /// Seals a payload under the key that the entry has, and leaves that key's two texts as they are.
  Result<EncryptedEntry, EntryFault> seal_again(EncryptedEntry entry, ByteView payload) const;

 private:
  struct Account {
    std::string user_id;
    crypto::Key32 data_key;
  };
  Result<crypto::EntryOwner, EntryFault> owner_of(const EncryptedEntry& entry, bool personal) const;
  Result<void, EntryFault> check_binding(const EncryptedEntry& entry, EntryKind kind, bool personal) const;

  std::optional<Account> account_;
  std::map<std::string, crypto::Key32, std::less<>> team_keys_;
};

}  // namespace vostel::vault
