#include "vault/sign_in_keys.h"

namespace vostel::vault {

std::vector<std::string> sign_in_key_ids(const SshHost& host) {
  if (!host.sshKeyId) return {};
  auto* found = host.extra.if_contains("sshKeyIds");
  auto ids = found && found->is_array() ? read_jump_host_ids(found->get_array()) : std::vector<std::string>();
  if (ids.empty() || ids.front() != *host.sshKeyId) return {*host.sshKeyId};
  return ids;
}

}  // namespace vostel::vault
