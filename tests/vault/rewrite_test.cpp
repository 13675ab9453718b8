/*
 * Runs the update and re-encrypt commands on sealed entries and opens the results to see what
 * changed in payload, binding and keys. A command's input is an entry turned to JSON by `input`,
 * with further members laid over it by `with`; `sealed_as` puts the answer's sealed fields back
 * into an entry that can be opened or moved again. The last test calls the payload rewriting
 * directly, without encryption, so that its cases can compare exact JSON text.
 */
#include "vault/vault.h"

#include "vault/moved_payload.h"

/// Entries that are changed, moved and copied.
namespace vostel::vault {
namespace {

struct Rewriting : Vault {
  // Gives the id under both names, plain and as the source, and adds the source team and
  // workspace, so one helper serves both commands.
  static json::object input(const EncryptedEntry& entry) {
    auto all = record::to_json(entry).as_object();
    for (auto key : {"entryId", "sourceEntryId"}) all[key] = entry.id;
    all["sourceTeamId"] = record::to_json(entry.teamId);
    all["sourcePersonalWorkspaceId"] = record::to_json(entry.personalWorkspaceId);
    all["expectedUserId"] = "u1";
    return all;
  }
  // Members of `more` replace those of the same name in `base`, which is how the refusal cases
  // spoil a single field of a good request.
  static json::object with(json::object base, const json::object& more) {
    for (auto& [key, value] : more) base[key] = value;
    return base;
  }
  /// The entry with the sealed fields from a command's response.
  static EncryptedEntry sealed_as(EncryptedEntry entry, const json::value& answer) {
    auto text = [&](const char* key) { return std::string(answer.at(key).as_string()); };
    // Id, team and workspace stay as passed in. An update passes the old entry; a move passes a
    // fresh one with the ids of its target, because the answer's text is bound to those.
    entry.encryptedCek = text("encryptedCek"), entry.cekNonce = text("cekNonce");
    entry.encryptedPayload = text("encryptedPayload"), entry.payloadNonce = text("payloadNonce");
    entry.payloadAad = text("payloadAad");
    return entry;
  }
};

TEST_F(Rewriting, AnUpdateChangesOnlyTheNamedMembers) {
  // `future` is a member the update does not name. Its number is above 2^53, so it would come back
  // changed if it went through a double.
  auto entry = seal("i", {{"username", "root"}, {"future", {{"z", 1}, {"big", INT64_MAX}}}, {"label", "a"}},
                    "identity");
  auto update = [&](const EncryptedEntry& which, std::string_view updates, json::object more = {}) {
    return sealed_as(which, call("vm_update_entry",
                                 {{"input", with(with(input(which), {{"updatesJson", updates}}), more)}}));
  };
  // Null is stored as a value and does not remove the member: `notes` was absent before and is
  // null afterwards.
  auto updated = update(entry, R"({"label":"b","notes":null})");
  EXPECT_EQ(open(updated, EntryKind::identity),
            R"({"future":{"big":9223372036854775807,"z":1},"label":"b","notes":null,"username":"root"})");
  // The entry key stays, so the payload needs a new nonce: the same key and nonce must not encrypt
  // two texts.
  EXPECT_EQ(updated.encryptedCek, entry.encryptedCek);
  EXPECT_NE(updated.payloadNonce, entry.payloadNonce);

  // Even without changed members a rotation gives a new wrapped key, and the payload must open
  // with it.
  auto rotated = update(entry, "{}", {{"rotateCek", true}});
  EXPECT_NE(rotated.encryptedCek, entry.encryptedCek);
  EXPECT_FALSE(open(rotated, EntryKind::identity).empty());

  // A team entry gets a new wrapped key although `rotateCek` is not set. It also has to name its
  // type, or it is refused as in the next test.
  auto of_team = identity("i", "x", "t1");
  auto updated_team = update(of_team, "{}", {{"entryType", "identity"}});
  EXPECT_NE(updated_team.encryptedCek, of_team.encryptedCek);
  EXPECT_FALSE(open(updated_team, EntryKind::identity).empty());
}

TEST_F(Rewriting, RejectedUpdatesReportTheReason) {
  auto entry = identity("i", "x");
  // Loads the entry so that the checks below can tell whether a refused update closed it.
  call("vm_load_identity_entry", {{"encryptedEntry", record::to_json(entry)}});
  auto base = with(input(entry), {{"updatesJson", "{}"}});
  auto refusal = [&](json::object changes) {
    return error_of("vm_update_entry", {{"input", with(base, changes)}});
  };

  EXPECT_EQ(refusal({{"expectedUserId", "u2"}}),
            "Account mismatch: the request is for user u2 but user u1 is signed in");
  EXPECT_TRUE(state().entry("i")) << "another account's request closed the entry";
  // A failed update from the right account closes the open entry, while the account mismatch above
  // is found earlier and leaves it open. The order of these checks matters for that reason.
  EXPECT_EQ(refusal({{"updatesJson", "[]"}}), "Failed to parse updates: a list is no object");
  EXPECT_FALSE(state().entry("i"));
  EXPECT_EQ(refusal({{"teamId", "t1"}}), "A team entry is moved only with its kind");
  EXPECT_EQ(refusal({{"personalWorkspaceId", "w2"}}),
            "Crypto error: Entry is not bound to this personal workspace");
  // Four base64 characters hold three bytes, hence the 3 in the message.
  EXPECT_EQ(refusal({{"cekNonce", "AAAA"}}), "Invalid CEK nonce length: 3 (expected 12)");
  // The payload's ciphertext is valid base64, so it gets past decoding and fails when the entry
  // key is unwrapped.
  EXPECT_EQ(refusal({{"encryptedCek", entry.encryptedPayload}}),
            "Decryption failed. The password may be incorrect.");
}

TEST_F(Rewriting, MovesEntriesToATeamAndBack) {
  auto entry = identity("i", "x");
  auto move = [&](const EncryptedEntry& source, json::object to) {
    return call("vm_reencrypt_entry",
                {{"input", with(with(input(source), {{"entryType", "identity"}}), to)}});
  };
  auto in_team =
      sealed_as({.id = "j", .teamId = "t1"}, move(entry, {{"newEntryId", "j"}, {"targetTeamId", "t1"}}));
  EXPECT_EQ(in_team.payloadAad, "team_id:t1|entry_id:j|type:identity|version:1");
  EXPECT_EQ(open(in_team, EntryKind::identity), open(entry, EntryKind::identity)) << "changed without need";

  // The source is the result of the first move, so this also shows that a moved entry can be moved
  // again.
  auto back = sealed_as(
      {.id = "k", .personalWorkspaceId = "w2"},
      move(in_team, {{"newEntryId", "k"}, {"targetPersonalWorkspaceId", "w2"}, {"newTitle", "New"}}));
  EXPECT_EQ(back.payloadAad, "user_id:u1|entry_id:k|type:identity|version:1|personal_workspace_id:w2");
  EXPECT_TRUE(open(back, EntryKind::identity).contains(R"("label":"New")"));

  // This host's binding has another layout than the identity bindings above. Its workspace has to
  // match `personalWorkspaceId`, which is set before sealing.
  EncryptedEntry host{{.payloadAad = "h:ssh-host|personal_workspace_id:w"}, "h"};
  host.personalWorkspaceId = "w";
  host = must(EntryCipher(keys, teams())
                  .seal(std::move(host), as_bytes(R"({"authType":"publicKey","sshKeyId":"k"})")));
  // Leaving out the key removes `sshKeyId` and turns the sign-in type into `none`, as the host
  // would otherwise name a key it no longer has.
  auto without_key = sealed_as({.id = "g", .teamId = "t1"}, move(host, {{"newEntryId", "g"},
                                                                        {"targetTeamId", "t1"},
                                                                        {"entryType", "ssh-host"},
                                                                        {"dropHostCredentials", {"key"}}}));
  EXPECT_EQ(open(without_key, EntryKind::host), R"({"authType":"none"})");

  auto refusal = [&](json::object to) {
    return error_of("vm_reencrypt_entry", {{"input", with(input(entry), to)}});
  };
  // `?` is not base64, yet the message is about the workspace: the target is checked before the
  // entry is decrypted.
  EXPECT_EQ(refusal({{"newEntryId", "j"}, {"encryptedCek", "?"}}),
            "A personal entry names its personal workspace");
  EXPECT_EQ(refusal({{"newEntryId", "j"}, {"targetTeamId", "t1"}, {"targetPersonalWorkspaceId", "w"}}),
            "A team entry is not in a personal workspace");
  // The bar separates the parts of a binding, so an id that contains one could be read as two
  // parts.
  EXPECT_EQ(refusal({{"newEntryId", "j|k"}, {"targetPersonalWorkspaceId", "w"}}), "Encryption failed.");
  EXPECT_EQ(refusal({{"newEntryId", "j"}, {"targetPersonalWorkspaceId", "a.b"}}),
            "Invalid personal workspace id");
}

TEST(MovedPayload, ChangesOnlyWhatTheMoveRequests) {
  struct Case {
    std::string before;
    PayloadMove move;
    std::string after;  // if empty, the payload stays as it is
  };
  using enum CopyTitleStyle;
  // With the mapping 1 to 2, `["1",1,"3","1"]` becomes `["2",1,"3","2"]`: the number 1 and the
  // unmapped "3" stay. A new title wins over a copy style, a label that is no string is passed
  // over for the name, and an existing "Copy of" is not added twice.
  for (auto& [before, move, after] : std::initializer_list<Case>{
           {"no JSON", {}, ""},
           {"no JSON", {.new_title = "x"}, ""},
           {R"({"b":1, "a":2})", {.copy_title_style = keep}, R"({"a":2,"b":1})"},
           {R"({"sshKeyId":"1","sshKeyIds":["1","3"],"identityId":1,"jumpHostIds":["1",1,"3","1"]})",
            {.new_ids = {{"1", "2"}}},
            R"({"identityId":1,"jumpHostIds":["2",1,"3","2"],"sshKeyId":"2","sshKeyIds":["2","3"]})"},
           {R"({"identityId":"1","passwordIdentityId":"1"})",
            {.new_ids = {{"1", "2"}}},
            R"({"identityId":"2","passwordIdentityId":"2"})"},
           {R"({"label":1,"name":"n"})",
            {.new_title = "t", .copy_title_style = copyOf},
            R"({"label":"t","name":"n"})"},
           {R"({"label":1,"name":"n"})", {.copy_title_style = copyOf}, R"({"label":1,"name":"Copy of n"})"},
           {R"({"label":"Copy of web"})", {.copy_title_style = copyOf}, R"({"label":"Copy of web"})"},
           {R"({"label":"web"})", {.copy_title_style = copySuffix}, R"_({"label":"web (copy)"})_"},
           {R"({"authType":"fido2Key","fido2KeyId":"1","password":"p"})",
            {.dropped = {HostCredential::key}},
            R"({"authType":"none","password":"p"})"},
           {R"({"authType":"password","sshKeyId":"1"})",
            {.dropped = {HostCredential::key}},
            R"({"authType":"password"})"},
       }) {
    auto rewritten = test::must(rewrite_moved_payload(as_bytes(before), move));
    // No result means that the old bytes can be used as they are; it is compared here as empty
    // text.
    EXPECT_EQ(rewritten ? rewritten->view() : "", after) << before;
  }
  // Unreadable payloads pass unchanged in the cases above, but not if credentials must be left
  // out, because they might then move along unnoticed.
  EXPECT_EQ(rewrite_moved_payload(as_bytes("[]"), {.dropped = {HostCredential::key}}).error().text,
            "Cannot leave credentials out of this host: payload is not a JSON object");
}

}  // namespace
}  // namespace vostel::vault
