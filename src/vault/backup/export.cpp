/*
 * Decrypts the entries of the vault and gathers them into one document for a backup. The
 * constructor notes the user's role in each team. run() builds a Selection over all contents
 * before it opens anything, because an entry may depend on one that comes later in the list, then
 * opens, adjusts and adds the entries one by one. Team entries that the user's role doesn't cover
 * are left out and counted, but an included entry that can't be read fails the whole run.
 */
#include "vault/backup/export.h"

#include <set>

#include "base/log.h"
#include "base/text.h"
#include "vault/folder.h"
#include "vault/payload_text.h"

namespace vostel::vault::backup {
namespace {

constexpr Log log{"vostel_lib::vault::backup"};

Result<EntryKind> kind_of(const BackupEntryInput& entry) {
  if (auto kind = record::from_json<EntryKind>(json::string(entry.kind))) return *kind;
  return fail("Unknown entry kind: " + entry.kind);
}

/// Adds the identity that the user has chosen for a team's host.
SecureString with_identity(SecureString payload, const std::string& identity_id) {
  // A payload that isn't a JSON object is returned as it was, so the host is still backed up,
  // without the identity.
  auto value = read_payload(as_bytes(payload));
  if (!value || !value->is_object()) return payload;
  value->get_object()["authType"] = "identity";
  value->get_object()["identityId"] = identity_id;
  return write_payload(*value);
}

// Sets either the team or the personal workspace, not both, depending on whose entry it is.
EntryPlace place_of(const BackupEntryInput& entry) {
  EntryPlace place{.id = entry.id,
                   .kind = entry.kind,
                   .favorite = entry.favorite,
                   .folder = entry.folder,
                   .folderId = entry.folderId,
                   .sortOrder = entry.sortOrder,
                   .parentId = entry.parentId};
  if (!entry.is_personal())
    place.teamId = entry.teamId;
  else if (entry.personalWorkspaceId != "")
    place.personalWorkspaceId = entry.personalWorkspaceId;
  return place;
}

}  // namespace

/// Which entries go into the backup, and what other entries need to know about them.
struct VaultExport::Selection {
  Selection(const BackupContents& contents, const std::map<std::string, people::Role, std::less<>>& roles)
      : roles(roles) {
    // Must be filled before the loop below, since includes() looks teams up here.
    for (auto& team : contents.teams) teams[team.id] = &team;
    std::set<std::string_view> identities;
    for (auto& entry : contents.entries) {
      if (!includes(entry)) continue;
      if (entry.kind == "host") hosts.insert(entry.id);
      if (entry.kind == "identity") identities.insert(entry.id);
    }
    // Needs the complete set of identities, hence a second pass. A choice whose identity isn't in
    // the backup is dropped, so no host is made to point to an identity that is missing there.
    for (auto& each : contents.hostOverrides)
      if (identities.contains(each.identityId)) identity_of_host[each.hostId] = each.identityId;
  }

  // Personal entries are always included. A team's entry needs the team in both the contents and
  // the user's roles, and a role of at least the team's minimum; a minimum that can't be parsed
  // excludes it. Fingerprints of teams are left out whatever the role.
  bool includes(const BackupEntryInput& entry) const {
    if (entry.is_personal()) return true;
    if (entry.kind == "fingerprint") return false;
    auto team = teams.find(*entry.teamId);
    auto role = roles.find(*entry.teamId);
    if (team == teams.end() || role == roles.end()) return false;
    auto least = record::from_json<people::Role>(json::string(team->second->personalMinRole));
    return least && role->second >= *least;
  }

