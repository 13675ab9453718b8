/*
 * Turns a host's sign-in settings, or an identity chosen for one connection, into the Credential
 * that is offered to a server. resolve_credential() runs one Search, which reads vault entries
 * through entry() and reports each failure through without(), where the log line and the user's
 * text are built from the table of lacks. It then puts a typed or host-specific password over an
 * identity's own and attaches private keys that were parsed in advance. identity_on() decides
 * which identity applies, for both resolve_credential() and username_on(), so that the two agree.
 * refuse_fido2_for_identity_or_sftp() judges a finished credential, so it has to run after
 * resolve_credential().
 */
#include "connect/credential.h"

#include <algorithm>
#include <array>

#include "base/log.h"
#include "rt/race.h"
#include "vault/sign_in_keys.h"

namespace vostel::connect {
namespace {

// Only without() switches to the SFTP log. The progress lines of a search go to this one for every
// purpose.
constexpr Log log{"vostel_lib::ssh::commands"};
constexpr Log sftp_log{"vostel_lib::sftp::manager"};
constexpr Log policy_log{"vostel_lib::ssh::hardware_key"};

/// How long a connection waits for a key that is being read in advance.
constexpr std::chrono::seconds parse_limit{15};

using CredentialFault = CredentialError::Kind;
using AuthType = vault::SshHostAuthType;
template <class T>
using Found = Result<T, CredentialError>;

// Each value needs a row in the table below, because without() uses the row it finds without
// checking that there is one.
enum class Lack {
  default_credential,
  password,
  key_id,
  identity_id,
  security_key_id,
  entry,
  entry_of_team,
  ssh_key,
  identity,
  private_key,
  security_key,
  key_handle,
  application,
  user_for_security_key,
};

// The trailing space belongs to the prefixes, as they are joined directly to the text.
constexpr std::string_view authentication = "Authentication failed: ", key_type = "Invalid key type: ";
// Also compared with the label in without() to tell a missing key from other missing entries, so
// callers that look up a key must pass exactly this text.
constexpr std::string_view ssh_key = "SSH Key";

/// The error texts for a missing or unusable entry. {0} is the expected type of entry, {1} its id, {2} its
/// type of key.
struct LackTexts {
  Lack lack;
  CredentialFault kind;
  std::string_view log;
  // Only the text is formatted; the prefix is added as it stands and left out for file sessions.
  std::string_view prefix, text;    ///< for the user
  std::string_view sftp_text = {};  ///< for file sessions, if different
};

// Rows are found by their first field, so their order is free. The texts are format strings read
// at run time: a placeholder above {2} would compile, but throw when the error is reported.
constexpr auto lacks = std::to_array<LackTexts>({
    {Lack::default_credential, CredentialFault::unusable,
     "Host has no default credentials and no override provided", authentication,
     "This host has no default credentials. Please set an override identity to connect."},
    {Lack::password, CredentialFault::no_password, "Password auth selected but no password found",
     authentication, "Password authentication requires password field", "Password required"},
    {Lack::key_id, CredentialFault::unusable, "PublicKey auth selected but no ssh_key_id found",
     authentication, "PublicKey authentication requires ssh_key_id field",
     "PublicKey authentication requires ssh_key_id"},
    {Lack::identity_id, CredentialFault::unusable, "Identity auth selected but no identity_id found",
     authentication, "Identity authentication requires identity_id field",
     "Identity authentication requires identity_id"},
    {Lack::security_key_id, CredentialFault::unusable, "Fido2Key auth selected but no fido2_key_id found",
     authentication, "FIDO2 authentication requires fido2_key_id field"},
    {Lack::entry, CredentialFault::not_loaded, "{0} entry not loaded: {1}", authentication,
     "{0} entry not loaded: {1}. Load it first with vm_load_entry.", "{0} not loaded: {1}. Load it first."},
    {Lack::entry_of_team, CredentialFault::refused, "{0} {1} is not an entry of the host's team, refused",
     authentication,
     "This team host uses a key or identity that is not in this team. Edit the host to copy it into the "
     "team, or use Connect as with your own identity."},
    {Lack::ssh_key, CredentialFault::unusable, "Entry {1} is not an SSH Key", key_type,
     "Entry {1} is not an SSH Key"},
    {Lack::identity, CredentialFault::unusable, "Entry {1} is not an Identity", key_type,
     "Entry {1} is not an Identity"},
    {Lack::private_key, CredentialFault::unusable, "FIDO2 key {1} has no private key", "",
     "This key is stored on a security key. To sign in with it, choose it as the host's own key.",
     "This key is stored on a security key, which cannot be used to browse files. Use another key or a "
     "password."},
    {Lack::security_key, CredentialFault::unusable, "Key {1} is not a FIDO2 key type: {2}", "",
     "Key type '{2}' is not a FIDO2 key. Expected 'sk-ed25519' or 'sk-ecdsa'."},
    {Lack::key_handle, CredentialFault::unusable, "FIDO2 key {1} has no key_handle", authentication,
     "FIDO2 key is missing key handle (credential ID)"},
    {Lack::application, CredentialFault::unusable, "Failed to extract FIDO2 application ID for {1}",
     authentication, "FIDO2 key has an invalid application ID"},
    {Lack::user_for_security_key, CredentialFault::unusable, "FIDO2 authentication is not supported for SFTP",
     "",
     "FIDO2 hardware key authentication is not supported for SFTP. SFTP requires non-interactive "
     "authentication. Please use a regular SSH key or password."},
});

/// Searches the vault for the credential of one host.
struct Search {
  // A reference, so a Search must not outlive the vault manager. Here each one is a temporary that
  // lives for a single lookup.
  const vault::VaultManagerState& vault;
  Purpose purpose;
  std::optional<std::string> team;                      ///< all entries must belong to it
  std::shared_ptr<const SecureString> typed = nullptr;  ///< replaces the saved password

