/*
 * Lets pages seal a team's entries, prepare writes to them and replace the team's key. Each
 * command first makes sure that the account the page expects is the one signed in, then works with
 * the teams held in TeamKeyManagerState. A rotation takes longest: it verifies the key chain,
 * confirms each recipient's keys, computes the new key and its wraps on a blocking thread, and
 * installs the key last. The account and the team can change whenever a command is suspended, so
 * they are checked again after such points.
 */
#include "base/log.h"
#include "crypto/entry_binding.h"
#include "people/teams/person_check.h"
#include "people/teams/sealed_input.h"
#include "people/teams/team_chains.h"
#include "rt/threads.h"
#include "vault/payload_text.h"
#include "vault/sharing/command_groups.h"
#include "vault/sharing/rotation.h"
#include "vault/sharing/team_entries.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::teams::commands"};

using people::TeamChains, people::TeamKeyManagerState;

// The fields are described by name for conversion, so renaming one changes what the command
// accepts.
struct RotateTeamTekMemberInput {
  std::string userId, x25519PublicKey;
  std::optional<crypto::SignedKeyList> signedKeyList;
  std::optional<people::KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekMemberInput, (), (userId, x25519PublicKey, signedKeyList, keyTransparency))

struct RotateTeamTekInput {
  std::string teamId;
  std::vector<RotateTeamTekEntryInput> entries;
  std::vector<RotateTeamTekMemberInput> members;
  // The private key is this account's exchange key, sealed with its data key; expectedUserId is
  // this account. The last two fields are one ciphertext and its nonce, which the rotation
  // receives as its payload.
  std::string inviterEncryptedPrivateKey, inviterPrivateKeyNonce, expectedUserId, encryptedPayload,
      payloadNonce;
  people::KeyChain keyChain;
};
BOOST_DESCRIBE_STRUCT(RotateTeamTekInput, (),
                      (teamId, entries, members, inviterEncryptedPrivateKey, inviterPrivateKeyNonce,
                       expectedUserId, encryptedPayload, payloadNonce, keyChain))

Task<Result<crypto::SealedFields>> tm_encrypt_team_entry(account::Scope& scope,
                                                         const TeamKeyManagerState& teams, std::string teamId,
                                                         SecureString payload, std::string entryId,
                                                         std::string expectedUserId) {
  // Ties the sealed entry to its team, id and payload type: opening it needs the same text, which
  // is why the text is returned along with the fields. A payload that gives no binding fails
  // before the account is held.
  auto bound_to = CO_TRY(crypto::team_binding(teamId, entryId, payload_type(payload)));
  auto held = CO_TRY(co_await scope.hold());
  CO_TRY(held->require_user(expectedUserId));
  // Looked up after the last co_await, because the team could be unloaded during a suspension and
  // the pointer would then be stale.
  auto* team = CO_TRY(teams.require(teamId));
  auto entry = CO_TRY(encrypt_for_team(*team, as_bytes(payload), bound_to));
  co_return crypto::to_fields(entry, std::move(bound_to));
}

Task<Result<TeamWriteBinding>> tm_bind_team_write(account::Scope& scope, const TeamKeyManagerState& teams,
                                                  std::string teamId, std::string encryptedCek,
                                                  std::string cekNonce, std::string expectedUserId) {
  auto held = CO_TRY(co_await scope.hold());
  CO_TRY(held->require_user(expectedUserId));
  using Fault = crypto::SealedTextFault;
  auto wrapped = crypto::from_text({std::move(encryptedCek), std::move(cekNonce)});
  // A nonce that decodes to the wrong length has its own message. The faults left after this are
  // about decoding, and the message names the field that caused them.
  if (!wrapped && wrapped.error() == Fault::nonce_length) co_return fail("Invalid cekNonce length");
  if (!wrapped)
    co_return fail(fmt::format("Invalid {}: Base64 decoding failed: {}",
                               wrapped.error() == Fault::nonce_encoding ? "cekNonce" : "encryptedCek",
                               crypto::base64_fault));
  auto* team = CO_TRY(teams.require(teamId));
  // Unwrapped and returned anew because bind_team_write has another error type than this command.
  co_return CO_TRY(bind_team_write(*team, teamId, *wrapped));
}

/// Returns everyone who is to receive the new key, each with keys that are confirmed to be theirs.
Task<Result<std::vector<people::KeyRecipient>>> confirm_members(
    people::PersonCheck& people, std::string own_id, const people::VerifiedChain& chain,
    std::vector<RotateTeamTekMemberInput> members) {
  std::vector<people::KeyRecipient> recipients;
  // Copies from the members instead of moving, since the second loop still needs them.
  for (auto& member : members)
    recipients.push_back({member.userId, member.x25519PublicKey,
                          CO_TRY(people::require_key_list(member.signedKeyList, member.userId))});
  // Checks the whole list against the chain before the first confirmation, so a wrong set of
  // recipients fails without waiting for any of them.
  CO_TRY(people::check_rotation_recipients(chain, own_id, recipients));
  // One after another. The first member who can't be confirmed ends the rotation, and no partial
  // list is returned.
  for (auto& member : members)
    CO_TRY(co_await people.confirm(
        own_id,
        {std::move(member.userId), std::move(member.signedKeyList), std::move(member.keyTransparency)},
        {people::ServedKey::Kind::x25519, std::move(member.x25519PublicKey)}));
  co_return recipients;
}

