/*
 * Loads, unloads and creates team keys, and reports which are loaded. A stored key comes in
 * wrapped, together with the team's chain: open_team() verifies the chain and opens the key
 * against it, and load() then puts the key into TeamKeyManagerState and pins the chain. In
 * between, the load commands compare the key with the commitment in the chain. Retiring a key
 * shares the first step, but adds the key to a team that is already loaded. The shared state is
 * changed only after the last check has passed.
 */
#include "base/log.h"
#include "people/teams/command_groups.h"
#include "people/teams/new_link.h"
#include "people/teams/sealed_input.h"
#include "people/teams/team_payload.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::commands"};

struct TeamStatus {
  std::string teamId;
  bool isLoaded;
  // This and the role stay empty when the team isn't loaded.
  record::Nullable<int32_t> tekVersion;
  record::Nullable<Role> role;
};
BOOST_DESCRIBE_STRUCT(TeamStatus, (), (teamId, isLoaded, tekVersion, role))

struct GeneratedTeamKey {
  // The new key, wrapped under the account's data key. The plain key isn't returned.
  std::string encryptedTek, tekNonce;
  TeamKeyLink keyLink;
};
BOOST_DESCRIBE_STRUCT(GeneratedTeamKey, (), (encryptedTek, tekNonce, keyLink))

struct NamedTeam {
  std::string name;
  ChainVerification verification;
};
BOOST_DESCRIBE_STRUCT(NamedTeam, (), (name, verification))

void tm_unload_all_team_keys(TeamKeyManagerState& teams) { teams.unload_all(); }

void tm_unload_team_key(TeamKeyManagerState& teams, std::string teamId) { teams.unload_team_key(teamId); }

std::vector<std::string> tm_get_loaded_teams(const TeamKeyManagerState& teams) {
  std::vector<std::string> ids;
  for (auto& [id, team] : teams.keys()) ids.push_back(id);
  return ids;
}

TeamStatus tm_get_team_status(const TeamKeyManagerState& teams, std::string teamId) {
  // The lookup comes first because the next line moves the id away.
  auto* team = teams.find(teamId);
  TeamStatus status{std::move(teamId), team != nullptr, {}, {}};
  if (team) {
    // The first entry is the current version. Retired ones don't show in the status.
    status.tekVersion = team->versions.front().version;
    status.role = team->role;
  }
  return status;
}

// The pointer turns into the answer: null, for a team that isn't loaded, gives false.
bool tm_is_team_loaded(const TeamKeyManagerState& teams, std::string teamId) { return teams.find(teamId); }

Result<bool> tm_set_team_role(TeamKeyManagerState& teams, std::string teamId, record::TextOf<Role> role) {
  // The role arrives as text. Text that read_role() rejects ends the command before the state is
  // touched.
  return teams.set_role(teamId, TRY(read_role(role)));
}

/// A team key of this account, opened and checked against the team's chain.
struct OpenedTeam {
  std::string user_id;
  VerifiedChain chain;
  // The version that the caller named for the key. It can be lower than the chain's current one
  // when a key is being retired.
  int32_t version;
  UnwrappedTek tek;
};

Task<Result<OpenedTeam>> open_team(account::Scope& scope, TeamChains& chains, std::string team_id,
                                   OwnKeyWrap own, KeyChain served) {
  auto [user_id, data_key] = CO_TRY(co_await signed_in(scope));
  // Both the id and the chain are moved in, so the code below takes the id from the verified
  // chain.
  auto chain = CO_TRY(co_await chains.verify(user_id, std::move(team_id), std::move(served)));
  // The result goes through chains.noted() before CO_TRY, as in km_accept_team_invite, so that a
  // refusal reaches TeamChains too.
  auto tek = CO_TRY(chains.noted(chain.team_id, open_team_tek(chain, data_key, own)));
  co_return OpenedTeam{std::move(user_id), std::move(chain), own.tekVersion, std::move(tek)};
}