  // Logs the failure and returns it as an unexpected value, which converts to the result type of
  // any method here. For example, a key "k1" that isn't loaded gives a terminal "Authentication
  // failed: SSH Key entry not loaded: k1. Load it first with vm_load_entry.", and a file session
  // "SSH Key not loaded: k1. Load it first."
  std::unexpected<CredentialError> without(Lack lack, std::string_view label = {}, std::string_view id = {},
                                           std::string_view key_type = {}) const {
    auto& row = *std::ranges::find(lacks, lack, &LackTexts::lack);
    auto fill = [&](std::string_view text) {
      return fmt::vformat(text, fmt::make_format_args(label, id, key_type));
    };
    bool for_sftp = purpose == Purpose::sftp;
    auto& target = for_sftp ? sftp_log : log;
    auto line = (for_sftp ? "[SFTP] open_session_from_host_entry: " : "[SSH] ") + fill(row.log);
    // A refusal comes from a rule about teams rather than a broken entry, so it's only a warning.
    if (row.kind == CredentialFault::refused)
      target.warn("{}", line);
    else
      target.error("{}", line);
    auto text = for_sftp && !row.sftp_text.empty() ? row.sftp_text : row.text;
    bool needs_identity = lack == Lack::default_credential || lack == Lack::entry_of_team;
    // Only a key requested with the ssh_key label becomes keyMissing. An identity or FIDO2 key
    // that isn't loaded stays `other`.
    auto told = needs_identity                            ? ErrorKind::identityNeeded
                : lack == Lack::password                  ? ErrorKind::secretMissing
                : lack == Lack::entry && label == ssh_key ? ErrorKind::keyMissing
                                                          : ErrorKind::other;
    return std::unexpected(
        CredentialError{row.kind, (for_sftp ? "" : std::string(row.prefix)) + fill(text), told});
  }

