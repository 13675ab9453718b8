/*
 * Opens an entry, changes its payload and seals it again; the new sealed fields go back to the
 * caller and are not stored here. vm_update_entry merges JSON into an entry that keeps its id and
 * owner, while vm_reencrypt_entry makes a copy that is bound to a new id and possibly another
 * owner. Both first get an EntryCipher for the expected user, let kind_of() choose how the entry
 * is opened, and pass the cipher's faults through in_detail().
 */
#include "base/log.h"
#include "crypto/entry_binding.h"
#include "vault/command_groups.h"
#include "vault/entry_cipher.h"
#include "vault/moved_payload.h"
#include "vault/payload_text.h"
#include "vault/vault_manager.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::commands"};

using record::Nullable;

/// The types of a team's entries, which their sealed texts contain.
enum class TeamEntryType { ssh_key, identity, ssh_host };
// The texts stand in the order of the enumerators. kind_of() and vm_reencrypt_entry compare with
// them as literals, so a changed text must be changed there too.
constexpr std::array<std::string_view, 3> texts_of(TeamEntryType) {
  return {"ssh-key", "identity", "ssh-host"};
}

// The entry's sealed fields arrive through the base, which lets the whole input initialize that
// part of an EncryptedEntry.
struct UpdateEntryInput : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {"entryId"};
  std::string entryId;
  Nullable<std::string> teamId;
  std::optional<record::TextOf<TeamEntryType>> entryType;
  SecureString updatesJson;
  std::string expectedUserId;
  Nullable<std::string> personalWorkspaceId;
  record::OrDefault<bool> rotateCek;  ///< a personal entry gets a new key; a team's always does
};
BOOST_DESCRIBE_STRUCT(UpdateEntryInput, (crypto::SealedFields),
                      (entryId, teamId, entryType, updatesJson, expectedUserId, personalWorkspaceId,
                       rotateCek))

struct ReencryptEntryInput : crypto::SealedFields {
  Nullable<std::string> sourceTeamId, targetTeamId;
  std::string sourceEntryId;
  // Describes the source. The copy's binding text takes its type from the source's binding text
  // instead.
  std::optional<record::TextOf<TeamEntryType>> entryType;
  std::string newEntryId;
  std::optional<std::map<std::string, std::string>> idMappings;
  std::optional<std::string> newTitle;
  // Counts only when copyTitleStyle is absent, and then means CopyTitleStyle::copyOf.
  record::OrDefault<bool> prefixWithCopy;
  std::optional<CopyTitleStyle> copyTitleStyle;
  // Ignored unless entryType is "ssh-host", for personal entries as well.
  record::OrDefault<std::vector<HostCredential>> dropHostCredentials;
  std::string expectedUserId;
  Nullable<std::string> sourcePersonalWorkspaceId, targetPersonalWorkspaceId;
};
BOOST_DESCRIBE_STRUCT(ReencryptEntryInput, (crypto::SealedFields),
                      (sourceTeamId, targetTeamId, sourceEntryId, entryType, newEntryId, idMappings, newTitle,
                       prefixWithCopy, copyTitleStyle, dropHostCredentials, expectedUserId,
                       sourcePersonalWorkspaceId, targetPersonalWorkspaceId))

/// These commands report exactly what was wrong with an entry; the others only report that it didn't open.
Error in_detail(const EntryFault& fault) {
  // A cause of any other kind than `vault` keeps its kind and gets a prefix for the part that
  // failed: the detail "x" becomes "payload: x" for the payload and "entry key: x" otherwise. A
  // `vault` cause is reduced to its text, with a prefix only if the binding was at fault.
  if (fault.cause.kind != crypto::Kind::vault) {
    Error error = fault.cause;
    error.detail = (fault.at == EntryFault::At::payload ? "payload: " : "entry key: ") + error.detail;
    return error;
  }
  return {(fault.at == EntryFault::At::binding ? "Crypto error: " : "") + fault.cause.detail, {}};
}

// Changes only the error type, so that results of the cipher can go through CO_TRY in commands
// that return an Error.
template <class T>
Result<T> in_detail(Result<T, EntryFault> result) {
  if (result) return std::move(*result);
  return std::unexpected(in_detail(result.error()));
}

/// Returns the kind of an entry. A team's entry must come with its type, as its binding text contains it.
Result<EntryKind> kind_of(const EncryptedEntry& entry,
                          const std::optional<record::TextOf<TeamEntryType>>& type) {
  // A personal entry gives ssh_key whatever type came with it, even none. For a team's entry, a
  // missing type equals none of the texts and ends in the error below.
  if (entry.is_personal() || type == "ssh-key") return EntryKind::ssh_key;
  if (type == "identity") return EntryKind::identity;
  if (type == "ssh-host") return EntryKind::host;
  return fail("A team entry is moved only with its kind");
}

