/*
 * Seals entries of a team with its key in use, and opens entry keys that are wrapped under any
 * version this device holds. A write to an existing entry goes through bind_team_write, which
 * opens the entry's key and wraps it again only if it was under an earlier version.
 */
#include "vault/sharing/team_entries.h"

#include "base/log.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::teams::team_key_manager"};

using crypto::CryptoError, crypto::EntryOwner, crypto::Kind, crypto::refuse;

Result<void, CryptoError> require_writer(const people::TeamKey& team) {
  if (team.role == people::Role::viewer)
    return refuse(Kind::invalid_key, "Insufficient permissions to encrypt");
  return {};
}

}  // namespace

Result<crypto::SealedEntry, CryptoError> encrypt_for_team(const people::TeamKey& team, ByteView payload,
                                                          std::string_view bound_to) {
  TRY(require_writer(team));
  return crypto::seal_entry(payload, bound_to, EntryOwner::team(team.key()));
}

// Tries the versions in order until one unwraps the key. Empty when none does.
std::optional<OpenedTeamCek> open_team_cek(const people::TeamKey& team, const crypto::Sealed& wrapped) {
  // Must stay a reference: is_current compares addresses, and a copy would never equal the front.
  for (auto& held : team.versions)
    if (auto key = EntryOwner::team(held.key).unwrap(wrapped))
      return OpenedTeamCek{std::move(*key), &held == &team.versions.front()};
  return {};
}

Result<TeamWriteBinding, CryptoError> bind_team_write(const people::TeamKey& team, std::string_view team_id,
                                                      const crypto::Sealed& wrapped) {
  auto opened = open_team_cek(team, wrapped);
  if (!opened)
    return refuse(
        Kind::decryption_failed,
        fmt::format("The entry key is wrapped under a team key of team {} this device does not hold",
                    team_id));
  TeamWriteBinding binding{.tekVersion = team.versions.front().version};
  // With versions 3 and 2 held, a key under 3 returns just version 3, while one under 2 also gets
  // a new ciphertext and nonce under 3. A viewer is refused only in the second case, which
  // encrypts.
  if (opened->is_current) return binding;
  TRY(require_writer(team));
  auto [ciphertext, nonce] = crypto::to_text(TRY(EntryOwner::team(team.key()).wrap(opened->key)));
  log.info("[TeamKeyManager] bind_team_write: Re-wrapped a write of team {} for TEK v{}", team_id,
           binding.tekVersion);
  binding.encryptedCek = std::move(ciphertext);
  binding.cekNonce = std::move(nonce);
  return binding;
}

}  // namespace vostel::vault
