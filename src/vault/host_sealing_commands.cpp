#include "base/log.h"
#include "crypto/entry_binding.h"
#include "vault/command_groups.h"
#include "vault/host_manager.h"
#include "vault/host_update.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::hosts::commands"};

/// The wrapped key that a host already has, for callers that want to keep it.
struct KeptCekWrap {
  std::string encryptedCek, cekNonce;
};
BOOST_DESCRIBE_STRUCT(KeptCekWrap, (), (encryptedCek, cekNonce))

/// The owner and workspace that a host is sealed for.
struct Target {
  std::string host_id;
  std::optional<std::string> team_id, workspace_id;
  std::optional<KeptCekWrap> kept_key;  ///< of personal hosts only

  Target(std::string host_id, std::optional<std::string> team_id, std::optional<std::string> workspace_id,
         std::optional<KeptCekWrap> kept_key)
      : host_id(std::move(host_id)),
        team_id(std::move(team_id)),
        workspace_id(std::move(workspace_id)),
        kept_key(std::move(kept_key)) {
    if (this->team_id == "") this->team_id.reset();
    if (this->team_id) this->kept_key.reset();
  }
};

Result<void> check_host_team(const SshHost& host, const Target& target) {
  if (host.teamId == target.team_id) return {};
  log.warn("[HostManager] requested scope {} is not the host's {} - refusing to seal", in_log(target.team_id),
           in_log(host.teamId));
  return fail("Host is not in the requested team");
}

Result<std::string> build_host_payload_aad(const Target& target) {
  bool names_workspace = target.workspace_id && !target.workspace_id->empty();
  if (target.team_id) {
    if (names_workspace) return fail("A team host is not in a personal workspace");
    return TRY(crypto::team_binding(*target.team_id, target.host_id, "unknown"));
  }
  if (!names_workspace) return fail("A personal host names its personal workspace");
  return crypto::bind_personal_workspace(TRY(crypto::personal_host_binding(target.host_id)),
                                         *target.workspace_id);
}

Error in_detail(const EntryFault& fault, const Target& target) {
  using At = EntryFault::At;
  switch (fault.at) {
    case At::entry_key_text:
      return {"Invalid kept CEK"};
    case At::entry_key_nonce_text:
    case At::entry_key_nonce:
      return {"Invalid kept CEK nonce"};
    case At::entry_key: {
      auto what = target.kept_key  ? "open the host's key"
                  : target.team_id ? "wrap CEK with TEK"
                                   : "wrap CEK with DEK";
      return {fmt::format("Failed to {}: {}", what, fault.cause.description())};
    }
    default:  // no keys to seal with
      return {fault.cause.detail};
  }
}

Task<Result<EncryptedEntry>> seal(account::Scope& scope, const people::TeamKeyManagerState& teams,
                                  SharedHost host, Target target) {
  auto payload = serialize_ssh_host(*host);
  auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));

  EncryptedEntry entry{{.payloadAad = CO_TRY(build_host_payload_aad(target))}, target.host_id};
  if (target.team_id) entry.teamId = *target.team_id;
  if (target.workspace_id) entry.personalWorkspaceId = *target.workspace_id;
  if (target.kept_key) {
    entry.encryptedCek = target.kept_key->encryptedCek;
    entry.cekNonce = target.kept_key->cekNonce;
  }
  auto sealed = target.kept_key ? cipher.seal_again(std::move(entry), as_bytes(payload))
                                : cipher.seal(std::move(entry), as_bytes(payload));
  if (!sealed) co_return std::unexpected(in_detail(sealed.error(), target));
  co_return std::move(*sealed);
}

Task<Result<EncryptedEntry>> host_update_and_encrypt(HostManagerState& hosts, account::Scope& scope,
                                                     const people::TeamKeyManagerState& teams,
                                                     std::string hostId, SecureString updatesJson,
                                                     std::optional<std::string> teamId,
                                                     std::optional<std::string> personalWorkspaceId,
                                                     std::optional<KeptCekWrap> keepWrap) {
  auto updates = record::parse(updatesJson, record::wiped_storage());
  if (!updates) co_return fail("Failed to parse updates JSON: " + updates.error().text);
  auto host = hosts.find(hostId);
  if (!host) co_return fail(fmt::format("Host not found in cache: {}. Please load it first.", hostId));
  Target target(hostId, std::move(teamId), std::move(personalWorkspaceId), std::move(keepWrap));
  CO_TRY(check_host_team(*host, target));

  auto changed = std::make_shared<SshHost>(*host);
  if (auto* members = updates->if_object()) apply_host_updates(*changed, *members);
  std::erase(changed->jumpHostIds, hostId);
  log.debug("[HostManager] host_update_and_encrypt: Applied updates to host {}", hostId);
  hosts.replace(hostId, changed);  // the change stays, even if sealing fails
  co_return co_await seal(scope, teams, std::move(changed), std::move(target));
}

Task<Result<EncryptedEntry>> host_get_encrypted(HostManagerState& hosts, account::Scope& scope,
                                                const people::TeamKeyManagerState& teams, std::string hostId,
                                                std::optional<std::string> teamId,
                                                std::optional<std::string> personalWorkspaceId,
                                                std::optional<KeptCekWrap> keepWrap) {
  auto host = hosts.find(hostId);
  if (!host) co_return fail("Host not found in cache: " + hostId);
  Target target(std::move(hostId), std::move(teamId), std::move(personalWorkspaceId), std::move(keepWrap));
  CO_TRY(check_host_team(*host, target));
  co_return co_await seal(scope, teams, std::move(host), std::move(target));
}

}  // namespace

void add_sealing_commands(bridge::Commands& commands) {
  commands.add("host_update_and_encrypt", bridge::all_windows, host_update_and_encrypt,
               {"hostId", "updatesJson", "teamId", "personalWorkspaceId", "keepWrap"});
  commands.add("host_get_encrypted", bridge::all_windows, host_get_encrypted,
               {"hostId", "teamId", "personalWorkspaceId", "keepWrap"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log,
      {{"host_update_and_encrypt", begins, info,
        "[HostManager] host_update_and_encrypt: Updating host: {hostId} (team: {teamId})"},
       {"host_update_and_encrypt", succeeds, info,
        "[HostManager] host_update_and_encrypt: Successfully updated and encrypted host: {hostId}"},
       {"host_update_and_encrypt", fails, error, "[HostManager] host_update_and_encrypt: {error}"},
       {"host_get_encrypted", begins, info,
        "[HostManager] host_get_encrypted: Getting encrypted entry for host: {hostId}, team_id: {teamId}"},
       {"host_get_encrypted", succeeds, info,
        "[HostManager] host_get_encrypted: Successfully encrypted host: {hostId}"},
       {"host_get_encrypted", fails, error, "[HostManager] host_get_encrypted: {error}"}});
}

}  // namespace vostel::vault
