/*
 * Turns the text of a backup into new records, sealed for one workspace of the account. All
 * entries get their new ids first, so a reference can be rewritten whether its target comes
 * earlier or later in the backup. Folders are placed next, as the entries then ask for their new
 * place. Each payload is read, its references are rewritten, and only then is it sealed. Nothing
 * is stored here: the caller gets the complete result or an error.
 */
#include "vault/backup/import.h"

#include <fmt/format.h>

#include <map>
#include <set>

#include "base/random.h"
#include "crypto/entry_binding.h"
#include "vault/backup/file.h"
#include "vault/fingerprint.h"
#include "vault/payload_text.h"

namespace vostel::vault::backup {
namespace {

using Ids = std::map<std::string, std::string, std::less<>>;  ///< the new ones by the old ones

/// The former owner of an entry: a team, or one of the account's workspaces.
struct Scope {
  std::optional<std::string> team, workspace;
  // The workspace is looked at only without a team, so all entries of a team share one scope,
  // whatever workspace they name.
  explicit Scope(const BackupEntry& entry) : team(entry.teamId) {
    if (!team) workspace = entry.personalWorkspaceId;
  }
  auto operator<=>(const Scope&) const = default;
};

Result<json::value> read(const BackupEntry& entry) {
  auto payload = read_payload(as_bytes(entry.payload));
  if (!payload) return std::unexpected(damaged_backup);
  return std::move(*payload);
}

// Fails both if the payload can't be read and if it has no name.
Result<std::string> name_in(const BackupEntry& entry) {
  auto name = PayloadMembers(TRY(read(entry))).text("name");
  if (!name) return std::unexpected(damaged_backup);
  return *name;
}

/// Places the folders of a backup: below their parents, or below a folder that represents their former team
/// or workspace.
class Folders {
 public:
  // Keeps references to the document's entries and views of their ids, so the document must
  // outlive this object.
  explicit Folders(const BackupDocument& document) {
    for (auto& team : document.teams) team_names_.try_emplace(team.id, team.name);
    std::set<std::optional<std::string>> workspaces;
    for (auto& entry : document.entries) {
      if (entry.kind == "folder") {
        // If two folders share an old id, both are placed, but lookups by that id find the later
        // one.
        by_old_id_[entry.id] = folders_.size();
        folders_.push_back({entry, new_id()});
      }
      if (entry.kind == "personal_workspace")
        if (auto name = name_in(entry)) workspace_names_[entry.id] = *name;
      // A missing workspace counts as one of its own: entries in workspace "a" and entries without
      // any make two. Fingerprints don't count, as they are never placed in a folder.
      if (!entry.teamId && (is_portable(entry.kind) || entry.kind == "folder"))
        workspaces.insert(entry.personalWorkspaceId);
    }
    several_workspaces_ = workspaces.size() > 1;
  }

  /// Places parents before their children. If folders form a loop, the one that comes first in the backup is
  /// placed first.
  Result<void> place_all() {
    // Holds positions in folders_. A folder waits until its parent is placed; one without a usable
    // parent is ready at once. If folder 0 lies in 2, and 1 and 2 are at the top, the order is 1,
    // 2, 0.
    std::set<size_t> ready, waiting;
    std::multimap<size_t, size_t> children;
    for (size_t at = 0; at < folders_.size(); ++at) {
      auto parent = parent_of(folders_[at].entry);
      if (parent) children.emplace(*parent, at);
      (parent ? waiting : ready).insert(at);
    }
    while (!ready.empty() || !waiting.empty()) {
      // With nothing ready, the folders that remain hang on a loop, so the first of them goes
      // ahead of its parent. If 0 and 1 contain each other, 0 is placed, which makes 1 ready.
      auto& from = ready.empty() ? waiting : ready;
      size_t at = from.extract(from.begin()).value();
      TRY(place(folders_[at]));
      auto [begin, end] = children.equal_range(at);
      for (auto child = begin; child != end; ++child)
        if (waiting.erase(child->second)) ready.insert(child->second);
    }
    return {};
  }

  /// Returns the new folder of an entry that was in `folder`, if there is one.
  std::optional<std::string> place_of(const BackupEntry& entry, const std::optional<std::string>& folder) {
    if (folder)
      if (auto known = by_old_id_.find(*folder); known != by_old_id_.end()) return folders_[known->second].id;
    // An entry without a known folder goes into the container of its former team or workspace. If
    // there is no container, its old folder text is passed on unchanged.
    auto container = container_of(Scope(entry));
    return container ? container : folder;
  }

  // Containers are added here as well, even by place_of, so the list is complete only after the
  // last entry was placed.
  std::vector<ImportedFolder> placed;