  // This reference and the string views below point into the export and the contents, so a
  // Selection must not outlive either.
  const std::map<std::string, people::Role, std::less<>>& roles;
  std::map<std::string_view, const BackupTeamInput*> teams;
  std::set<std::string_view> hosts;
  std::map<std::string_view, std::string> identity_of_host;
};

VaultExport::VaultExport(EntryCipher cipher, const people::TeamKeyManagerState& teams)
    : cipher_(std::move(cipher)) {
  // Copies the roles, so run() doesn't need the team state and can work on another thread.
  for (auto& [id, team] : teams.keys()) roles_.emplace(id, team.role);
}

Result<SecureString> VaultExport::open(const BackupEntryInput& entry, EntryKind kind) const {
  if (!entry.is_personal() && kind == EntryKind::folder) {
    // A team's folder has its own decryption, so its fields are put together into a payload like
    // those of other entries.
    auto folder = TRY(decrypt_folder_entry(entry, cipher_));
    return write_payload(
        {{"createdAt", folder.created_at}, {"name", folder.name}, {"schemaVersion", folder.schema_version}});
  }
  // Checks only the wrap of the entry key, which ties a personal entry to its record, as for fingerprints. So
  // the backup also includes entries that have lost their workspace.
  auto opened = TRY(cipher_.open(entry, entry.is_personal() ? EntryKind::fingerprint : kind));
  // The payload becomes a string in a JSON document, which has to be UTF-8.
  if (!is_utf8(opened.payload)) return fail("Invalid UTF-8");
  return SecureString::copy_of(as_text(opened.payload));
}

Result<VaultExport::Exported> VaultExport::run(const BackupContents& contents, int64_t exported_at) const {
  // Workspaces count too, as each may become an entry of the document: 9,995 entries and 6
  // workspaces make 10,001 and are refused. The check comes before the selection, so entries that
  // would be left out also count.
  if (contents.entries.size() + contents.workspaces.size() > max_entries)
    return fail(fmt::format("A backup holds at most {} entries", max_entries));

  Selection selection(contents, roles_);
  std::set<std::string> workspaces, teams;
  size_t left_out = 0;
  BackupDocument document{.exportedAt = exported_at};
  document.entries.reserve(contents.entries.size());
  for (auto& entry : contents.entries) {
    // Comes before the selection, so an unknown kind fails the run even for an entry that would be
    // left out.
    auto kind = TRY(kind_of(entry));
    if (!selection.includes(entry)) {
      ++left_out;
      continue;
    }
    auto payload = open(entry, kind);
    if (!payload) {
      log.warn("[VaultBackup] entry {} could not be read: {}", entry.id, payload.error().text);
      return fail(ErrorKind::entryUnreadable, fmt::format("Entry {} could not be read", entry.id));
    }
    // Applies only to hosts of teams; a personal host keeps the sign-in settings in its own
    // payload.
    if (!entry.is_personal() && kind == EntryKind::host)
      if (auto identity = selection.identity_of_host.find(entry.id);
          identity != selection.identity_of_host.end())
        payload = with_identity(std::move(*payload), identity->second);
    // The host's id is inside the payload, so this can be decided only after decryption. A
    // fingerprint without a readable host id, or of a host outside the backup, is skipped.
    if (kind == EntryKind::fingerprint && contents.fingerprintsOfHostsOnly) {
      auto value = read_payload(as_bytes(*payload));
      auto host = value ? PayloadMembers(*value).text("hostEntryId") : std::nullopt;
      if (!host || !selection.hosts.contains(*host)) continue;
    }
    auto place = place_of(entry);
    if (place.teamId) teams.insert(*place.teamId);
    if (place.personalWorkspaceId) workspaces.insert(*place.personalWorkspaceId);
    document.entries.push_back({std::move(place), std::move(*payload)});
  }

  // Taken before the workspaces are added: 12 entries from 2 named workspaces give 14 in the
  // document but a count of 12.
  size_t count = document.entries.size();
  for (auto& [id, name] : contents.workspaces)
    if (workspaces.contains(id))
      document.entries.push_back({{.id = id, .kind = "personal_workspace"}, write_payload({{"name", name}})});
  // The lookup can't fail, because includes() has accepted only entries whose team is in this map.
  for (auto& id : teams) document.teams.push_back({id, selection.teams.at(id)->name});
  if (left_out) log.info("[VaultBackup] {} team entries left out: their team keeps them", left_out);
  return Exported{write_document(document), count};
}

}  // namespace vostel::vault::backup
