/*
 * Decides from a host's stored fields which keys and which password it signs in with, leaving out
 * values that no longer belong to its current settings.
 */
#include "vault/sign_in_keys.h"

namespace vostel::vault {

std::vector<std::string> sign_in_key_ids(const SshHost& host) {
  if (!host.sshKeyId) return {};
  auto* found = host.extra.if_contains("sshKeyIds");
  auto ids = found && found->is_array() ? read_jump_host_ids(found->get_array()) : std::vector<std::string>();
  // With sshKeyIds k1 and k2, sshKeyId k1 gives both, but k3 gives k3 alone.
  if (ids.empty() || ids.front() != *host.sshKeyId) return {*host.sshKeyId};
  return ids;
}

std::shared_ptr<const SecureString> sign_in_password(const SshHost& host) {
  bool is_for_another =
      host.authType == SshHostAuthType::identity && host.passwordIdentityId != host.identityId;
  return is_for_another ? nullptr : host.password;
}

}  // namespace vostel::vault
