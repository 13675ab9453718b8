/*
 * Offers the fingerprint cache and its encryption to the pages as commands. Rows of the database
 * enter the cache still encrypted through the load command, and the get and list commands decrypt
 * them when they are asked for. Commands that need keys first take a hold on the account scope or
 * a cipher made from it, then check the login or the expected user, and only then compute lookup
 * values or open entries. Two further commands compute the lookup value for a row, one from a
 * plain address and one from a sealed team entry. Registration at the end binds argument names and
 * log messages to the functions.
 */
#include <algorithm>

#include "base/log.h"
#include "crypto/entry_seal.h"
#include "vault/command_groups.h"
#include "vault/fingerprint_manager.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::fingerprints::commands"};

// Treats an empty team id like a missing one. Otherwise "" would count as a team, and the lookup
// would search for that team's key instead of using the account's data key.
std::optional<std::string> unless_empty(std::optional<std::string> team_id) {
  if (team_id == "") return {};
  return team_id;
}

// Accepts exactly 64 lower-case hexadecimal digits. Upper case is refused because the cache
// compares lookup values as plain strings, so "AB..." and "ab..." would be two different keys.
bool is_lookup_hash(std::string_view text) {
  return text.size() == 64 &&
         std::ranges::all_of(text, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); });
}

/// Loads a row of the database, so that `fingerprint_get` finds it.
Result<void> fingerprint_load(FingerprintManagerState& fingerprints, EncryptedFingerprintRecord record) {
  // The check comes before the record is moved into the cache, so a malformed row leaves the cache
  // as it was.
  if (!is_lookup_hash(record.hostnameHash))
    return fail(fmt::format("Fingerprint {} has a malformed hostname hash", record.id));
  log.debug("[FingerprintManager] fingerprint_load: Loading encrypted fingerprint {} (hash: {})", record.id,
            record.hostnameHash.substr(0, 16));
  fingerprints.load_encrypted(std::move(record));
  return {};
}

using Opened = FingerprintManagerState::Opened;

Task<Result<record::Nullable<DecryptedFingerprint>>> fingerprint_get(FingerprintManagerState& fingerprints,
                                                                     account::Scope& scope,
                                                                     const people::TeamKeyManagerState& teams,
                                                                     std::string hostname, uint16_t port,
                                                                     std::optional<std::string> teamId) {
  auto held = CO_TRY(co_await scope.hold());
  // compute_lookup_hash asks for a session only when there is no team, so this check is what makes
  // a team lookup require a login.
  if (!held->session()) co_return fail("Not logged in");
  FingerprintEndpoint endpoint{std::move(hostname), port, unless_empty(std::move(teamId))};
  // The same endpoint is used twice: first to derive the hash, then by the manager to confirm that
  // the record it finds really seals this host, port and team.
  auto hash = CO_TRY(compute_lookup_hash(endpoint, *held, teams));
  auto found = CO_TRY(fingerprints.get_by_host_with_team(hash, endpoint, EntryCipher(*held, teams)));
  log.info("[FingerprintManager] fingerprint_get: {}", found ? "Found fingerprint" : "No fingerprint found");
  // A host without a stored key is a normal result. The page gets an empty value and no error.
  if (!found) co_return record::Nullable<DecryptedFingerprint>();
  co_return *found;
}

Task<Result<std::vector<DecryptedFingerprint>>> fingerprint_list_all(
    FingerprintManagerState& fingerprints, account::Scope& scope, const people::TeamKeyManagerState& teams) {
  auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));
  // The user is checked before the cipher is moved into list_all below.
  if (!cipher.user_id()) co_return fail("Not logged in");
  std::vector<DecryptedFingerprint> list;
  // The manager returns shared pointers to its cached objects, so the list is filled with copies
  // and the cache keeps its own.
  for (auto& each : CO_TRY(co_await fingerprints.list_all(std::move(cipher)))) list.push_back(*each);
  log.info("[FingerprintManager] fingerprint_list_all: Returning {} fingerprints", list.size());
  co_return list;
}

void fingerprint_remove(FingerprintManagerState& fingerprints, std::string id) {
  fingerprints.remove_by_id(id);
}

void fingerprint_clear_all(FingerprintManagerState& fingerprints) { fingerprints.clear_all(); }

Task<Result<EncryptedFingerprintRecord>> fingerprint_encrypt(account::Scope& scope,
                                                             const people::TeamKeyManagerState& teams,
                                                             FingerprintEncryptInput input) {
  auto held = CO_TRY(co_await scope.hold());
  if (!held->session()) co_return fail("Not logged in");
  // Only personal fingerprints are sealed here. A team id that isn't empty is refused before any
  // hashing or encryption.
  if (auto team_id = unless_empty(input.teamId))
    co_return fail(fmt::format("Team key manager not provided for team fingerprint (team: {})", *team_id));
  // The hash is computed before the input is moved into encrypt_fingerprint, and with an empty
  // team so that the account's data key is used.
  auto hash = CO_TRY(compute_lookup_hash({input.hostname, input.port, {}}, *held, teams));
  co_return encrypt_fingerprint(std::move(input), std::move(hash), held->session()->dek_version,
                                EntryCipher(*held, teams));
}

/// Returns the value under which the database stores the host key of an address.
Task<Result<std::string>> fingerprint_hostname_hash(account::Scope& scope,
                                                    const people::TeamKeyManagerState& teams,
                                                    std::string hostname, uint16_t port,
                                                    std::optional<std::string> teamId,
                                                    std::string expectedUserId) {
  auto held = CO_TRY(co_await scope.hold());
  // A personal lookup value depends on the data key of the session. After a change of account the
  // same address would give another value, so the caller names the user it expects.
  CO_TRY(held->require_user(expectedUserId));
  co_return compute_lookup_hash({std::move(hostname), port, unless_empty(std::move(teamId))}, *held, teams);
}