/// Loads the key, and stores the verified head of the chain.
Task<Result<ChainVerification>> load(account::Scope& scope, TeamKeyManagerState& teams, TeamChains& chains,
                                     OpenedTeam team, Role role, bool proven) {
  // These names refer into `team`, which the coroutine holds by value, so they stay valid while
  // pin() is awaited.
  auto& [user_id, chain, version, tek] = team;
  // The scope may have closed while the chain was being verified. Nothing suspends from here until
  // the key is loaded, so the check of the offered key and the load see the same state.
  CO_TRY(scope.require_open());
  CO_TRY(teams.check_offered_tek(chain.team_id, version, tek.key));
  // Moves the key out, so the check above has to come first. tek.first_use isn't affected and is
  // read again below.
  teams.load(chain.team_id, {std::move(tek.key), version, chain.current_key().link_hash, proven}, role,
             tek.first_use);
  teams.note_members(chain.team_id, chain.members);
  auto verification = chain_root(chain, tek.first_use);
  // Pinning comes last: a key that is refused above leaves no new pin behind.
  co_await chains.pin(user_id, chain.team_id, verification);
  co_return verification;
}

Task<Result<ChainVerification>> tm_load_team_key(account::Scope& scope, TeamKeyManagerState& teams,
                                                 TeamChains& chains, std::string teamId,
                                                 std::string encryptedTek, std::string tekNonce,
                                                 int32_t tekVersion, record::TextOf<Role> role,
                                                 KeyChain keyChain) {
  // Read first, so that a bad role fails before the chain is verified.
  auto own_role = CO_TRY(read_role(role));
  auto team = CO_TRY(co_await open_team(scope, chains, std::move(teamId),
                                        {std::move(encryptedTek), std::move(tekNonce), tekVersion},
                                        std::move(keyChain)));
  // open_team() leaves this check to its callers. It ties the key to the commitment that the chain
  // holds for this version.
  CO_TRY(verify_chain_key_commitment(team.chain, tekVersion, team.tek.key));
  // The key hasn't opened any team data yet, so it is loaded as not proven.
  // km_create_team_invite_blob asks for a proven key.
  co_return co_await load(scope, teams, chains, std::move(team), own_role, false);
}

Task<Result<NamedTeam>> tm_load_team_and_get_name(account::Scope& scope, TeamKeyManagerState& teams,
                                                  TeamChains& chains, std::string teamId,
                                                  std::string encryptedTek, std::string tekNonce,
                                                  int32_t tekVersion, record::TextOf<Role> role,
                                                  std::string encryptedPayload, std::string payloadNonce,
                                                  KeyChain keyChain) {
  auto own_role = CO_TRY(read_role(role));
  auto team = CO_TRY(co_await open_team(scope, chains, std::move(teamId),
                                        {std::move(encryptedTek), std::move(tekNonce), tekVersion},
                                        std::move(keyChain)));
  CO_TRY(verify_chain_key_commitment(team.chain, tekVersion, team.tek.key));
  auto sealed = CO_TRY(read_sealed({std::move(encryptedPayload), std::move(payloadNonce)}, "payload"));
  // Done with the key that was just opened, before it is loaded. If the payload doesn't open, the
  // command ends and the team's state stays as it was.
  auto payload = open_team_payload(sealed, team.tek.key, team.chain.team_id);
  if (!payload) co_return fail(fmt::format("Payload decryption failed: {}", payload.error().description()));
  auto name = CO_TRY(read_team_payload(*payload)).name;
  // Opening the payload has shown that the key works, hence `true` for proven. The name is
  // returned only if the load succeeds as well.
  co_return NamedTeam{std::move(name),
                      CO_TRY(co_await load(scope, teams, chains, std::move(team), own_role, true))};
}

/// Adds an earlier key to a loaded team, for entries that are still sealed under it.
Task<Result<bool>> tm_retire_team_key(account::Scope& scope, TeamKeyManagerState& teams, TeamChains& chains,
                                      std::string teamId, std::string encryptedTek, std::string tekNonce,
                                      int32_t tekVersion, KeyChain keyChain) {
  auto team = CO_TRY(co_await open_team(scope, chains, std::move(teamId),
                                        {std::move(encryptedTek), std::move(tekNonce), tekVersion},
                                        std::move(keyChain)));
  CO_TRY(scope.require_open());
  // An old key may join only a team whose loaded key agrees with this chain.
  CO_TRY(teams.check_loaded_key_chain(team.chain));
  // The key is stored with its own version: for a team at version 3, retiring the key of version 2
  // adds that key as 2.
  co_return teams.add_retired_tek(team.chain.team_id, {std::move(team.tek.key), tekVersion});
}

