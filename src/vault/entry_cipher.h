#pragma once

#include <map>
#include <optional>

#include "account/key_manager.h"
#include "crypto/entry_seal.h"
#include "people/teams/team_keys.h"
#include "vault/entry.h"

namespace vostel::vault {

/// What an entry holds. It decides which text the payload must be bound to.
enum class EntryKind { ssh_key, identity, host, folder, fingerprint };
constexpr std::array<std::string_view, 5> texts_of(EntryKind) {
  return {"ssh-key", "identity", "host", "folder", "fingerprint"};
}

/// Why an entry could not be opened or sealed. Converted to an Error, it has the vault's usual message; a
/// command that needs another message uses `at` and `cause`.
struct EntryFault {
  enum class At {
    account,         ///< no account is signed in, and the entry is personal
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
  crypto::CryptoError cause;  ///< its `detail` is the whole message if the fault was found before decrypting
  operator Error() const;
};

/// Opens and seals vault entries of all kinds with copies of the signed-in account's keys, made when
/// this object is created. So it may be used on another thread and outlive the account's session.
///
///     auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));
///     auto opened = TRY(cipher.open(entry, EntryKind::host));
///     auto payload = TRY(read_payload(opened.payload));   // vault/payload_text.h
class EntryCipher {
 public:
  /// Copies the keys of the scope's account and of its teams. Fails if another account has signed in
  /// meanwhile.
  static Task<Result<EntryCipher>> of(account::Scope& scope, const people::TeamKeyManagerState& teams);
  /// The same, but fails unless `user_id` is the signed-in account.
  static Task<Result<EntryCipher>> for_user(std::string user_id, account::Scope& scope,
                                            const people::TeamKeyManagerState& teams);
  /// For callers that hold the key manager's lock.
  EntryCipher(const account::KeyManagerState& keys, const people::TeamKeyManagerState& teams);

  /// Null when no account is signed in. Entries of teams may still open.
  const std::string* user_id() const { return account_ ? &account_->user_id : nullptr; }

  /// Checks that the payload belongs to this record, its owner and its kind before it uses a key.
  Result<crypto::OpenedEntry, EntryFault> open(const EncryptedEntry& entry, EntryKind kind) const;

  /// Seals a payload under a new entry key for the owner that the entry names. The entry must have its id,
  /// team, workspace and `payloadAad` (see crypto/entry_binding.h); its other fields are replaced.
  Result<EncryptedEntry, EntryFault> seal(EncryptedEntry entry, ByteView payload) const;
  /// Seals a payload under the entry's existing key and leaves the wrapped key as it is.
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
