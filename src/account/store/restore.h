#pragma once

#include <variant>

#include "account/store/local_accounts.h"
#include "account/store/local_vault_rows.h"
#include "account/store/offline_sessions.h"
#include "account/store/registry.h"

/// Decides which account may be opened on this device without a server. Each decision is a single group of
/// statements, so its data can't change meanwhile.
namespace vostel::account {

/// The reason: a word like "no_offline_session" that the pages know, or a whole sentence.
struct Refusal {
  std::string reason;
};
template <class T>
using OrRefusal = cache::CacheResult<std::variant<T, Refusal>>;

/// Return the account to open: the first for an account that the user has chosen, the second without a
/// choice. The second returns nothing when there is none to open.
std::variant<std::string, Refusal> local_unlock_status(std::string_view requested, bool tampered,
                                                       const std::vector<LocalAccountSummary>& accounts);
std::variant<std::optional<std::string>, Refusal> pick_local_account(
    const std::optional<std::string>& active_user, bool tampered,
    const std::vector<LocalAccountSummary>& accounts);

/// Checks that the device may switch to this account now.
Result<void> check_unlocked_account(std::string_view requested, const std::optional<std::string>& unlocked,
                                    bool known_on_device);

struct RestoredSession {
  RememberedSession remembered;
  OfflineSession offline;
  AccountSlotOwner slot;  ///< where its session key is
};
/// Without a requested user, the device chooses the account.
OrRefusal<RestoredSession> restore_local_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                 Keychain& keychain,
                                                 const std::optional<std::string>& requested);

struct LocalVaultSession {
  LocalVaultRecord vault;
  RememberedSession remembered;
};
OrRefusal<LocalVaultSession> check_local_restore(cache::Database& db, const crypto::DeviceKeys& keys,
                                                 std::string_view user_id);

/// Completes the move of a local vault to a server: deletes its row if the open data key is really the
/// vault's. Returns nothing on success.
cache::CacheResult<std::optional<Refusal>> finish_local_upgrade(cache::Database& db,
                                                                const crypto::DeviceKeys& keys,
                                                                std::string_view user_id,
                                                                const crypto::Key32& data_key);

}  // namespace vostel::account