 private:
  struct Folder {
    const BackupEntry& entry;
    std::string id;  ///< the new one
  };

  // A folder that names itself, an unknown folder or a folder of another scope as its parent
  // counts as having none, and goes to the top of its own scope.
  std::optional<size_t> parent_of(const BackupEntry& folder) const {
    if (!folder.parentId || *folder.parentId == folder.id) return {};
    auto parent = by_old_id_.find(*folder.parentId);
    if (parent == by_old_id_.end() || Scope(folders_[parent->second].entry) != Scope(folder)) return {};
    return parent->second;
  }

  Result<void> place(const Folder& folder) {
    auto name = TRY(name_in(folder.entry));
    auto parent = parent_of(folder.entry);
    // Must come before the push below: container_of may add the container to the list, and parents
    // have to stand first.
    auto parent_id = parent ? folders_[*parent].id : container_of(Scope(folder.entry));
    placed.push_back(
        {folder.id, std::move(name), std::move(parent_id), folder.entry.favorite, folder.entry.sortOrder});
    return {};
  }

  // Returns the folder that stands for a scope, and creates it on first use. A team "Ops" becomes
  // "From Ops", an unlisted team "From a team". A workspace gets a folder only if the backup has
  // several, since otherwise there is nothing to keep apart.
  std::optional<std::string> container_of(const Scope& scope) {
    std::string name;
    if (scope.team) {
      auto known = team_names_.find(*scope.team);
      name = "From " + (known == team_names_.end() ? "a team" : known->second);
    } else {
      if (!scope.workspace || !several_workspaces_) return {};
      auto known = workspace_names_.find(*scope.workspace);
      name = known == workspace_names_.end() ? "Personal workspace" : known->second;
    }
    // The new slot holds an empty id until it is filled below. Later calls for the same scope find
    // that id, so each scope has one container.
    auto [container, is_new] = containers_.try_emplace(scope);
    if (is_new) {
      container->second = new_id();
      placed.push_back({.id = container->second, .name = std::move(name)});
    }
    return container->second;
  }