Task<Result<RotateTeamTekResult>> tm_rotate_team_tek(account::Scope& scope, TeamKeyManagerState& teams,
                                                     TeamChains& chains, people::PersonCheck& people,
                                                     RotateTeamTekInput input) {
  // A reference into `input`, used until the rotation is built, so expectedUserId must not be
  // moved out before then.
  auto& own_id = input.expectedUserId;
  // The data key is needed at once to open the exchange key, and later goes into the rotation with
  // the other two.
  auto [data_key, signing_key] = CO_TRY(co_await load_owner_keys(scope, own_id));
  auto exchange_key = CO_TRY(
      crypto::open_exchange_key({input.inviterEncryptedPrivateKey, input.inviterPrivateKeyNonce}, data_key));
  // The verified chain is the measure for what follows: the recipients and the loaded team key are
  // both checked against it.
  auto chain = CO_TRY(co_await chains.verify(own_id, input.teamId, std::move(input.keyChain)));
  auto members = CO_TRY(co_await confirm_members(people, own_id, chain, std::move(input.members)));

  // The steps above were suspended several times. From here to the start of the blocking work
  // there is no co_await, so the result of teams.find can be dereferenced on the strength of the
  // check just before it.
  CO_TRY(scope.require_open());
  CO_TRY(teams.check_loaded_key_chain(chain));
  // Takes over the keys, entries and members, as it is about to run on another thread. The chain
  // is not moved, because it is needed for the second check afterwards.
  TeamRotation rotation{.chain = chain,
                        .team = teams.find(input.teamId)->without_keys_known_outside(chain),
                        .own_id = own_id,
                        .signing_key = std::move(signing_key),
                        .exchange_key = std::move(exchange_key),
                        .data_key = std::move(data_key),
                        .entries = std::move(input.entries),
                        .members = std::move(members),
                        .payload = {std::move(input.encryptedPayload), std::move(input.payloadNonce)}};
  // The lambda owns the rotation while it runs. It isn't mutable, so run() has to be const and
  // returns all that it makes.
  auto rotated =
      CO_TRY(co_await rt::run_blocking([rotation = std::move(rotation)] { return rotation.run(); }));
  // Until both checks pass, the held team keys are unchanged; a failure here discards the new key
  // and the wraps. No co_await may come between the checks and the installation.
  CO_TRY(scope.require_open());
  CO_TRY(teams.check_loaded_key_chain(chain));  // the team may have been unloaded or got another key
  teams.install_rotated_tek(input.teamId, std::move(rotated.key));
  log.info("[Teams] tm_rotate_team_tek: Team {} is on TEK v{} ({} entries re-wrapped, {} members re-keyed)",
           input.teamId, rotated.result.newTekVersion, rotated.result.entries.size(),
           rotated.result.members.size());
  // A member of a local isn't moved implicitly, so without std::move the whole result would be
  // copied.
  co_return std::move(rotated.result);
}

}  // namespace

// The names listed for a command stand for its handler's parameters in order, after the scope and
// the other state that pages don't send. That is how "payloadJson" and "payload" both reach the
// parameter `payload`.
void add_team_entry_commands(bridge::Commands& commands) {
  // The same command under two names: pages call one for new entries and the other for changed ones.
  commands.add("tm_create_vault_entry", bridge::all_windows, tm_encrypt_team_entry,
               {"teamId", "payloadJson", "entryId", "expectedUserId"});
  commands.add("tm_encrypt_team_entry", bridge::all_windows, tm_encrypt_team_entry,
               {"teamId", "payload", "entryId", "expectedUserId"});
  commands.add("tm_bind_team_write", bridge::all_windows, tm_bind_team_write,
               {"teamId", "encryptedCek", "cekNonce", "expectedUserId"});
  // Unlike the other commands, this one is registered for the main window alone. It takes one
  // object, so its log lines reach the fields through "input.".
  commands.add("tm_rotate_team_tek", bridge::main_window, tm_rotate_team_tek, {"input"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // The placeholders use the argument names registered above, so a renamed argument must be
  // renamed here too. None of the lines prints the payload itself.
  commands.add_log(
      log,
      {{"tm_create_vault_entry", begins, info,
        "[Teams] tm_create_vault_entry: Creating vault entry {entryId} for team {teamId}"},
       {"tm_create_vault_entry", succeeds, debug, "[Teams] tm_create_vault_entry: AAD: {result.payloadAad}"},
       {"tm_create_vault_entry", succeeds, info,
        "[Teams] tm_create_vault_entry: Successfully created vault entry: {entryId}"},
       {"tm_create_vault_entry", fails, error, "[Teams] tm_create_vault_entry: Encryption failed: {error}"},
       {"tm_encrypt_team_entry", begins, debug,
        "[Teams] tm_encrypt_team_entry: Encrypting entry for team {teamId}"},
       {"tm_encrypt_team_entry", fails, error, "[Teams] tm_encrypt_team_entry: Encryption failed: {error}"},
       {"tm_bind_team_write", fails, warn, "[Teams] tm_bind_team_write: team {teamId}: {error}"},
       {"tm_rotate_team_tek", begins, info,
        "[Teams] tm_rotate_team_tek: Rotating TEK for team {input.teamId} ({input.entries} entries, "
        "{input.members} members)"},
       {"tm_rotate_team_tek", fails, error, "[Teams] tm_rotate_team_tek: {error}"}});
}

}  // namespace vostel::vault