/// Creates the first key of a new team. The page sends it to the server, and then loads it like any other
/// key.
Task<Result<GeneratedTeamKey>> tm_generate_team_tek_passwordless(account::Scope& scope, std::string teamId,
                                                                 std::string expectedUserId) {
  // Held until the end, because the session's data key is read further down.
  auto held = CO_TRY(co_await scope.hold());
  // The session is used below without a null check, so this call must fail when nobody is signed
  // in.
  auto signing_key = CO_TRY(held->load_signing_key(expectedUserId));
  auto team_key = crypto::Key32::random();
  // The link has to exist before the key can be wrapped, since the wrapping is bound to the link's
  // hash. Loading the key later takes that hash from the chain.
  auto link = make_root_link(teamId, {expectedUserId, signing_key}, team_key);
  // The last argument is the first-use flag. It is false because the account creates this chain
  // itself and doesn't take it over from a server.
  auto wrapped = CO_TRY(wrap_tek(team_key, held->session()->data_key,
                                 {teamId, link_hash(teamId, link), link.tekVersion}, false));
  auto [ciphertext, nonce] = crypto::to_text(wrapped);
  co_return GeneratedTeamKey{std::move(ciphertext), std::move(nonce), std::move(link)};
}

}  // namespace

// Unloading all keys and creating a key are limited to the main window; the other commands are
// open to all windows.
void add_key_commands(bridge::Commands& commands) {
  using bridge::all_windows, bridge::main_window;
  commands.add("tm_unload_all_team_keys", main_window, tm_unload_all_team_keys);
  commands.add("tm_unload_team_key", all_windows, tm_unload_team_key, {"teamId"});
  commands.add("tm_get_loaded_teams", all_windows, tm_get_loaded_teams);
  commands.add("tm_get_team_status", all_windows, tm_get_team_status, {"teamId"});
  commands.add("tm_is_team_loaded", all_windows, tm_is_team_loaded, {"teamId"});
  commands.add("tm_set_team_role", all_windows, tm_set_team_role, {"teamId", "role"});
  commands.add("tm_load_team_key", all_windows, tm_load_team_key,
               {"teamId", "encryptedTek", "tekNonce", "tekVersion", "role", "keyChain"});
  commands.add("tm_load_team_and_get_name", all_windows, tm_load_team_and_get_name,
               {"teamId", "encryptedTek", "tekNonce", "tekVersion", "role", "encryptedPayload",
                "payloadNonce", "keyChain"});
  commands.add("tm_retire_team_key", all_windows, tm_retire_team_key,
               {"teamId", "encryptedTek", "tekNonce", "tekVersion", "keyChain"});
  commands.add("tm_generate_team_tek_passwordless", main_window, tm_generate_team_tek_passwordless,
               {"teamId", "expectedUserId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // Lists the commands that return a Result. The others here have no error to report.
  commands.add_error_log(log, "[Teams] {command}: {error}",
                         {"tm_set_team_role", "tm_load_team_key", "tm_load_team_and_get_name",
                          "tm_retire_team_key", "tm_generate_team_tek_passwordless"});
  // The texts name the team, version and role, but none of the arguments that carry encrypted
  // data.
  commands.add_log(
      log,
      {{"tm_unload_all_team_keys", begins, info, "[Teams] tm_unload_all_team_keys: Unloading all team keys"},
       {"tm_unload_team_key", begins, info, "[Teams] tm_unload_team_key: Unloading TEK for team {teamId}"},
       {"tm_load_team_key", begins, info,
        "[Teams] tm_load_team_key: Loading TEK for team {teamId} (version={tekVersion}, role={role})"},
       {"tm_load_team_key", succeeds, info,
        "[Teams] tm_load_team_key: Successfully loaded TEK for team {teamId} (v{tekVersion})"},
       {"tm_load_team_and_get_name", begins, info,
        "[Teams] tm_load_team_and_get_name: Loading TEK and decrypting name for team {teamId}"},
       {"tm_load_team_and_get_name", succeeds, info,
        "[Teams] tm_load_team_and_get_name: SUCCESS - team {teamId}"},
       {"tm_generate_team_tek_passwordless", begins, info,
        "[Teams] tm_generate_team_tek_passwordless: Generating new TEK (passwordless)"},
       {"tm_generate_team_tek_passwordless", succeeds, info,
        "[Teams] tm_generate_team_tek_passwordless: TEK generated successfully"}});
}

}  // namespace vostel::people
