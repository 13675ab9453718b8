/*
 * Seals and opens what a team shares: its payload, which holds the name, and the invitations that
 * carry its key to a new member. An inviter seals the loaded team key for the invitee's exchange
 * key, bound to the team, the chain link, the key version and both accounts. The invitee verifies
 * the chain, rebuilds the same binding from it, opens the blob and wraps the key under their own
 * data key. Other people's keys are confirmed through PersonCheck before a key is sealed for them
 * or a key from them is accepted.
 */
#include "base/encoding.h"
#include "base/log.h"
#include "people/teams/command_groups.h"
#include "people/teams/person_check.h"
#include "people/teams/recipients.h"
#include "people/teams/sealed_input.h"
#include "people/teams/team_payload.h"

namespace vostel::people {
namespace {

// Commands that start with tm_ log to the first, those that start with km_ to the second.
constexpr Log log{"vostel_lib::teams::commands"}, key_log{"vostel_lib::crypto::key_manager"};

constexpr const char* not_signed_in = "DEK not loaded. Please login first.";

struct SealedTeamPayload {
  std::string encryptedPayload, payloadNonce;
};
BOOST_DESCRIBE_STRUCT(SealedTeamPayload, (), (encryptedPayload, payloadNonce))

struct TeamInviteBlob {
  std::string inviteBlob, inviteBlobNonce;
};
BOOST_DESCRIBE_STRUCT(TeamInviteBlob, (), (inviteBlob, inviteBlobNonce))

struct CreateInviteBlobInput {
  static constexpr bool refuses_unknown_keys = true;
  std::string teamId, inviterEncryptedPrivateKey, inviterPrivateKeyNonce, inviteePublicKey, inviteeUserId;
  std::optional<crypto::SignedKeyList> inviteeSignedKeyList;
  std::optional<KeyTransparencyLookup> inviteeKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(CreateInviteBlobInput, (),
                      (teamId, inviterEncryptedPrivateKey, inviterPrivateKeyNonce, inviteePublicKey,
                       inviteeUserId, inviteeSignedKeyList, inviteeKeyTransparency))

/// A team key that another member has sealed for this account, as the server sends it.
struct ReceivedInvite {
  // The blob is opened with the invitee's private key and the inviter's public key. That private
  // key arrives encrypted too, and needs the account's data key first.
  std::string inviteBlob, inviteBlobNonce, inviteeEncryptedPrivateKey, inviteePrivateKeyNonce,
      inviterPublicKey;
  KeyChain keyChain;
};
BOOST_DESCRIBE_STRUCT(ReceivedInvite, (),
                      (inviteBlob, inviteBlobNonce, inviteeEncryptedPrivateKey, inviteePrivateKeyNonce,
                       inviterPublicKey, keyChain))

struct InvitedTo {
  std::string teamId;
};
BOOST_DESCRIBE_STRUCT(InvitedTo, (), (teamId))

struct AcceptTeamInviteInput : InvitedTo, ReceivedInvite {
  std::optional<OwnKeyWrap> anchor;  ///< the team key that the account already has
  // Read only when there is no anchor; see check_continuity().
  record::OrDefault<bool> trustOnFirstUse;
  // Optional so that its absence can be reported with a message of its own. The commands refuse to
  // open the blob without it.
  std::optional<std::string> inviterUserId;
  std::optional<crypto::SignedKeyList> inviterSignedKeyList;
  std::optional<KeyTransparencyLookup> inviterKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(AcceptTeamInviteInput, (InvitedTo, ReceivedInvite),
                      (anchor, trustOnFirstUse, inviterUserId, inviterSignedKeyList, inviterKeyTransparency))

struct AcceptedTeamInvite {
  std::string encryptedTek, tekNonce;
  // The version that the verified chain gives, not one that the caller claimed.
  int32_t tekVersion;
  ChainVerification verification;
};
BOOST_DESCRIBE_STRUCT(AcceptedTeamInvite, (), (encryptedTek, tekNonce, tekVersion, verification))

struct DecryptPendingInviteInput : SealedTeamPayload, ReceivedInvite {
  std::string teamId;
  std::optional<std::string> inviterUserId;
};
BOOST_DESCRIBE_STRUCT(DecryptPendingInviteInput, (SealedTeamPayload, ReceivedInvite), (teamId, inviterUserId))

Task<Result<SealedTeamPayload>> tm_encrypt_team_payload(account::Scope& scope,
                                                        const TeamKeyManagerState& teams, std::string teamId,
                                                        std::string name, int64_t createdAt,
                                                        std::string expectedUserId) {
  auto held = CO_TRY(co_await scope.hold());
  CO_TRY(held->require_user(expectedUserId));
  auto* team = CO_TRY(teams.require(teamId));
  // The payload is sealed as JSON text. The team id goes into the sealing next to the key, and the
  // code that opens a payload passes the id as well, so both sides have to use the same one.
  auto payload = record::to_text(TeamPayload{std::move(name), createdAt});
  auto [ciphertext, nonce] = crypto::to_text(seal_team_payload(as_bytes(payload), team->key(), teamId));
  co_return SealedTeamPayload{std::move(ciphertext), std::move(nonce)};
}

Result<std::string> tm_decrypt_team_payload(const TeamKeyManagerState& teams, std::string teamId,
                                            std::string encryptedPayload, std::string payloadNonce) {
  // Comes before the team is looked up, so text that can't be read is reported even when the team
  // isn't loaded.
  auto sealed = TRY(read_sealed({std::move(encryptedPayload), std::move(payloadNonce)}, "payload"));
  auto* team = TRY(teams.require(teamId));
  auto payload = open_team_payload(sealed, team->key(), teamId);
  if (!payload) return fail(fmt::format("Team payload decryption failed: {}", payload.error().description()));
  return TRY(read_team_payload(*payload)).name;
}

Task<Result<TeamInviteBlob>> km_create_team_invite_blob(account::Scope& scope,
                                                        const TeamKeyManagerState& teams, PersonCheck& people,
                                                        CreateInviteBlobInput input) {
  // signed_in() returns copies, so the account isn't held while the person check below runs.
  auto [user_id, data_key] = CO_TRY(co_await signed_in(scope, not_signed_in));
  auto list = CO_TRY(require_key_list(input.inviteeSignedKeyList, input.inviteeUserId));
  // The blob is sealed for inviteePublicKey, so that key must be the exchange key in the invitee's
  // own list. Otherwise the team key would go to whoever holds the other key.
  if (to_base64(list.exchange_key) != input.inviteePublicKey)
    co_return fail("This person's key does not match their signed key list");
  // The input's key list is moved away here, but `list` is read again further down, so it must not
  // refer into the input.
  CO_TRY(co_await people.confirm(
      user_id,
      {input.inviteeUserId, std::move(input.inviteeSignedKeyList), std::move(input.inviteeKeyTransparency)},
      {ServedKey::Kind::x25519, input.inviteePublicKey}));
  CO_TRY(scope.require_open());

  // Looked up after the last co_await. The pointer leads into shared state, which another command
  // could change during a suspension.
  auto* team = teams.find(input.teamId);
  // The first version is the current one, as in tm_get_team_status. tm_load_team_and_get_name
  // passes `proven` as true once the key has opened the team's payload, whereas tm_load_team_key
  // passes false. This keeps an unproven key from being handed on to someone else.
  if (!team || !team->versions.front().proven || team->may_be_rotated) {
    key_log.warn("[KeyManager] km_create_team_invite_blob: No proven key loaded for team {}", input.teamId);
    co_return fail("This team's key is not unlocked on this device. Open the team once, then invite.");
  }
  // Someone whose signing key isn't noted for this team passes, as a new invitee would. If a key
  // is noted, the list must hold the same one: a noted key A and a list with key B end in a
  // refusal.
  auto listed = team->signing_keys.find(input.inviteeUserId);
  if (listed != team->signing_keys.end() && listed->second != to_base64(list.signing_key))
    co_return refuse_foreign_list(input.teamId, input.inviteeUserId);
  auto own_key = CO_TRY(
      crypto::open_exchange_key({input.inviterEncryptedPrivateKey, input.inviterPrivateKeyNonce}, data_key));
  auto& key = team->versions.front();
  // The binding must equal the one that open_received_key() builds. If u1 invites u2, both sides
  // put u1 before u2, and both take the hash of the link that the key belongs to along with the
  // version.
  auto blob =
      CO_TRY(create_invite_blob(key.key, own_key, input.inviteePublicKey,
                                {{input.teamId, key.link_hash, key.version}, user_id, input.inviteeUserId}));
  auto [ciphertext, nonce] = crypto::to_text(blob);
  co_return TeamInviteBlob{std::move(ciphertext), std::move(nonce)};
}

/// Opens a received key, and checks that it is the team's current one.
Result<crypto::Key32> open_received_key(const ReceivedInvite& invite, const std::string& inviter_id,
                                        const VerifiedChain& chain, const SignedIn& account) {
  // The private key is stored encrypted under the account's data key, so it has to be opened
  // before the blob can be.
  auto own_key = TRY(crypto::open_exchange_key(
      {invite.inviteeEncryptedPrivateKey, invite.inviteePrivateKeyNonce}, account.data_key));
  // Built from the verified chain and not from the invitation. If the chain has moved on to
  // version 3, a blob sealed for version 2 meets a different binding here.
  TeamKeyBinding binding{chain.team_id, chain.current_key().link_hash, chain.tek_version};
  auto key = open_invite_blob({invite.inviteBlob, invite.inviteBlobNonce}, own_key, invite.inviterPublicKey,
                              {std::move(binding), inviter_id, account.user_id});
  if (!key)
    return fail(key.error().user_text(), "Failed to decrypt invite blob: " + key.error().description());
  // That the blob opens shows who sealed it and for whom, not that it holds the right key. The
  // commitment in the chain decides that.
  TRY(verify_chain_key_commitment(chain, chain.tek_version, *key));
  return std::move(*key);
}

/// Returns whether the chain is accepted on first use. If the account already has a key of the team, the
/// chain must contain it.
Result<bool, KeyRefusal> check_continuity(const AcceptTeamInviteInput& input, const VerifiedChain& chain,
                                          const crypto::Key32& data_key) {
  // An anchor takes precedence over trustOnFirstUse. The earlier key has to open against this
  // chain, and its own first-use flag carries over, so a new key doesn't hide that the chain was
  // once accepted on first use.
  if (input.anchor) return TRY(open_team_tek(chain, data_key, *input.anchor)).first_use;
  if (input.trustOnFirstUse) {
    key_log.info(
        "[KeyManager] km_accept_team_invite: first key of team {} for this account, taking its chain on "
        "first use",
        chain.team_id);
    return first_use_of_chain(chain);
  }
  key_log.warn(
      "[KeyManager] km_accept_team_invite: no key of team {} of this account's own to check the chain "
      "against - refusing",
      chain.team_id);
  // With neither an anchor nor leave to trust the chain, there is nothing to compare it with, so
  // the invitation is refused.
  return std::unexpected(
      KeyRefusal{"This team's new key cannot be checked: the server holds no earlier key of yours for it"});
}

Task<Result<AcceptedTeamInvite>> km_accept_team_invite(account::Scope& scope, TeamChains& chains,
                                                       PersonCheck& people, AcceptTeamInviteInput input) {
  auto account = CO_TRY(co_await signed_in(scope, not_signed_in));
  auto chain = CO_TRY(co_await chains.verify(account.user_id, input.teamId, std::move(input.keyChain)));
  // The result passes through chains.noted() before CO_TRY looks at it, so TeamChains gets to see
  // a refusal before the command returns it.
  bool first_use = CO_TRY(chains.noted(input.teamId, check_continuity(input, chain, account.data_key)));
  // The chain can be valid and still not list this account, for instance after a removal.
  if (!chain.member(account.user_id))
    co_return fail(
        "This team's key chain does not list you as a member; ask an owner or admin to invite you again");
  // The id is needed twice below: to confirm whose key sealed the blob, and as part of the
  // binding.
  if (!input.inviterUserId)
    co_return fail("This team key cannot be checked: the server did not say who sealed it");
  // The inviter's public key comes from the server, and the blob is opened with it. It is
  // therefore confirmed as the inviter's before the blob is touched.
  CO_TRY(co_await people.confirm(
      account.user_id,
      {*input.inviterUserId, std::move(input.inviterSignedKeyList), std::move(input.inviterKeyTransparency)},
      {ServedKey::Kind::x25519, input.inviterPublicKey}));
  CO_TRY(scope.require_open());

  auto team_key = CO_TRY(open_received_key(input, *input.inviterUserId, chain, account));
  // Wrapped again under the account's own data key, so that later loads need neither the inviter's
  // key nor the exchange key. The link hash and version in the binding come from the same chain as
  // the key.
  auto wrapped =
      CO_TRY(wrap_tek(team_key, account.data_key,
                      {input.teamId, chain.current_key().link_hash, chain.tek_version}, first_use));
  auto [ciphertext, nonce] = crypto::to_text(wrapped);
  // This command doesn't load the key. The caller gets the wrapped form, which the load commands
  // take.
  co_return AcceptedTeamInvite{std::move(ciphertext), std::move(nonce), chain.tek_version,
                               chain_root(chain, first_use)};
}

/// Returns the name of a team that the account is invited to. The team's key isn't stored.
Task<Result<std::string>> tm_decrypt_pending_invite_team_name(account::Scope& scope, TeamChains& chains,
                                                              DecryptPendingInviteInput input) {
  auto account = CO_TRY(co_await signed_in(scope));
  // Comes before the blob is opened, because open_received_key() takes the link hash, the version
  // and the commitment from the verified chain.
  auto chain = CO_TRY(co_await chains.verify(account.user_id, input.teamId, std::move(input.keyChain)));
  if (!input.inviterUserId) co_return fail("The server did not say who sent this invitation");
  auto team_key = CO_TRY(open_received_key(input, *input.inviterUserId, chain, account));
  auto sealed = CO_TRY(read_sealed({input.encryptedPayload, input.payloadNonce}, "payload"));
  // Uses the key from the invitation, not one from TeamKeyManagerState, as an invited account
  // needn't have the team loaded.
  auto payload = open_team_payload(sealed, team_key, input.teamId);
  if (!payload) co_return fail("Team payload decryption failed", payload.error().description());
  co_return CO_TRY(read_team_payload(*payload)).name;
}

}  // namespace

// Creating and accepting invitations is left to the main window, while the payload commands are
// open to all windows. The strings name the caller's arguments in parameter order.
void add_invite_commands(bridge::Commands& commands) {
  using bridge::all_windows, bridge::main_window;
  commands.add("tm_encrypt_team_payload", all_windows, tm_encrypt_team_payload,
               {"teamId", "name", "createdAt", "expectedUserId"});
  commands.add("tm_decrypt_team_payload", all_windows, tm_decrypt_team_payload,
               {"teamId", "encryptedPayload", "payloadNonce"});
  commands.add("km_create_team_invite_blob", main_window, km_create_team_invite_blob, {"input"});
  commands.add("km_accept_team_invite", main_window, km_accept_team_invite, {"input"});
  commands.add("tm_decrypt_pending_invite_team_name", all_windows, tm_decrypt_pending_invite_team_name,
               {"input"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_error_log(
      log, "[Teams] {command}: {error}",
      {"tm_encrypt_team_payload", "tm_decrypt_team_payload", "tm_decrypt_pending_invite_team_name"});
  commands.add_error_log(key_log, "[KeyManager] {command}: {error}",
                         {"km_create_team_invite_blob", "km_accept_team_invite"});
  // The braces refer to arguments by the names given to add() above, so renaming an argument means
  // changing these texts too.
  commands.add_log(
      log,
      {{"tm_encrypt_team_payload", begins, debug,
        "[Teams] tm_encrypt_team_payload: Encrypting payload for team {teamId}"},
       {"tm_encrypt_team_payload", succeeds, debug,
        "[Teams] tm_encrypt_team_payload: Successfully encrypted team {teamId} payload"},
       {"tm_decrypt_team_payload", begins, info, "[Teams] tm_decrypt_team_payload: Called for team {teamId}"},
       {"tm_decrypt_team_payload", succeeds, info,
        "[Teams] tm_decrypt_team_payload: SUCCESS - team {teamId}"},
       {"tm_decrypt_pending_invite_team_name", begins, debug,
        "[Teams] tm_decrypt_pending_invite_team_name: Decrypting team name for pending invite"},
       {"tm_decrypt_pending_invite_team_name", succeeds, debug,
        "[Teams] tm_decrypt_pending_invite_team_name: Successfully decrypted team name"}});
  // These commands take one struct, so the team id is reached as input.teamId.
  commands.add_log(key_log,
                   {{"km_create_team_invite_blob", begins, info,
                     "[KeyManager] km_create_team_invite_blob: Creating invite blob for team {input.teamId}"},
                    {"km_create_team_invite_blob", succeeds, info,
                     "[KeyManager] km_create_team_invite_blob: Invite blob created successfully"},
                    {"km_accept_team_invite", begins, info,
                     "[KeyManager] km_accept_team_invite: Accepting team invite for team {input.teamId}"},
                    {"km_accept_team_invite", succeeds, info,
                     "[KeyManager] km_accept_team_invite: Team invite accepted successfully"}});
}

}  // namespace vostel::people
