/*
 * Edits the JSON of an entry that moves, in up to three steps on one parsed object: ids of other
 * entries are replaced, then the title is changed, then credentials are removed. Each step works
 * in place and passes over members that are missing, and rewrite_moved_payload serializes the
 * result at the end. With nothing to change it returns before parsing.
 */
#include "vault/moved_payload.h"

#include <algorithm>

#include "base/log.h"
#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::commands"};

/// Which members of a host hold a credential, and which ways to sign in use it. In the order of the
/// enumerators.
struct CredentialMembers {
  std::vector<std::string_view> members, auth_types;
};
const CredentialMembers credential_members[] = {
    {{"password", "passwordLength"}, {"password"}},
    {{"sshKeyId", "sshKeyIds", "fido2KeyId"}, {"publicKey", "fido2Key"}},
    {{"identityId", "passwordIdentityId"}, {"identity"}},
};

void map_ids(json::object& payload, const std::map<std::string, std::string>& new_ids) {
  log.debug("[VaultManager] vm_reencrypt_entry: Applying {} ID mapping(s) to payload", new_ids.size());
  auto map = [&](json::value& id, std::string_view name) {
    if (!id.is_string()) return;
    auto found = new_ids.find(std::string(id.get_string()));
    if (found == new_ids.end()) return;
    log.info("[VaultManager] vm_reencrypt_entry: Updating {} {} -> {}", name, found->first, found->second);
    // The new id isn't looked up again: with a -> b and b -> c, an id a becomes b, not c. Ids
    // without a mapping stay as they are.
    id = found->second;
  };
  for (auto key : {"sshKeyId", "fido2KeyId", "identityId", "passwordIdentityId"})
    if (auto* id = payload.if_contains(key)) map(*id, key);
  for (auto [key, name] : {std::pair("jumpHostIds", "jump host"), std::pair("sshKeyIds", "SSH key")})
    if (auto* ids = payload.if_contains(key); ids && ids->is_array())
      for (auto& id : ids->get_array()) map(id, name);
}

std::string title_of_copy(std::string title, CopyTitleStyle style) {
  constexpr std::string_view prefix = "Copy of ", suffix = " (copy)";
  // A title that already has the mark keeps it, so "Copy of web" doesn't become "Copy of Copy of
  // web".
  if (style == CopyTitleStyle::copyOf && !title.starts_with(prefix)) title.insert(0, prefix);
  if (style == CopyTitleStyle::copySuffix && !title.ends_with(suffix)) title += suffix;
  return title;
}

void set_title(json::object& payload, const PayloadMove& move) {
  for (auto key : {"label", "name"}) {
    auto* title = payload.if_contains(key);
    // A new title replaces a value of any type, but a style needs a string to build on. A label
    // that is a number is therefore passed over for name when there is only a style.
    if (!title || (!move.new_title && !title->is_string())) continue;
    if (move.new_title) {
      log.info("[VaultManager] vm_reencrypt_entry: Setting the copy's title");
      *title = *move.new_title;
    } else if (move.copy_title_style) {
      log.info("[VaultManager] vm_reencrypt_entry: Naming the copy's {}", key);
      *title = title_of_copy(std::string(title->get_string()), *move.copy_title_style);
    }
    // Stops at the first usable member: if both label and name are there, only label changes.
    return;
  }
}

void drop_credentials(json::object& payload, const std::vector<HostCredential>& dropped) {
  auto auth_type = PayloadMembers(payload).text("authType");
  for (auto credential : dropped) {
    // The enumerator's value is the row number, so key (1) selects the row with sshKeyId. A new
    // enumerator without a row would read past the end.
    auto& [members, auth_types] = credential_members[static_cast<size_t>(credential)];
    for (auto key : members) payload.erase(key);
    // A host that signs in another way keeps its authType: without its key, one with "password"
    // loses the key ids but still signs in by password.
    if (!auth_type || !std::ranges::count(auth_types, *auth_type)) continue;
    if (credential == HostCredential::identity)
      payload.erase("password");  // that of the identity on this host
    payload["authType"] = "none";
  }
  log.info("[VaultManager] vm_reencrypt_entry: Host arrives without {} credential kind(s)", dropped.size());
}

}  // namespace

Result<std::optional<SecureString>> rewrite_moved_payload(ByteView payload, const PayloadMove& move) {
  if (move.new_ids.empty() && !move.new_title && !move.copy_title_style && move.dropped.empty())
    return std::nullopt;

  auto value = read_payload(payload);
  if (!value || !value->is_object()) {
    auto reason = value ? "payload is not a JSON object" : "payload is not JSON";
    if (!move.dropped.empty())
      return fail(fmt::format("Cannot leave credentials out of this host: {}", reason));
    log.warn("[VaultManager] vm_reencrypt_entry: {}", reason);
    return std::nullopt;
  }
  auto& members = value->get_object();
  map_ids(members, move.new_ids);
  set_title(members, move);
  if (!move.dropped.empty()) drop_credentials(members, move.dropped);
  // A JSON object is written anew even if no id or title matched.
  return write_payload(*value);
}

}  // namespace vostel::vault
