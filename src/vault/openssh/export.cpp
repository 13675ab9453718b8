/*
 * Builds the text of an OpenSSH configuration from chosen hosts, along with the key files it names
 * and the hosts that were left out. One Export object remembers the blocks, aliases and key file
 * names, which keeps names unique across the whole text. Its add handles a host's jump hosts
 * before the host itself and stores failures, too, so a host that is needed twice is worked out
 * once. export_ssh_config then joins the blocks in the chosen order and puts jump hosts that
 * weren't chosen last.
 */
#include "vault/openssh/export.h"

#include <fmt/format.h>

#include <map>
#include <set>

#include "base/text.h"
#include "vault/host_text.h"
#include "vault/key_bundle.h"
#include "vault/sign_in_keys.h"

namespace vostel::vault::openssh {
namespace {

std::string one_line(std::string_view text) { return printable_prefix(text, text.size()); }

/// Turns a host's name into an alias that `ssh` accepts on its command line and in ProxyJump.
std::string alias_of(std::string_view name) {
  constexpr std::string_view refused = " *?!,#'\"$\\;&<>|(){}`@:/%[]=";
  std::string alias = one_line(trimmed(name));
  for (char& c : alias)
    if (refused.contains(c)) c = '_';
  // A leading dash would read as an option on the command line: "-web" becomes "_web".
  if (alias.starts_with('-')) alias[0] = '_';
  return alias.empty() ? "host" : alias;
}

/// Whether the text is safe as an address: `ssh` passes it to a shell when it connects through a jump host.
bool is_address(std::string_view text) {
  return !text.empty() && !text.starts_with('-') && std::ranges::all_of(text, [](char c) {
    // Colons and percent signs occur in IPv6 addresses with a zone, such as fe80::1%eth0. Bytes
    // from 0x80 belong to UTF-8 characters.
    return is_url_safe({&c, 1}) || std::string_view(".:%").contains(c) || static_cast<uint8_t>(c) >= 0x80;
  });
}

// In HostName `ssh` expands "%" sequences, so fe80::1%eth0 has to be written as fe80::1%%eth0.
std::string with_doubled_percents(std::string_view text) {
  std::string doubled;
  for (char c : text) doubled.append(c == '%' ? 2 : 1, c);
  return doubled;
}

/// Writes a value as one word. Quotes it only if necessary, as older versions read a backslash in quotes
/// differently.
std::string as_word(std::string_view value) {
  // A lone backslash keeps its meaning without quotes, so `DOM\ann` stays bare. Two in a row would
  // shrink to one, and a leading "=" would be taken for the separator after the keyword.
  if (value.find_first_of(" \t\"'#") == value.npos && !value.contains("\\\\") && !value.starts_with('='))
    return std::string(value);
  std::string text = "\"";
  for (char c : value) {
    if (c == '"' || c == '\\') text += '\\';
    text += c;
  }
  return text + '"';
}

class Export {
 public:
  Export(const HostManagerState& hosts, const VaultManagerState& vault) : hosts_(hosts), vault_(vault) {}

  /// Adds a host and its jump hosts to the configuration. Returns its alias, or why it can't be exported.
  Result<std::string> add(const std::string& id) {
    if (auto known = written_.find(id); known != written_.end()) return known->second.alias;
    auto host = hosts_.find(id);
    // export_ssh_config looks up a chosen host itself before it calls this, so a host missing here
    // is a jump host.
    if (!host) return fail("One of its jump hosts is not available.");
    // Must be stored before write, which calls add for the jump hosts. If a goes through b and b
    // through a, b meets this error and fails, and then a fails, too; without it the calls would
    // never end.
    written_[id].alias = fail("Its jump hosts form a loop.");  // found if a jump host leads back here
    auto block = write(*host);
    if (block)
      written_[id] = std::move(*block);
    else
      written_[id].alias = std::unexpected(std::move(block.error()));
    return written_[id].alias;
  }

  // Only for a host that add has accepted: an unknown id makes at() throw, and a failed one has no
  // text.
  const std::string& text_of(const std::string& id) const { return written_.at(id).text; }

