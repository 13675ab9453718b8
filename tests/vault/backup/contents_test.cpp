/*
 * Tests what goes into a backup document and what comes out of it, without files or passwords. On
 * the way out, sealed entries pass through save(), which decrypts and filters them; on the way in,
 * restore() reads a document and encrypts its entries anew under new ids for workspace "w1".
 * Import tests build their documents by hand with item() and document(), so they can hold lost
 * references and damage that an export would not produce. All of them use the keys and teams of
 * the Vault fixture.
 */
#include <fmt/ranges.h>

#include "vault/backup/export.h"
#include "vault/backup/import.h"
#include "vault/payload_text.h"
#include "vault/vault.h"

namespace vostel::vault::backup {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Exporting and importing a vault's contents. Account u1 is a maintainer of team t1.
class Contents : public Vault {
 protected:
  /// `kind` as backups name it; its payload names `id` as its name.
  BackupEntryInput entry(std::string kind, std::string id, json::object payload = {}, std::string team = {}) {
    // emplace keeps a name that the payload already has. Only keys and identities are sealed under
    // their own type; the other kinds use "unknown".
    payload.emplace("name", id);
    auto type = kind == "ssh-key" || kind == "identity" ? kind : "unknown";
    BackupEntryInput input{
        Vault::seal(id, payload, type, team.empty() ? record::Nullable<std::string>() : team), kind};
    // An entry belongs either to a team or to a personal workspace.
    if (!team.empty()) input.personalWorkspaceId.reset();
    return input;
  }

  Result<VaultExport::Exported> save(const BackupContents& contents) {
    // The 7 is the time of the export and returns as exportedAt.
    return VaultExport(EntryCipher(keys, teams()), teams()).run(contents, 7);
  }
  static json::value parse(const Result<VaultExport::Exported>& exported) {
    // Passes an error on to must(), so that a failed export is reported with its own text and not
    // as broken JSON.
    return json::parse(must(exported ? Result<std::string>(std::string(exported->document.view()))
                                     : std::unexpected(exported.error())));
  }
  Result<BackupImportResult> restore(std::string_view document) {
    return read_backup_contents(EntryCipher(keys, teams()), as_bytes(document), "w1");
  }
  json::value payload_of(const ImportedEntry& entry) {
    // An imported entry opens only with its new id and the workspace that restore() named. Kinds
    // other than host are opened as identities.
    return json::parse(
        open({entry, entry.id, {}, "w1"}, entry.kind == "host" ? EntryKind::host : EntryKind::identity));
  }
};

TEST_F(Contents, IncludeOnlyEntriesThatTheAccountMayExport) {
  // Five of the seven are exported. p2 is left out because its host is not among the entries, and
  // p3 because it belongs to a team, although its host h2 is exported.
  BackupContents contents{.entries = {
                              entry("host", "h1"),
                              entry("host", "h2", {{"authType", "none"}}, "t1"),
                              entry("identity", "i1", {}, "t1"),
                              entry("folder", "f1", {{"createdAt", 5}, {"icon", "x"}}, "t1"),
                              entry("fingerprint", "p1", {{"hostEntryId", "h1"}}),
                              entry("fingerprint", "p2", {{"hostEntryId", "gone"}}),
                              entry("fingerprint", "p3", {{"hostEntryId", "h2"}}, "t1"),
                          }};
  contents.entries[0].personalWorkspaceId = "w1";
  contents.entries[0].sortOrder = -3;
  // An empty workspace id is exported as null.
  contents.entries[4].personalWorkspaceId = "";
  // Only w1 is in use, by h1, so w2 does not appear in the document.
  contents.workspaces = std::vector<BackupWorkspaceInput>{{"w1", "Mine"}, {"w2", "Unused"}};
  contents.teams = std::vector<BackupTeamInput>{{"t1", "Ops", "maintainer"}, {"t2", "Other", "viewer"}};
  // Only the second takes effect: it gives h2 the exported identity i1 and changes its authType
  // from "none" to "identity". "elsewhere" is no exported identity, and h1 is not a team's host.
  contents.hostOverrides =
      std::vector<BackupHostOverrideInput>{{"h2", "elsewhere"}, {"h2", "i1"}, {"h1", "i1"}};
  contents.fingerprintsOfHostsOnly = {true};

  auto exported = save(contents);
  // Workspaces are not counted: the document lists six items, of which w1 is one.
  EXPECT_EQ(exported->entries, 5u);
  // The payloads are strings within the JSON, so the order of their members matters here: it is
  // alphabetical. The folder's payload gains a schemaVersion and loses its icon.
  EXPECT_EQ(parse(exported), json::parse(R"({"exportedAt":7,"entries":[
    {"id":"h1","kind":"host","favorite":false,"folder":null,"folderId":null,"sortOrder":-3,"parentId":null,
     "personalWorkspaceId":"w1","teamId":null,"payload":"{\"name\":\"h1\"}"},
    {"id":"h2","kind":"host","favorite":false,"folder":null,"folderId":null,"sortOrder":null,"parentId":null,
     "personalWorkspaceId":null,"teamId":"t1",
     "payload":"{\"authType\":\"identity\",\"identityId\":\"i1\",\"name\":\"h2\"}"},
    {"id":"i1","kind":"identity","favorite":false,"folder":null,"folderId":null,"sortOrder":null,"parentId":null,
     "personalWorkspaceId":null,"teamId":"t1","payload":"{\"name\":\"i1\"}"},
    {"id":"f1","kind":"folder","favorite":false,"folder":null,"folderId":null,"sortOrder":null,"parentId":null,
     "personalWorkspaceId":null,"teamId":"t1","payload":"{\"createdAt\":5,\"name\":\"f1\",\"schemaVersion\":1}"},
    {"id":"p1","kind":"fingerprint","favorite":false,"folder":null,"folderId":null,"sortOrder":null,
     "parentId":null,"personalWorkspaceId":null,"teamId":null,
     "payload":"{\"hostEntryId\":\"h1\",\"name\":\"p1\"}"},
    {"id":"w1","kind":"personal_workspace","favorite":false,"folder":null,"folderId":null,"sortOrder":null,
     "parentId":null,"personalWorkspaceId":null,"teamId":null,"payload":"{\"name\":\"Mine\"}"}],
    "teams":[{"id":"t1","name":"Ops"}]})"));

