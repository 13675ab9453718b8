#include "vault/host_update.h"

#include "base/log.h"
#include "base/text.h"
#include "vault/host_text.h"
#include "vault/icon_update.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::hosts::commands"};

void keep_existing(std::string_view complaint) {
  log.warn("[HostManager] host_update_and_encrypt: {}, keeping existing", complaint);
}

void set_text(std::string& place, const json::value& value) {
  if (auto* text = value.if_string()) place = *text;
}

void set_entry_id(std::optional<std::string>& place, const json::value& value) {
  place.reset();
  if (auto* id = value.if_string()) place = std::string(*id);
}

void set_port(SshHost& host, const json::value& value) {
  if (auto port = record::from_json<uint16_t>(value)) host.port = *port;
}

void set_auth_type(SshHost& host, const json::value& value) {
  auto type = record::from_json<SshHostAuthType>(value);
  if (type && *type != SshHostAuthType::none)
    host.authType = *type;
  else if (auto* text = value.if_string())
    keep_existing(fmt::format("Unknown auth type '{}'", std::string_view(*text)));
}

void set_password(SshHost& host, const json::value& value) {
  auto* text = value.if_string();
  if (text && !text->empty())
    host.password = std::make_shared<const SecureString>(SecureString::copy_of(*text));
  else if (text || value.is_null())
    host.password = nullptr;
}

void set_tags(SshHost& host, const json::value& value) {
  if (!value.is_null() && !value.is_array()) return keep_existing("tags is neither an array nor null");
  std::vector<std::string> tags;
  if (auto* items = value.if_array())
    for (auto& item : *items)
      if (auto* tag = item.if_string()) tags.emplace_back(*tag);
  host.tags.reset();
  if (!tags.empty()) host.tags = std::move(tags);
}

void set_notes(SshHost& host, const json::value& value) {
  auto* text = value.if_string();
  if (!text && !value.is_null()) return keep_existing("notes is neither a string nor null");
  host.notes.reset();
  if (text && !trimmed(*text).empty()) host.notes = std::string(*text);
}

void set_jump_hosts(SshHost& host, const json::value& value) {
  if (!value.is_null() && !value.is_array()) return keep_existing("jumpHostIds is neither an array nor null");
  host.jumpHostIds = value.is_null() ? std::vector<std::string>() : read_jump_host_ids(value.get_array());
}

// A value that couldn't be read is among the unknown members under the same name. A new value replaces it,
// too.

void set_port_forwards(SshHost& host, const json::value& value) {
  if (!value.is_null() && !value.is_array())
    return keep_existing("portForwards is neither an array nor null");
  host.portForwards = value.is_null() ? std::vector<json::object>() : read_port_forwards(value.get_array());
  host.extra.erase("portForwards");
}

void set_os(SshHost& host, const json::value& value) {
  auto os = os_info_from_json(value);
  if (!os && !value.is_null()) return keep_existing("os is not a detected system");
  host.os = std::move(os);
  host.extra.erase("os");
}

void set_icon(SshHost& host, const IconUpdate& update) {
  if (std::holds_alternative<KeepIcon>(update)) return;
  auto* id = std::get_if<std::string>(&update);
  host.icon = id ? std::optional(*id) : std::nullopt;
  host.extra.erase("icon");
}

struct Member {
  std::string_view key;
  void (*set)(SshHost& host, const json::value& value);
};
constexpr Member members[] = {
    {"name", [](SshHost& host, auto& value) { set_text(host.name, value); }},
    {"host", [](SshHost& host, auto& value) { set_text(host.host, value); }},
    {"port", set_port},
    {"username", [](SshHost& host, auto& value) { set_text(host.username, value); }},
    {"authType", set_auth_type},
    {"password", set_password},
    {"passwordIdentityId", [](SshHost& host, auto& value) { set_entry_id(host.passwordIdentityId, value); }},
    {"sshKeyId", [](SshHost& host, auto& value) { set_entry_id(host.sshKeyId, value); }},
    {"sshKeyIds", [](SshHost& host, auto& value) { host.extra["sshKeyIds"] = value; }},
    {"identityId", [](SshHost& host, auto& value) { set_entry_id(host.identityId, value); }},
    {"fido2KeyId", [](SshHost& host, auto& value) { set_entry_id(host.fido2KeyId, value); }},
    {"tags", set_tags},
    {"notes", set_notes},
    {"jumpHostIds", set_jump_hosts},
    {"portForwards", set_port_forwards},
    {"os", set_os},
};

}  // namespace

void apply_host_updates(SshHost& host, const json::object& updates) {
  auto endpoint = host_port_key(host.host, host.port);
  for (auto& [key, set] : members)
    if (auto* value = updates.if_contains(key)) set(host, *value);
  set_icon(host, read_icon_update(updates));
  // The stored host key belongs to the previous server.
  if (host_port_key(host.host, host.port) != endpoint) host.serverFingerprint.reset();
}

}  // namespace vostel::vault