  std::vector<ExportedKey> keys() const {
    std::vector<ExportedKey> keys;
    for (auto& [_, file] : key_files_) keys.push_back({file.entry_id, file.name});
    return keys;
  }

  /// The hosts that were written although they weren't chosen.
  std::vector<std::string> not_among(const std::set<std::string_view>& chosen) const {
    std::vector<std::string> ids;
    for (auto& [id, block] : written_)
      if (block.alias && !chosen.contains(id)) ids.push_back(id);
    return ids;
  }

 private:
  struct Block {
    Result<std::string> alias;
    std::string text;
  };

  Result<Block> write(const SshHost& host) {
    if (!is_address(host.host)) return fail("ssh does not accept its address.");
    std::string jumps;
    for (auto& id : host.jumpHostIds) {
      auto alias = add(id);
      if (!alias) {
        auto jump = hosts_.find(id);
        // A missing host has no name to put into the message, so the error is passed on as it is.
        if (!jump) return std::unexpected(std::move(alias.error()));
        return fail(fmt::format("Its jump host \"{}\" was not exported. {}", one_line(jump->name),
                                alias.error().text));
      }
      jumps += (jumps.empty() ? "" : ",") + *alias;
    }

    // lines_ is shared by all blocks, and the calls of add above may have filled it for jump
    // hosts. Clearing it any earlier would mix their lines into this block.
    lines_.clear();
    add_line("HostName", with_doubled_percents(host.host));
    TRY(add_sign_in(host));
    if (host.port != 22) add_line("Port", std::to_string(host.port));
    if (!jumps.empty()) add_line("ProxyJump", jumps);
    for (auto& forward : host.portForwards) add_forward(forward);
    // Taken last, when nothing can fail any more, so a host that is left out uses up no alias.
    auto alias = free_alias(alias_of(host.name));
    return Block{alias, fmt::format("Host {}\n{}", alias, lines_)};
  }

  void add_line(std::string_view keyword, std::string_view value) {
    lines_ += fmt::format("  {} {}\n", keyword, value);
  }
  void add_note(std::string_view note) { lines_ += fmt::format("  # {}\n", note); }

  Result<void> add_sign_in(const SshHost& host) {
    auto user = host.username;
    std::vector<std::string> keys;
    if (host.authType == SshHostAuthType::publicKey) keys = sign_in_key_ids(host);
    if (host.authType == SshHostAuthType::fido2Key && host.fido2KeyId) keys = {*host.fido2KeyId};
    if (host.authType == SshHostAuthType::identity && host.identityId) {
      if (auto* identity = find<IdentityPayload>(*host.identityId, host)) {
        // The identity's user name replaces the host's own even if it is empty; then no User line
        // is written.
        user = identity->username;
        if (identity->ssh_key_id) keys = {*identity->ssh_key_id};
      } else {
        add_note("vostel could not read this host's identity. Add User and IdentityFile yourself.");
      }
    }
    // Refused rather than shortened, since a changed name would be another user. The check comes
    // before add_key, so a host that fails here leaves no file in the list of keys.
    if (one_line(user) != user)
      return fail("Its user name contains a line break or another control character.");
    if (!user.empty()) add_line("User", as_word(user));
    for (auto& id : keys) add_key(id, host);
    return {};
  }

  void add_key(const std::string& id, const SshHost& host) {
    auto* key = find<SshKeyPayload>(id, host);
    if (!key) return add_note("vostel could not read this host's key. Add IdentityFile yourself.");
    if (!key->private_key)
      return add_note("This host's key is on a security key. Add IdentityFile yourself.");
    auto& file = file_of(id, *key);
    // The names differ if, for example, an earlier key took the one that the label gives. The note
    // then tells which key belongs in the file.
    if (file != key_file_base_name(key->label))
      add_note(fmt::format("Another key has the same name. This file is for the key \"{}\" {}",
                           one_line(key->label), one_line(key->fingerprint)));
    add_line("IdentityFile", "~/.ssh/" + file);
  }