  // The team's own rule decides, and an unknown role allows no one.
  for (auto [least, expected] : {std::pair("viewer", 5u), {"admin", 2u}, {"owner", 2u}, {"Viewer", 2u}}) {
    // A maintainer ranks above viewer but below admin and owner. When the role is too low, h2, i1
    // and f1 drop out, which leaves h1 and p1. "Viewer" is not a known role, since case matters.
    contents.teams[0].personalMinRole = least;
    EXPECT_EQ(must(save(contents)).entries, expected) << least;
  }
}

TEST_F(Contents, FailToExportWhenAnyEntryIsUnreadable) {
  BackupContents contents{.entries = {entry("host", "h1"), entry("host", "h2", {}, "t1")}};
  contents.teams = std::vector<BackupTeamInput>{{"t1", "Ops", "viewer"}};
  auto broken = contents;
  // One unreadable entry fails the entire export. Leaving it out would produce a backup that seems
  // complete but isn't.
  broken.entries[0].encryptedPayload = "AAAA";
  EXPECT_EQ(save(broken).error().text, "Entry h1 could not be read");
  EXPECT_EQ(save(broken).error().kind, ErrorKind::entryUnreadable);
  broken = contents;
  // The id is bound to the encrypted payload, so the payload of h2 cannot be passed off as that of
  // h3.
  broken.entries[1].id = "h3";  // another entry of the team in its place
  EXPECT_EQ(save(broken).error().text, "Entry h3 could not be read");
  // This kind exists in documents, but an export creates it from the list of workspaces and does
  // not accept it as an entry.
  broken.entries[0].kind = "personal_workspace";
  EXPECT_EQ(save(broken).error().text, "Unknown entry kind: personal_workspace");
  // Fills the limit exactly, so the workspace is number 10001. It counts towards the limit even
  // though the reported number of entries leaves workspaces out.
  broken.entries.assign(max_entries, contents.entries[0]);
  broken.workspaces = std::vector<BackupWorkspaceInput>{{"w", "one too many"}};
  EXPECT_EQ(save(broken).error().text, "A backup holds at most 10000 entries");
}

