#pragma once

#include "vault/host.h"

namespace vostel::vault {

/// What lists and pickers show of a host. It holds no secret.
struct SshHostInfo {
  std::string id, name, host;
  uint16_t port;
  std::string username;
  SshHostAuthType authType;
  std::optional<std::string> sshKeyId, identityId, fido2KeyId;
  std::optional<std::vector<std::string>> tags;
  std::optional<std::vector<std::string>> sshKeyIds;    ///< see sign_in_key_ids(); only if there are several
  std::optional<std::vector<std::string>> jumpHostIds;  ///< this and the next one: never empty
  std::optional<std::vector<record::Unchecked<"ForwardSpec">>> portForwards;
  std::optional<std::string> icon;
  std::optional<OsInfo> os;
  int64_t createdAt;
  std::optional<uint64_t> passwordLength;         ///< in characters; see sign_in_password()
  std::optional<std::string> passwordIdentityId;  ///< the identity that the saved password is for
};
BOOST_DESCRIBE_STRUCT(SshHostInfo, (),
                      (id, name, host, port, username, authType, sshKeyId, identityId, fido2KeyId, tags,
                       sshKeyIds, jumpHostIds, portForwards, icon, os, createdAt, passwordLength,
                       passwordIdentityId))

SshHostInfo build_host_summary(const SshHost& host, std::string host_id);

/// A host as its page shows it.
struct SshHostData {
  SshHostInfo metadata;
  std::optional<SecureString> password;  ///< only when it was asked for
  std::optional<std::string> notes;
};
BOOST_DESCRIBE_STRUCT(SshHostData, (), (metadata, password, notes))

}  // namespace vostel::vault