  /// The name of a key's file, unique even where case doesn't matter.
  const std::string& file_of(const std::string& id, const SshKeyPayload& key) {
    auto base = key_file_base_name(key.label);
    auto name = base;
    for (int number = 2;; ++number) {
      // Claims the name or finds the key that holds it. Two different keys labelled "work" get
      // "work" and "work-2", while a second entry with the same private key shares the file of the
      // first. add_key turns away keys without a private key, so both can be dereferenced.
      auto& file = key_files_.try_emplace(normalized(name), KeyFile{name, id, &key}).first->second;
      if (file.key->private_key->view() == key.private_key->view()) return file.name;
      name = fmt::format("{}-{}", base, number);
    }
  }

  void add_forward(const json::object& members) {
    // A bad forward costs only its own line, not the host.
    auto forward = record::from_json<ForwardSpec>(members);
    if (forward && validate_forward(*forward))
      add_line("LocalForward", fmt::format("{} {}", forward->localPort,
                                           address_text(forward->targetHost, forward->targetPort)));
    else
      add_note("An incomplete port forward was left out.");
  }

  template <class Payload>
  const Payload* find(const std::string& entry_id, const SshHost& host) const {
    // Null stands for an entry that the vault doesn't yield as well as for one of another type;
    // the callers write a note in both cases.
    auto entry = vault_.host_credential(entry_id, host.teamId);
    return entry ? std::get_if<Payload>(entry->get()) : nullptr;
  }

  std::string free_alias(const std::string& wanted) {
    auto alias = wanted;
    // insert reports whether the alias was still free. Case is ignored: after "web", a host "Web"
    // becomes "Web-2".
    for (int number = 2; !aliases_.insert(normalized(alias)).second; ++number)
      alias = fmt::format("{}-{}", wanted, number);
    return alias;
  }

  const HostManagerState& hosts_;
  const VaultManagerState& vault_;
  // By host id, including hosts that failed or are still being written.
  std::map<std::string, Block> written_;
  std::set<std::string> aliases_;
  struct KeyFile {
    std::string name, entry_id;
    // Points into the vault's state, which must not change while the export runs.
    const SshKeyPayload* key;
  };
  std::map<std::string, KeyFile> key_files_;  ///< by their lower-case names
  std::string lines_;                         ///< of the current block
};

}  // namespace

ConfigExport export_ssh_config(const HostManagerState& hosts, const VaultManagerState& vault,
                               std::string_view workspace_name, const std::vector<ExportHostRef>& chosen) {
  Export blocks(hosts, vault);
  ConfigExport result{
      .text = fmt::format(
          "# Hosts exported from \"{}\" in vostel.\n# Copy the key files named below to ~/.ssh.\n",
          one_line(workspace_name)),
      .suggestedFileName = key_file_base_name(workspace_name) + ".conf"};

  std::set<std::string_view> ids;
  std::string section;
  for (auto& [id, folder] : chosen) {
    // A host chosen twice is written once, under the folder of its first mention.
    if (!ids.insert(id).second) continue;
    auto host = hosts.find(id);
    if (!host) {
      ++result.unreadable;
      continue;
    }
    if (auto alias = blocks.add(id); !alias) {
      result.leftOut.push_back({host->name, alias.error().text});
      continue;
    }
    auto path = one_line(fmt::format("{}", fmt::join(folder, " / ")));
    // A heading appears where the folder differs from that of the host written before, so hosts in
    // the folders A, B, A get three headings.
    if (path != section) result.text += fmt::format("\n# {}\n", path);
    section = path;
    result.text += "\n" + blocks.text_of(id);
    ++result.hosts;
  }

  // Asked only after the loop, when ids is complete; otherwise a jump host that is chosen further
  // down would count as outside and appear twice.
  auto outside = blocks.not_among(ids);
  if (!outside.empty()) result.text += "\n# Jump hosts used by the hosts above\n";
  for (auto& id : outside) {
    result.text += "\n" + blocks.text_of(id);
    result.outsideJumpHosts.push_back(hosts.find(id)->name);
  }
  result.keys = blocks.keys();
  return result;
}

}  // namespace vostel::vault::openssh