  // With no team set, as for an identity chosen by the user, no team is demanded of the entry.
  // Every error other than NotLoaded is reported as an entry from outside the team.
  Found<vault::SharedPayload> entry(std::string_view label, const std::string& id) const {
    auto found = vault.host_credential(id, team);
    if (found) return *found;
    return without(found.error() == vault::HostCredentialError::NotLoaded ? Lack::entry : Lack::entry_of_team,
                   label, id);
  }

  // The type is checked before payload() is called, because payload() uses std::get, which throws
  // for another kind of entry.
  Found<Credential::Key> key(const std::string& id) const {
    Credential::Key key{id, TRY(entry(ssh_key, id))};
    if (!std::holds_alternative<vault::SshKeyPayload>(*key.entry)) return without(Lack::ssh_key, {}, id);
    if (!key.payload().private_key) return without(Lack::private_key, {}, id, key.payload().key_type);
    return key;
  }

  /// The keys of a host that exist and can be used. Fails only if there are none.
  Found<std::vector<Credential::Key>> keys(const vault::SshHost& host) const {
    // A key that fails is skipped, but without() has logged it already. With ids a and b where
    // only b is usable, the result is b alone; if both fail, the caller gets the error of a. The
    // list of ids must not be empty, since the error is read whenever nothing was usable.
    std::vector<Credential::Key> usable;
    std::optional<CredentialError> error;  // the first key's
    for (auto& id : vault::sign_in_key_ids(host)) {
      auto found = key(id);
      if (found)
        usable.push_back(std::move(*found));
      else if (!error)
        error = std::move(found.error());
    }
    if (usable.empty()) return std::unexpected(std::move(*error));
    return usable;
  }

  // Unlike keys(), this fails as a whole if the identity's key can't be used, even when the
  // identity also has a password.
  Found<Credential> identity(const std::string& id) const {
    auto entry = TRY(this->entry("Identity", id));
    auto* identity = std::get_if<vault::IdentityPayload>(&*entry);
    if (!identity) return without(Lack::identity, {}, id);
    log.info("[SSH] Identity credentials - has_password: {}, has_ssh_key_id: {}",
             identity->password.has_value(), identity->ssh_key_id.has_value());
    Credential credential{AuthType::identity, identity->username};
    if (identity->password) {
      log.info("[SSH] Using password authentication from identity");
      // Shares ownership of the whole entry while pointing at the password inside it. The secret
      // isn't copied, and it stays valid if the vault drops or replaces the entry.
      credential.password = {entry, &*identity->password};
    }
    if (identity->ssh_key_id) {
      log.info("[SSH] Identity references SSH key: {}", *identity->ssh_key_id);
      credential.keys.push_back(TRY(key(*identity->ssh_key_id)));
      log.info("[SSH] Using SSH key authentication from identity (key_id: {}, has_passphrase: {})",
               *identity->ssh_key_id, credential.keys.front().payload().passphrase.has_value());
    }
    return credential;
  }

  Found<Credential::SecurityKey> security_key(const std::string& id) const {
    log.info("[SSH] Loading FIDO2 key entry: {}", id);
    auto entry = TRY(this->entry("FIDO2 Key", id));
    auto* key = std::get_if<vault::SshKeyPayload>(&*entry);
    if (!key) return without(Lack::ssh_key, {}, id);
    // Checked before the handle and the public key, so that an ordinary key is reported by its
    // type and not by the fields it lacks.
    if (!key->key_type.starts_with("sk-")) return without(Lack::security_key, {}, id, key->key_type);
    if (!key->key_handle) return without(Lack::key_handle, {}, id);
    // The application is taken from the public key line, so a line that can't be read and one with
    // an empty application give the same error.
    auto public_key = wire::PublicKey::from_line(key->public_key);
    if (!public_key || public_key->application().empty()) return without(Lack::application, {}, id);
    log.info("[SSH] FIDO2 key loaded - type={}, pin at every login={}", key->key_type, key->verify_required);
    log.info("[SSH] Using FIDO2 application ID {}", public_key->application());
    return Credential::SecurityKey{std::move(*public_key), *key->key_handle, key->verify_required};
  }