/// An entry of a document, with only the members that matter.
std::string item(std::string kind, std::string id, json::object more = {}) {
  json::object members{
      {"id", id}, {"kind", kind}, {"favorite", false}, {"payload", "{\"name\":\"" + id + "\"}"}};
  // Members in `more` replace the defaults, so a test can supply its own payload or one that is
  // damaged.
  for (auto& [key, value] : more) members[key] = value;
  return json::serialize(members);
}
// Joins the items as text, so they need not be valid. The only team that the document names is t1,
// "Ops"; any other team id is unknown to it.
std::string document(std::initializer_list<std::string> items) {
  return fmt::format(R"({{"exportedAt":9,"entries":[{}],"teams":[{{"id":"t1","name":"Ops"}}]}})",
                     fmt::join(items, ","));
}

TEST_F(Contents, AreImportedAsNewEntriesThatReferToEachOther) {
  // References to entries of the document must follow them to their new ids, and those to missing
  // ones must go. The large number is the greatest 64-bit value, which would be rounded if it
  // passed through a double.
  auto text = document({
      item("host", "h1",
           {{"favorite", true},
            {"folderId", "f1"},
            {"payload",
             R"({"name":"h1","identityId":"i1","passwordIdentityId":"i1","sshKeyId":"lost",
                            "fido2KeyId":null,"n":18446744073709551615,"jumpHostIds":["gone","h2"],
                            "sshKeyIds":["lost","i1"],"portForwards":[{"id":"a"}]})"}}),
      item("host", "h2", {{"teamId", "t1"}, {"payload", R"({"name":"h2","jumpHostIds":["gone"]})"}}),
      item("identity", "i1", {{"folder", "elsewhere"}, {"payload", R"({"label":"me","type":"identity"})"}}),
      item("folder", "f1"),
      item("fingerprint", "p1", {{"payload", R"({"hostname":"a","port":22,"fingerprint":"x","algorithm":"y",
          "firstSeen":1,"lastSeen":1,"seenCount":1,"hostEntryId":"h1"})"}}),
      item("fingerprint", "p2", {{"teamId", "t1"}}),
  });
  auto result = must(restore(text));
  // The folder and the fingerprint are returned in lists of their own. The other entries keep the
  // order of the document.
  ASSERT_EQ(result.entries.size(), 3u);
  auto &h1 = result.entries[0], &h2 = result.entries[1], &i1 = result.entries[2];
  // sshKeyId was lost, so it takes the first key that remains in sshKeyIds, which is i1. "gone"
  // disappears from jumpHostIds while h2 stays under its new id.
  EXPECT_EQ(payload_of(h1), json::value({{"name", "h1"},
                                         {"identityId", i1.id},
                                         {"passwordIdentityId", i1.id},
                                         {"fido2KeyId", nullptr},
                                         {"n", UINT64_MAX},
                                         {"jumpHostIds", {h2.id}},
                                         {"sshKeyId", i1.id},
                                         {"sshKeyIds", {i1.id}},
                                         {"portForwards", json::array{json::object{{"id", "a"}}}}}));
  // Its only jump host was lost, so the member is removed and not left as an empty list.
  EXPECT_EQ(payload_of(h2), json::value({{"name", "h2"}}));
  // This payload has no name, so its label is used.
  EXPECT_EQ(i1.label, "me");
  EXPECT_THAT(i1.payloadAad, HasSubstr("type:identity"));
  EXPECT_EQ(i1.folder, "elsewhere");
  EXPECT_TRUE(h1.favorite && h2.fromTeam && !h1.fromTeam);

  // One folder is f1. The other is created for h2, a team entry that was in no folder.
  ASSERT_EQ(result.folders.size(), 2u);
  EXPECT_EQ(h1.folderId, result.folders[0].id);
  EXPECT_EQ(h2.folderId, result.folders[1].id);
  EXPECT_EQ(result.folders[1].name, "From Ops");
  // p2 belongs to a team and is skipped. Its payload lacks the members of a fingerprint, which
  // would otherwise count as damage.
  ASSERT_EQ(result.fingerprints.size(), 1u);
  EXPECT_EQ(result.fingerprints[0].hostEntryId, h1.id);
  // Importing the same document twice gives separate copies, since ids are drawn anew each time.
  EXPECT_NE(must(restore(text)).entries[0].id, h1.id);
}

TEST_F(Contents, KeepTheirFolderTreeWhenImported) {
  auto folder = [](std::string id, json::object more) { return item("folder", id, std::move(more)); };
  auto tree = [&](std::initializer_list<std::string> items) {
    std::map<std::string, std::string> names;
    std::string text;
    auto folders = must(restore(document(items))).folders;
    // All names are collected first, because a parent may come after its child in the list.
    for (auto& each : folders) names[each.id] = each.name;
    for (auto& each : folders) text += each.name + "<" + (each.parentId ? names[*each.parentId] : "") + " ";
    return text;
  };
  // Parents come before their children even though the document starts with the deepest folder. A
  // folder that is its own parent, or whose parent is missing, moves to the top.
  EXPECT_EQ(tree({folder("c", {{"parentId", "b"}}), folder("b", {{"parentId", "a"}}),
                  folder("x", {{"parentId", "x"}}), folder("a", {{"parentId", "gone"}})}),
            "x< a< b<a c<b ");
  // Two folders that contain each other are both returned, and their parents stay as they were.
  EXPECT_EQ(tree({folder("a", {{"parentId", "b"}}), folder("b", {{"parentId", "a"}})}), "a<b b<a ");
  // With a single workspace, no folder is needed to tell its entries apart.
  EXPECT_EQ(tree({folder("a", {{"personalWorkspaceId", "w1"}}), item("personal_workspace", "w1")}), "a< ");
  // With several origins, each gets a folder: w1 by its name, while w2 and t2, which the document
  // does not name, get general ones. b is not in w1 as its parent a is, so it moves to the top.
  EXPECT_EQ(tree({folder("a", {{"personalWorkspaceId", "w1"}}), folder("b", {{"parentId", "a"}}),
                  item("host", "h", {{"personalWorkspaceId", "w2"}}), item("personal_workspace", "w1"),
                  folder("t", {{"teamId", "t2"}})}),
            "w1< a<w1 b< From a team< t<From a team Personal workspace< ");
}

TEST_F(Contents, AreNotImportedWhenAnyEntryIsDamaged) {
  std::string damaged = "This backup is damaged";
  EXPECT_EQ(restore("{}").error().text, damaged);
  // The item lacks "favorite", which item() would have added.
  EXPECT_EQ(restore(document({R"({"id":"a","kind":"host","payload":"{}"})"})).error().text, damaged);
  // The first entry is intact, but nothing is imported when a later one is not.
  EXPECT_EQ(restore(document({item("host", "a"), item("identity", "b", {{"payload", "{"}})})).error().text,
            damaged);
  // Valid JSON is not enough: a folder needs a name, and a fingerprint needs its host and key
  // details.
  EXPECT_EQ(restore(document({item("folder", "a", {{"payload", "{}"}})})).error().text, damaged);
  EXPECT_EQ(restore(document({item("fingerprint", "a")})).error().text, damaged);
  // An unknown kind gets its own message, since the document itself may be intact.
  EXPECT_EQ(restore(document({item("note", "a")})).error().text, "Unknown entry kind in backup: note");
}

}  // namespace
}  // namespace vostel::vault::backup