Task<Result<crypto::SealedFields>> vm_update_entry(VaultManagerState& vault, account::Scope& scope,
                                                   people::TeamKeyManagerState& teams,
                                                   UpdateEntryInput input) {
  auto cipher = CO_TRY(co_await EntryCipher::for_user(input.expectedUserId, scope, teams));
  // Must come before input.entryId is moved from in the next statement. It also takes effect when
  // a later step fails.
  vault.invalidate_entry(input.entryId);

  // Only the SealedFields part of `input` is copied here, so its other members can be moved in the
  // same statement.
  EncryptedEntry entry{input, std::move(input.entryId), std::move(input.teamId),
                       std::move(input.personalWorkspaceId)};
  auto kind = CO_TRY(kind_of(entry, input.entryType));
  auto opened = CO_TRY(in_detail(cipher.open(entry, kind)));
  auto merged = CO_TRY(merge_payload_updates(opened.payload, input.updatesJson));
  // Worked out before the calls below, which move `entry` away. Only a personal entry without
  // rotateCek goes to seal_again(); a team's entry goes to seal() whatever the flag says.
  bool keeps_key = entry.is_personal() && !input.rotateCek;
  auto sealed = keeps_key ? cipher.seal_again(std::move(entry), as_bytes(merged))
                          : cipher.seal(std::move(entry), as_bytes(merged));
  co_return crypto::SealedFields(CO_TRY(in_detail(std::move(sealed))));
}

/// The text that a moved entry is bound to: its new id and owner, and its previous type.
Result<std::string> binding_of(const EncryptedEntry& target, std::string_view type,
                               const std::string& user_id) {
  // A null and an empty workspace id count as the same. A personal target needs one and a team's
  // target must have none, so an ambiguous owner is refused rather than guessed.
  auto& workspace = target.personalWorkspaceId;
  bool names_workspace = workspace && !workspace->empty();
  if (target.is_personal()) {
    if (!names_workspace) return fail("A personal entry names its personal workspace");
    return crypto::bind_personal_workspace(TRY(crypto::personal_binding(user_id, target.id, type)),
                                           *workspace);
  }
  if (names_workspace) return fail("A team entry is not in a personal workspace");
  // The team id is dereferenced only here, after is_personal() has been ruled out.
  return TRY(crypto::team_binding(*target.teamId, target.id, type));
}

/// Seals a copy of an entry under another id. The copy isn't stored yet.
Task<Result<crypto::SealedFields>> vm_reencrypt_entry(account::Scope& scope,
                                                      people::TeamKeyManagerState& teams,
                                                      ReencryptEntryInput input) {
  auto cipher = CO_TRY(co_await EntryCipher::for_user(input.expectedUserId, scope, teams));

  EncryptedEntry source{input, std::move(input.sourceEntryId), std::move(input.sourceTeamId),
                        std::move(input.sourcePersonalWorkspaceId)};
  EncryptedEntry target{.id = std::move(input.newEntryId),
                        .teamId = std::move(input.targetTeamId),
                        .personalWorkspaceId = std::move(input.targetPersonalWorkspaceId)};
  auto kind = CO_TRY(kind_of(source, input.entryType));
  // The type is read from the source's own binding text, so a personal entry that came without
  // entryType keeps its type. This runs before the source is opened, so a target with a wrong
  // owner fails without any decryption.
  target.payloadAad = CO_TRY(binding_of(target, crypto::bound_type(source.payloadAad), *cipher.user_id()));
  auto opened = CO_TRY(in_detail(cipher.open(source, kind)));

  // Missing id mappings become an empty map.
  PayloadMove move{.new_ids = std::move(input.idMappings).value_or(std::map<std::string, std::string>()),
                   .new_title = std::move(input.newTitle),
                   .copy_title_style = input.copyTitleStyle};
  if (!move.copy_title_style && input.prefixWithCopy) move.copy_title_style = CopyTitleStyle::copyOf;
  if (input.entryType == "ssh-host") move.dropped = std::move(input.dropHostCredentials);
  auto rewritten = CO_TRY(rewrite_moved_payload(opened.payload, move));
  // If rewrite_moved_payload() returns no text, the opened bytes are sealed as they are and not
  // written anew. `payload` is only a view, so `rewritten` and `opened` must both live until
  // seal() is done.
  ByteView payload = rewritten ? as_bytes(*rewritten) : opened.payload.view();

  co_return crypto::SealedFields(CO_TRY(in_detail(cipher.seal(std::move(target), payload))));
}

}  // namespace

void add_rewrite_commands(bridge::Commands& commands) {
  commands.add("vm_update_entry", bridge::all_windows, vm_update_entry, {"input"});
  commands.add("vm_reencrypt_entry", bridge::main_window, vm_reencrypt_entry, {"input"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // The placeholders are paths into the parameter that add() names "input". Renaming a logged
  // member of an input struct needs the same change here. The lines contain ids and errors, but
  // not updatesJson or a new title.
  commands.add_log(
      log, {{"vm_update_entry", begins, info,
             "[VaultManager] vm_update_entry: Updating entry {input.entryId} (team: {input.teamId})"},
            {"vm_update_entry", succeeds, info,
             "[VaultManager] vm_update_entry: Successfully updated entry {input.entryId}"},
            {"vm_update_entry", fails, error, "[VaultManager] vm_update_entry: {error}"},
            {"vm_reencrypt_entry", begins, info,
             "[VaultManager] vm_reencrypt_entry: Re-encrypting entry (source_team: {input.sourceTeamId}, "
             "target_team: {input.targetTeamId})"},
            {"vm_reencrypt_entry", succeeds, info,
             "[VaultManager] vm_reencrypt_entry: Successfully re-encrypted entry (new_id: "
             "{input.newEntryId})"},
            {"vm_reencrypt_entry", fails, error, "[VaultManager] vm_reencrypt_entry: {error}"}});
}

}  // namespace vostel::vault