  // Handles the host's own choice of sign-in. `typed` takes effect here only for passwords and
  // public keys; for an identity, resolve_credential() applies it afterwards.
  Found<Credential> of(const vault::SshHost& host) const {
    Credential credential{host.authType, host.username};
    switch (host.authType) {
      case AuthType::password:
        credential.password = typed ? typed : host.password;
        // Only a null password fails. An empty one passes, and sends_password() then returns false
        // for it.
        if (!credential.password) return without(Lack::password);
        return credential;
      case AuthType::publicKey:
        if (!host.sshKeyId) return without(Lack::key_id);
        credential.keys = TRY(keys(host));
        // May stay null, because the keys alone are enough.
        credential.password =
            typed ? typed : host.password;  // for a server that doesn't accept the keys, or not them alone
        return credential;
      case AuthType::identity:
        if (!host.identityId) return without(Lack::identity_id);
        return identity(*host.identityId);
      case AuthType::fido2Key:
        // Comes before the check for a chosen key, so a file session gets the same answer whether
        // or not the host has one.
        if (purpose == Purpose::sftp) return without(Lack::user_for_security_key);
        if (!host.fido2KeyId) return without(Lack::security_key_id);
        credential.security_key = TRY(security_key(*host.fido2KeyId));
        return credential;
      case AuthType::none:
        break;
    }
    return without(Lack::default_credential);
  }
};

/// The identity that signs in to a host, if any.
std::optional<std::string> identity_on(const vault::SshHost& host,
                                       const std::optional<std::string>& override_identity) {
  // Can be empty even for a host that signs in with an identity, if none has been chosen for it.
  if (override_identity) return override_identity;
  return host.authType == AuthType::identity ? host.identityId : std::nullopt;
}

/// The password of an identity that is saved with this host, for it alone. An identity that was only chosen
/// for this connection may be another account than the host's own.
std::shared_ptr<const SecureString> password_as(const vault::SshHost& host,
                                                const std::optional<std::string>& override_identity) {
  // If the host uses identity A, choosing B gives no password, while choosing A or nothing
  // compares equal and goes on. A host without an identity differs from every chosen one, so its
  // own password is never sent for that identity.
  if (identity_on(host, override_identity) != identity_on(host, {})) return nullptr;
  auto saved = vault::sign_in_password(host);
  // An empty password counts as none; otherwise it would replace the identity's own in
  // resolve_credential().
  return saved && !saved->empty() ? saved : nullptr;
}

}  // namespace

// An empty password still counts if it came with an identity; for other kinds of sign-in it must
// not be empty.
bool Credential::sends_password() const {
  return password && (from == AuthType::identity || !password->empty());
}

// The vault and host managers are held by reference across the wait below, so they must outlive
// the task. The other arguments are copied into it.
Task<Result<Credential, CredentialError>> resolve_credential(const vault::VaultManagerState& vault,
                                                             const vault::HostManagerState& hosts,
                                                             std::string host_id, vault::SharedHost host,
                                                             std::optional<std::string> override_identity,
                                                             Purpose purpose) {
  if (override_identity) log.info("[SSH] Using override identity: {}", *override_identity);
  // Typed passwords are looked up by host and identity, with an empty id when the host signs in
  // without one. One typed for identity A is therefore not requested when B is chosen.
  auto typed = hosts.typed_password(host_id, identity_on(*host, override_identity).value_or(""));
  // An identity that the user chose for this connection may come from any vault.
  auto credential =
      CO_TRY(override_identity ? Search{vault, purpose, std::nullopt}.identity(*override_identity)
                               : Search{vault, purpose, host->teamId, typed}.of(*host));
  // The order is the typed password, then the one saved with the host, then the identity's own,
  // which stays if the first two are null.
  if (credential.from == AuthType::identity)
    if (auto password = typed ? typed : password_as(*host, override_identity))
      credential.password = std::move(password);
  // Compares pointers, not contents. It's false where a typed password exists but isn't used, as
  // with a security key.
  credential.has_typed_password = typed && credential.password == typed;
  log.info("[SSH] Credentials resolved (auth_type: {})", record::name_of(credential.from));
  // Password and security key sign-ins end here, so the list has a first key from here on.
  if (credential.keys.empty()) co_return credential;

  auto& first = credential.keys.front();
  // Only the first key is worth waiting for, as it's tried first. The others use whatever has been
  // parsed by then.
  if (purpose != Purpose::sftp && vault.is_parsing(first.entry_id)) {
    log.info("[SSH] Key {} is being pre-parsed, waiting for preloader...", first.entry_id);
    // Running out of time isn't an error: the key is then returned without a parsed form, unless
    // one turns up just below.
    if (!co_await rt::within(parse_limit, vault.parsing_ended(first.entry_id)))
      log.warn("[SSH] Timed out waiting for pre-parse of Key {} ({}s), falling back to on-demand",
               first.entry_id, parse_limit.count());
    else
      log.info("[SSH] Pre-parsing completed for Key {}", first.entry_id);
  }
  // Without the comparison, a parsed key could belong to a newer entry than the payload stored
  // beside it. On a mismatch `parsed` stays empty and the credential keeps the older payload.
  for (auto& key : credential.keys) {
    // The entry may have been changed while its key was read.
    if (auto* held = vault.entry(key.entry_id); held && held->payload == key.entry)
      key.parsed = vault.parsed_key(key.entry_id);
    if (key.parsed)
      log.info("[SSH] Using pre-parsed key for {}{}",
               credential.from == AuthType::identity ? "identity's SSH key " : "", key.entry_id);
  }
  co_return credential;
}

std::optional<std::string> username_on(const vault::VaultManagerState& vault, const vault::SshHost& host,
                                       const std::optional<std::string>& override_identity) {
  // Reads the vault directly instead of through Search, so a missing identity gives nothing rather
  // than a logged error, and the host's team plays no part.
  auto id = identity_on(host, override_identity);
  if (!id) return host.username;
  auto* entry = vault.entry(*id);
  auto* identity = entry ? std::get_if<vault::IdentityPayload>(&*entry->payload) : nullptr;
  return identity ? std::optional(identity->username) : std::nullopt;
}

Result<void> refuse_fido2_for_identity_or_sftp(const std::vector<std::string>& hardware_key_teams,
                                               const vault::SshHost& host, const Credential& credential,
                                               Purpose purpose) {
  // Hosts without a team, and teams that aren't listed, pass whatever they sign in with.
  if (!host.teamId || !std::ranges::count(hardware_key_teams, *host.teamId)) return {};
  // A security key has to be touched, so only purposes with a user present can meet the rule.
  bool attended = purpose == Purpose::terminal || purpose == Purpose::tunnel;
  // Only Search::of() sets a security key. A credential from an identity therefore fails here,
  // even if that identity has a key.
  if (credential.security_key && attended) return {};
  policy_log.warn("[SSH] Host of team {} needs a hardware key - refusing", *host.teamId);
  std::string_view advice = "Sign in with a FIDO2 security key.";
  // The missing user is checked first, so the advice about identities appears only where changing
  // the host's sign-in would help.
  if (!attended)
    advice = "SFTP cannot sign in with a FIDO2 security key yet, so its hosts are open in the terminal only.";
  else if (credential.from == AuthType::identity)
    advice =
        "An identity cannot sign in with a FIDO2 security key yet: set the host itself to sign in with its "
        "FIDO2 key.";
  return fail(fmt::format("\"{}\" belongs to a team whose organization takes hardware keys only. {}",
                          host.name, advice));
}

}  // namespace vostel::connect
