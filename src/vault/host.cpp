#include "vault/host.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::hosts::manager"};

/// The members that SshHost has fields for, and one that is never kept. Icon, system and port forwards aren't
/// listed: values that this version can't read stay among the unknown members.
constexpr std::string_view known_members[] = {
    "name",      "host",        "port",          "username",       "authType", "password",
    "sshKeyId",  "tags",        "identityId",    "fido2KeyId",     "notes",    "serverFingerprint",
    "createdAt", "jumpHostIds", "schemaVersion", "passwordLength",
};

/// Reads a kind's name, or an object with the kind as its only member, as some versions wrote it.
Result<SshHostAuthType, VaultError> read_auth_type(const json::value* value) {
  auto read = [&]() -> Result<SshHostAuthType> {
    if (!value) return fail("nothing there");
    auto* object = value->if_object();
    if (!object || object->size() != 1 || !object->begin()->value().is_null())
      return record::from_json<SshHostAuthType>(*value);
    return record::from_json<SshHostAuthType>(json::string(object->begin()->key()));
  }();
  if (read) return *read;
  return std::unexpected(
      VaultError{VaultError::Kind::InvalidPayload, "Invalid authType: " + read.error().text});
}

Result<uint16_t, VaultError> read_port(const json::value* value) {
  if (value)
    if (auto port = record::from_json<uint16_t>(*value)) return *port;
  return missing_field("port");
}

}  // namespace

Result<SshHost> decrypt_host_entry(const EncryptedEntry& entry, const EntryCipher& cipher) {
  auto opened = TRY(cipher.open(entry, EntryKind::host));
  auto host = TRY(parse_ssh_host_payload(opened.payload));
  if (!entry.is_personal()) host.teamId = *entry.teamId;
  return host;
}

Result<SshHost, VaultError> parse_ssh_host_payload(ByteView payload) {
  auto document = TRY(read_payload(payload));
  PayloadMembers members(document);
  SshHost host{
      .name = TRY(members.required_text("name")),
      .host = TRY(members.required_text("host")),
      .port = TRY(read_port(members.find("port"))),
      .username = TRY(members.required_text("username")),
      .authType = TRY(read_auth_type(members.find("authType"))),
      .sshKeyId = members.text("sshKeyId"),
      .identityId = members.text("identityId"),
      .fido2KeyId = members.text("fido2KeyId"),
      .passwordIdentityId = members.text("passwordIdentityId"),
      .tags = members.texts("tags"),
      .notes = members.text("notes"),
      .serverFingerprint = members.text("serverFingerprint"),
      .fingerprintWay = members.text("fingerprintWay"),
      .icon = members.icon(),
      .createdAt = TRY(members.required_integer("createdAt")),
  };
  if (host.serverFingerprint)
    log.debug("[HostManager] parse_ssh_host_payload: Found stored fingerprint: {}", *host.serverFingerprint);
  else
    log.debug(
        "[HostManager] parse_ssh_host_payload: No stored fingerprint (first connection or legacy entry)");
  if (auto password = members.secret("password"))
    host.password = std::make_shared<const SecureString>(std::move(*password));
  if (auto* ids = members.find("jumpHostIds"); ids && ids->is_array())
    host.jumpHostIds = read_jump_host_ids(ids->get_array());
  if (auto* version = members.find("schemaVersion"))
    host.schemaVersion = record::from_json<int32_t>(*version).value_or(host.schemaVersion);

  for (auto& [key, value] : document.get_object())  // an object, or reading its name would have failed
    if (std::ranges::find(known_members, std::string_view(key)) == std::end(known_members))
      host.extra.emplace(key, value);
  if (host.passwordIdentityId) host.extra.erase("passwordIdentityId");
  if (host.fingerprintWay) host.extra.erase("fingerprintWay");
  if (host.icon) host.extra.erase("icon");
  if (auto* os = members.find("os")) host.os = os_info_from_json(*os);
  if (host.os) host.extra.erase("os");
  if (auto* forwards = members.find("portForwards"); forwards && forwards->is_array()) {
    host.portForwards = read_port_forwards(forwards->get_array());
    host.extra.erase("portForwards");
  }
  return host;
}

SecureString serialize_ssh_host(const SshHost& host) {
  log.debug("[HostManager] serialize_ssh_host: Serializing host: {} (fingerprint: {})", host.name,
            host.serverFingerprint.value_or("None"));
  json::value payload(host.extra);
  auto& members = payload.get_object();
  auto write = [&](std::string_view key, const auto& value) {
    members.insert_or_assign(key, record::to_json(value));
  };
  write("name", host.name);
  write("host", host.host);
  write("port", host.port);
  write("username", host.username);
  write("authType", host.authType);
  write("sshKeyId", host.sshKeyId);
  write("identityId", host.identityId);
  write("fido2KeyId", host.fido2KeyId);
  write("tags", host.tags);
  write("notes", host.notes);
  write("serverFingerprint", host.serverFingerprint);
  write("createdAt", host.createdAt);
  write("schemaVersion", host.schemaVersion);
  members.insert_or_assign("password", nullptr);
  if (host.password) members["password"].emplace_string() = host.password->view();  // in wiped memory

  if (host.passwordIdentityId) write("passwordIdentityId", host.passwordIdentityId);
  if (host.fingerprintWay) write("fingerprintWay", host.fingerprintWay);
  if (!host.jumpHostIds.empty()) write("jumpHostIds", host.jumpHostIds);
  if (!host.portForwards.empty()) write("portForwards", host.portForwards);
  if (host.icon) write("icon", host.icon);
  if (host.os) write("os", host.os);
  return write_payload(payload);
}

std::vector<std::string> read_jump_host_ids(const json::array& ids) {
  std::vector<std::string> found;
  for (auto& item : ids) {
    auto* text = item.if_string();
    std::string id(text ? trimmed(*text) : "");
    if (!id.empty() && std::ranges::find(found, id) == found.end()) found.push_back(std::move(id));
  }
  return found;
}

std::vector<json::object> read_port_forwards(const json::array& forwards) {
  std::vector<json::object> found;
  for (auto& item : forwards)
    if (auto* forward = item.if_object()) found.push_back(*forward);
  return found;
}

}  // namespace vostel::vault
