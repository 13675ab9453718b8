#include "vault/host_info.h"

#include "base/text.h"
#include "vault/sign_in_keys.h"

namespace vostel::vault {
namespace {

template <class T>
std::optional<std::vector<T>> unless_empty(const std::vector<T>& list) {
  if (list.empty()) return {};
  return list;
}

}  // namespace

SshHostInfo build_host_summary(const SshHost& host, std::string host_id) {
  SshHostInfo info{
      .id = std::move(host_id),
      .name = host.name,
      .host = host.host,
      .port = host.port,
      .username = host.username,
      .authType = host.authType,
      .sshKeyId = host.sshKeyId,
      .identityId = host.identityId,
      .fido2KeyId = host.fido2KeyId,
      .tags = host.tags,
      .jumpHostIds = unless_empty(host.jumpHostIds),
      .portForwards = unless_empty(
          std::vector<record::Unchecked<"ForwardSpec">>(host.portForwards.begin(), host.portForwards.end())),
      .icon = host.icon,
      .os = host.os,
      .createdAt = host.createdAt,
      .passwordIdentityId = host.passwordIdentityId,
  };
  if (auto ids = sign_in_key_ids(host); ids.size() > 1) info.sshKeyIds = std::move(ids);
  if (auto password = sign_in_password(host)) info.passwordLength = count_characters(*password);
  return info;
}

}  // namespace vostel::vault
