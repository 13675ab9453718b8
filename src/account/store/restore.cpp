/*
 * Decides from stored rows whether an account can be opened without a server, and gathers what is
 * needed to open it. A remembered account goes through a chain of checks: pick a candidate, load
 * its remembered session, read the permit key from its credential slot, load the offline session
 * with that key, then compare the two. Local vaults have their own, shorter check, and a last step
 * that removes the vault row once a server has the account. An expected "no" travels as a Refusal
 * inside a successful result, while storage failures leave through TRY as errors.
 */
#include "account/store/restore.h"

#include <algorithm>

#include "account/store/device_state.h"

namespace vostel::account {
namespace {

// A requested account yields either its id or a refusal; only the path without a request can yield
// an empty optional.
std::variant<std::optional<std::string>, Refusal> choose(const std::optional<std::string>& requested,
                                                         const DeviceState& state,
                                                         const std::vector<LocalAccountSummary>& accounts) {
  if (!requested) return pick_local_account(state.activeUserId, state.tampered, accounts);
  auto chosen = local_unlock_status(*requested, state.tampered, accounts);
  if (auto* refusal = std::get_if<Refusal>(&chosen)) return std::move(*refusal);
  return std::get<std::string>(std::move(chosen));
}

}  // namespace

std::variant<std::string, Refusal> local_unlock_status(std::string_view requested, bool tampered,
                                                       const std::vector<LocalAccountSummary>& accounts) {
  if (tampered) return Refusal{"tampered"};
  auto account = std::ranges::find(accounts, requested, &LocalAccountSummary::userId);
  if (account == accounts.end()) return Refusal{"unknown_account"};
  // The order of the checks decides which reason is reported: an inactive account that isn't
  // remembered either gives "account_inactive".
  if (!account->is_active()) return Refusal{"account_inactive"};
  if (!account->remembered) return Refusal{"no_remembered_session"};
  if (!account->hasOfflineSession) return Refusal{"no_offline_session"};
  return account->userId;
}

std::variant<std::optional<std::string>, Refusal> pick_local_account(
    const std::optional<std::string>& active_user, bool tampered,
    const std::vector<LocalAccountSummary>& accounts) {
  if (tampered) return Refusal{"tampered"};
  if (active_user) {
    auto account = std::ranges::find(accounts, *active_user, &LocalAccountSummary::userId);
    if (account != accounts.end() && !account->is_active()) return Refusal{"account_inactive"};
    // The active user is returned even if it isn't in the list or has no stored session.
    // restore_local_session finds that out when it loads the sessions.
    return active_user;
  }
  // Without an active user, the choice must be unambiguous: of three accounts where one opens
  // locally, that one is taken; if two do, the user has to choose.
  auto first = std::ranges::find_if(accounts, &LocalAccountSummary::opens_locally);
  if (first == accounts.end()) return std::nullopt;
  if (std::ranges::count_if(accounts, &LocalAccountSummary::opens_locally) > 1)
    return Refusal{"multiple_local_accounts"};
  return first->userId;
}

// Asking for the account that is already unlocked passes the first check, but it must still be
// known on the device.
Result<void> check_unlocked_account(std::string_view requested, const std::optional<std::string>& unlocked,
                                    bool known_on_device) {
  if (unlocked && *unlocked != requested) return fail("Another account is unlocked; suspend it first");
  if (!known_on_device) return fail("Unknown account");
  return {};
}

OrRefusal<RestoredSession> restore_local_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                 Keychain& keychain,
                                                 const std::optional<std::string>& requested) {
  auto state = TRY(load_device_state(db, keys, keychain));
  auto chosen = choose(requested, state, TRY(load_local_accounts(db, keys)));
  if (auto* refusal = std::get_if<Refusal>(&chosen)) return std::move(*refusal);
  auto& candidate = std::get<0>(chosen);
  if (!candidate) return Refusal{"no_candidate_user"};
  const std::string& user_id = *candidate;

  // TRY isn't used here because corruption has to become a refusal, while other errors are passed
  // on unchanged.
  auto remembered = load_remembered_session(db, keys, user_id);
  if (!remembered && remembered.error().kind == cache::Kind::CorruptionDetected)
    return Refusal{"remembered_session_tampered"};
  if (!remembered) return std::unexpected(std::move(remembered.error()));
  if (!*remembered) return Refusal{"no_remembered_session"};

  auto slot = TRY(lookup_account_slot_owner(db, keys, user_id));
  auto permit_key = TRY(read_offline_permit_key(keychain, user_id, slot));
  auto offline = load_offline_session(db, keys, user_id, permit_key);
  if (!offline) {
    switch (offline.error().kind) {
      case cache::Kind::InvalidState:
        return Refusal{"offline_permit_expired"};
      case cache::Kind::CorruptionDetected:
        return Refusal{"offline_session_tampered"};
      default:
        return std::unexpected(std::move(offline.error()));
    }
  }
  if (!*offline) return Refusal{"no_offline_session"};

  // This refers into `offline`, so all checks on it must come before the return statement moves
  // the session out.
  const OfflineSessionSnapshot& snapshot = (*offline)->snapshot;
  if (snapshot.status.needsRecovery) return Refusal{"needs_recovery"};
  if (snapshot.status.needsSetup) return Refusal{"needs_setup"};
  // Both sessions must be of the same data key version: a remembered 3 with a snapshot at 4 is
  // refused.
  if (snapshot.encryptionData.dekVersion != (*remembered)->dekVersion) return Refusal{"dek_version_mismatch"};
  return RestoredSession{std::move(**remembered), std::move(**offline), std::move(slot)};
}

OrRefusal<LocalVaultSession> check_local_restore(cache::Database& db, const crypto::DeviceKeys& keys,
                                                 std::string_view user_id) {
  auto vault = TRY(read_local_vault(db, keys, user_id));
  if (!vault) return Refusal{"not_a_local_account"};
  // A registry row rules out this path even while the vault row still exists, as between recording
  // the account and finish_local_upgrade.
  if (TRY(read_registry_entry(db, keys, user_id))) return Refusal{"recorded_with_server"};
  auto remembered = TRY(load_remembered_session(db, keys, user_id));
  if (!remembered) return Refusal{"no_remembered_session"};
  return LocalVaultSession{std::move(*vault), std::move(*remembered)};
}

cache::CacheResult<std::optional<Refusal>> finish_local_upgrade(cache::Database& db,
                                                                const crypto::DeviceKeys& keys,
                                                                std::string_view user_id,
                                                                const crypto::Key32& data_key) {
  // The registry row is required first, so that the vault row is never dropped for an account that
  // has no record of its server.
  if (!TRY(read_registry_entry(db, keys, user_id)))
    return Refusal{"Record the account with its server first"};
  // A missing vault row counts as success, so the call can be repeated after it has completed.
  if (!TRY(read_local_vault(db, keys, user_id))) return std::nullopt;
  if (TRY(drop_superseded_local_vault(db, keys, user_id, data_key))) return std::nullopt;
  return Refusal{"The open vault is not this local account's"};
}

}  // namespace vostel::account