  std::vector<Folder> folders_;
  std::map<std::string_view, size_t> by_old_id_;
  std::map<std::string, std::string> team_names_, workspace_names_;  ///< by id
  bool several_workspaces_;
  std::map<Scope, std::string> containers_;
};

/// Whether a host signs in with all keys of its list. Otherwise the list is left over from an earlier choice.
bool uses_key_list(const json::object& payload) {
  // With sshKeyId "a", the list ["a", "b"] is in use, while ["b", "c"] is a leftover.
  auto* first = payload.if_contains("sshKeyId");
  auto* ids = payload.if_contains("sshKeyIds");
  auto* list = ids ? ids->if_array() : nullptr;
  return first && list && !list->empty() && list->front() == *first;
}

/// Replaces the ids of imported entries in a payload by their new ones, and removes references to all others.
void rewrite_references(json::object& payload, const Ids& new_ids) {
  // Must be found out before the loops below, which change both members that it compares.
  bool has_key_list = uses_key_list(payload);
  auto new_id_of = [&](const json::value& old) -> const std::string* {
    // Values that aren't text have no new id, so they are dropped like references to entries
    // outside the backup.
    auto* text = old.if_string();
    auto found = text ? new_ids.find(std::string_view(*text)) : new_ids.end();
    return found == new_ids.end() ? nullptr : &found->second;
  };
  for (auto key : {"sshKeyId", "identityId", "fido2KeyId", "passwordIdentityId"}) {
    auto* value = payload.if_contains(key);
    if (!value || value->is_null()) continue;
    if (auto* id = new_id_of(*value))
      *value = *id;
    else
      payload.erase(key);
  }
  for (auto key : {"jumpHostIds", "sshKeyIds"}) {
    auto* list = payload.if_contains(key);
    if (!list || list->is_null()) continue;
    json::array kept;
    if (auto* ids = list->if_array())
      for (auto& old : *ids)
        if (auto* id = new_id_of(old)) kept.emplace_back(*id);
    // An empty list is removed rather than kept, and so is a value that isn't a list. The call of
    // front() below relies on this.
    if (kept.empty())
      payload.erase(key);
    else
      *list = std::move(kept);
  }
  // The list counts only together with its first key, which may have been deleted before the backup.
  if (auto* ids = payload.if_contains("sshKeyIds"); has_key_list && ids && ids->is_array()) {
    // Copied out first, because adding a member can move the object's storage and leave `ids`
    // dangling. If "a" of ["a", "b"] wasn't imported, sshKeyId was erased above and now becomes
    // the new id of "b".
    auto first = ids->get_array().front();
    payload["sshKeyId"] = std::move(first);
  }
}

std::string label_of(const json::value& payload) {
  PayloadMembers members(payload);
  return members.text(members.find("label") ? "label" : "name").value_or("");
}

Result<EncryptedEntry> seal(const EntryCipher& cipher, std::string id, const json::value& payload,
                            const std::string& workspace_id) {
  if (!cipher.user_id()) return fail("Not logged in");
  auto type = PayloadMembers(payload).text("type").value_or("");
  EncryptedEntry entry{.id = std::move(id)};
  // Binds the payload to the user, the new id, the type and the workspace. It has to be set before
  // sealing, and uses entry.id because `id` was moved from.
  entry.payloadAad = TRY(crypto::bind_personal_workspace(
      TRY(crypto::personal_binding(*cipher.user_id(), entry.id, type)), workspace_id));
  return TRY(cipher.seal(std::move(entry), as_bytes(write_payload(payload))));
}

Result<ImportedFingerprint> import_fingerprint(const BackupEntry& entry, const Ids& new_hosts) {
  auto value = record::parse_strict(entry.payload, record::wiped_storage());
  auto seen = value ? record::from_json<DecryptedFingerprintPayload>(*value) : std::unexpected(value.error());
  if (!seen) return std::unexpected(damaged_backup);
  ImportedFingerprint fingerprint{seen->hostname, seen->port,     seen->fingerprint, seen->algorithm,
                                  seen->hostName, seen->username, seen->hostKeyType, {}};
  // The link is kept only if the host came with the same backup. Otherwise the fingerprint stays,
  // without a host.
  if (seen->hostEntryId)
    if (auto host = new_hosts.find(*seen->hostEntryId); host != new_hosts.end())
      fingerprint.hostEntryId = host->second;
  return fingerprint;
}

// An unknown kind fails the whole import, so that no entry is left out silently.
Result<void> check(const BackupDocument& document) {
  if (document.entries.size() > max_entries)
    return fail(fmt::format("A backup holds at most {} entries", max_entries));
  for (auto& entry : document.entries)
    if (!is_portable(entry.kind) && entry.kind != "folder" && entry.kind != "fingerprint" &&
        entry.kind != "personal_workspace")
      return fail("Unknown entry kind in backup: " + entry.kind);
  return {};
}

}  // namespace

Result<BackupImportResult> read_backup_contents(const EntryCipher& cipher, ByteView text,
                                                const std::string& workspace_id) {
  auto document = TRY(read_document(text));
  TRY(check(document));
  Ids new_ids, new_hosts;
  std::vector<std::string> own_ids;  // the new id of each entry, also where two had the same old one
  for (auto& entry : document.entries) {
    auto& id = own_ids.emplace_back(new_id());
    // If two entries share an old id, both are imported, and references to that id lead to the
    // later one.
    if (is_portable(entry.kind)) new_ids[entry.id] = id;
    if (entry.kind == "host") new_hosts[entry.id] = id;
  }

  Folders folders(document);
  TRY(folders.place_all());
  BackupImportResult result{.exportedAt = document.exportedAt};
  for (size_t at = 0; at < document.entries.size(); ++at) {
    auto& entry = document.entries[at];
    // A team's fingerprints are left out.
    if (entry.kind == "fingerprint" && !entry.teamId)
      result.fingerprints.push_back(TRY(import_fingerprint(entry, new_hosts)));
    // Folders and workspaces were handled by Folders, so only hosts, keys and identities go on
    // from here.
    if (!is_portable(entry.kind)) continue;
    auto payload = TRY(read(entry));
    if (auto* members = payload.if_object()) rewrite_references(*members, new_ids);
    // The first loop added one id for every entry, skipping none, so the positions match.
    auto sealed = TRY(seal(cipher, own_ids[at], payload, workspace_id));
    ImportedEntry imported{sealed, sealed.id, entry.kind};
    imported.favorite = entry.favorite;
    imported.sortOrder = entry.sortOrder;
    imported.label = label_of(payload);
    imported.fromTeam = entry.teamId.has_value();
    // Hosts store their folder in another member than keys and identities do.
    if (entry.kind == "host")
      imported.folderId = folders.place_of(entry, entry.folderId);
    else
      imported.folder = folders.place_of(entry, entry.folder);
    result.entries.push_back(std::move(imported));
  }
  // Taken after the loop, as place_of may have added containers. These have no parent, so parents
  // still come first.
  result.folders = std::move(folders.placed);
  return result;
}

}  // namespace vostel::vault::backup