// Both encoding faults, of the ciphertext and of the nonce, share one message that doesn't name
// the value. Only a wrong nonce length is reported with `what`.
Result<crypto::Sealed> read_sealed(std::string ciphertext, std::string nonce, std::string_view what) {
  using Fault = crypto::SealedTextFault;
  auto sealed = crypto::from_text({std::move(ciphertext), std::move(nonce)});
  if (sealed) return std::move(*sealed);
  if (sealed.error() == Fault::nonce_length) return fail(fmt::format("Invalid {} nonce length", what));
  return fail(fmt::format("Base64 decoding failed: {}", crypto::base64_fault));
}

/// The lookup value for a team's record that a page is about to write, from what the record itself seals.
Task<Result<std::string>> fingerprint_team_write_hostname_hash(
    account::Scope& scope, const people::TeamKeyManagerState& teams, std::string teamId,
    std::string encryptedCek, std::string cekNonce, std::string encryptedPayload, std::string payloadNonce,
    std::string payloadAad, std::string expectedUserId) {
  // The texts are decoded before the hold is requested, so malformed input fails without waiting
  // for it. The CEK is read first, and its fault is the one reported when both parts are
  // malformed.
  crypto::SealedEntry entry{
      CO_TRY(read_sealed(std::move(encryptedCek), std::move(cekNonce), "CEK")),
      CO_TRY(read_sealed(std::move(encryptedPayload), std::move(payloadNonce), "payload")),
  };
  auto held = CO_TRY(co_await scope.hold());
  CO_TRY(held->require_user(expectedUserId));
  auto* team = teams.find(teamId);
  if (!team)
    co_return std::unexpected(
        crypto::CryptoError{crypto::Kind::key_not_loaded, "Team key not loaded: " + teamId});
  // The page supplies the binding text, which has to be the one the entry was sealed with for the
  // payload to open.
  auto opened = CO_TRY(crypto::open_entry(entry, payloadAad, crypto::EntryOwner::team(team->key())));
  // Takes host name and port from the opened payload, since the page doesn't pass them. The hash
  // therefore can't differ from what the record seals.
  co_return compute_hostname_hash(opened.payload, teamId, team->key());
}

}  // namespace

// The names in braces stand for the parameters that a page sends, in the order of the function's
// signature. State parameters are left out: fingerprint_get takes six parameters but lists three
// names. Renaming or reordering a parameter means changing its list too.
void add_fingerprint_commands(bridge::Commands& commands) {
  commands.add("fingerprint_load", bridge::all_windows, fingerprint_load, {"record"});
  commands.add("fingerprint_get", bridge::all_windows, fingerprint_get, {"hostname", "port", "teamId"});
  commands.add("fingerprint_list_all", bridge::all_windows, fingerprint_list_all);
  commands.add("fingerprint_remove", bridge::all_windows, fingerprint_remove, {"id"});
  // This is the one fingerprint command limited to the main window, as it empties the cache that
  // the other windows use as well.
  commands.add("fingerprint_clear_all", bridge::main_window, fingerprint_clear_all);
  commands.add("fingerprint_encrypt", bridge::all_windows, fingerprint_encrypt, {"input"});
  commands.add("fingerprint_hostname_hash", bridge::all_windows, fingerprint_hostname_hash,
               {"hostname", "port", "teamId", "expectedUserId"});
  commands.add("fingerprint_team_write_hostname_hash", bridge::all_windows,
               fingerprint_team_write_hostname_hash,
               {"teamId", "encryptedCek", "cekNonce", "encryptedPayload", "payloadNonce", "payloadAad",
                "expectedUserId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // The remove and clear commands are missing from this list because they return nothing and so
  // have no error to report.
  commands.add_error_log(
      log, "[FingerprintManager] {command}: {error}",
      {"fingerprint_load", "fingerprint_get", "fingerprint_list_all", "fingerprint_encrypt",
       "fingerprint_hostname_hash", "fingerprint_team_write_hostname_hash"});
  // Placeholders refer to command arguments by name, and a dotted one such as {input.teamId}
  // reaches into an object. The get and list commands have no success line here, because they log
  // their outcome themselves: whether something was found, or how many.
  commands.add_log(
      log, {{"fingerprint_get", begins, info,
             "[FingerprintManager] fingerprint_get: Looking up fingerprint (team: {teamId})"},
            {"fingerprint_list_all", begins, info,
             "[FingerprintManager] fingerprint_list_all: Listing all cached fingerprints"},
            {"fingerprint_remove", begins, info,
             "[FingerprintManager] fingerprint_remove: Removing fingerprint with ID {id}"},
            {"fingerprint_remove", succeeds, info,
             "[FingerprintManager] fingerprint_remove: Successfully removed fingerprint"},
            {"fingerprint_clear_all", begins, info,
             "[FingerprintManager] fingerprint_clear_all: Clearing all fingerprints from cache"},
            {"fingerprint_clear_all", succeeds, info,
             "[FingerprintManager] fingerprint_clear_all: Successfully cleared all fingerprints"},
            {"fingerprint_encrypt", begins, info,
             "[FingerprintManager] fingerprint_encrypt: Encrypting fingerprint (team: {input.teamId})"},
            {"fingerprint_encrypt", succeeds, info,
             "[FingerprintManager] fingerprint_encrypt: Successfully encrypted fingerprint"}});
}

}  // namespace vostel::vault
