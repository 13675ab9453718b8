/*
 * Plays out the life of a team through backend commands, with one backend for each member and a
 * shared in-memory service between them. Members send arguments built from what the service stores
 * and put the answers back into it, so what one uploads is what the next one reads. Joining takes
 * a fixed path: a grant is appended to the chain, the key is sealed for the new member, they
 * accept it, and then they open the team. The tests repeat or skip steps of this path, or change
 * the service's data by hand, and compare the answers and errors.
 */
#include <gmock/gmock.h>

#include "base/encoding.h"
#include "base/file.h"
#include "crypto/account_keys.h"
#include "people/teams/chain.h"
#include "support/must.h"
#include "support/terminal_page.h"

/// A team from its members' point of view: three computers, and between them a service that stores what pages
/// upload. The service can't decrypt anything, and in some tests it is malicious.
namespace vostel {
namespace {

using test::must, testing::HasSubstr;

/// What the service stores of the team. Like a real server, it keeps the links for all keys that a member
/// still has.
struct TeamService {
  // Links in the order in which they were made. Commands that check membership or the current key
  // are handed the whole array, so a test can present another history by replacing it.
  json::array chain;
  json::object payload;                      ///< encryptedPayload, payloadNonce
  std::map<std::string, json::object> keys;  ///< by member: their own copy of the team's key
  // There is one slot for each recipient: a later key replaces one that was not accepted yet.
  std::map<std::string, json::object> sent;  ///< by member: a key that another member has sealed for them
  std::map<std::string, json::object> entries;
};

// One person at one computer. The backend keeps what this computer has loaded and verified, while
// the service is shared by reference and has to outlive the member. Methods that return a string
// give "done" or data on success and the error after a "!" otherwise, so a test can compare both
// in the same way.
class Member {
 public:
  // The order is fixed: the vault yields the user id that the key pair is made for, and the signed
  // list is made from the sealed private half of that pair.
  explicit Member(TeamService& service) : service(service) {
    id = text(backend.call("km_local_vault_create", {{"input", {{"password", ""}}}}).at("userId"));
    exchange = backend.call("km_generate_x25519_keypair", {{"expectedUserId", id}}).as_object();
    list = backend.call("km_signed_key_list",
                        {{"userId", id},
                         {"encryptedX25519PrivateKey", exchange.at("encrypted_private_key")},
                         {"x25519PrivateKeyNonce", exchange.at("private_key_nonce")}});
  }
  static std::string text(const json::value& value) { return std::string(value.as_string()); }
  // The list's data is itself JSON in a string, since a signature needs fixed bytes, so it is
  // parsed a second time.
  std::string signing_key() const { return text(json::parse(text(list.at("data"))).at("signingPublicKey")); }

  /// Returns the response, or the error after a "!".
  std::string attempt(std::string name, json::object arguments) {
    // Answers are JSON text, which can't begin with "!", so the prefix tells errors from answers
    // without doubt.
    auto answer = backend.wait(backend.begin(std::move(name), std::move(arguments)));
    return answer ? *answer : "!" + answer.error().text;
  }

  // The chain and the key must be stored before tm_load_team_key, because own_key reads both from
  // the service. The key must be loaded before the name can be encrypted under it.
  void make_team() {
    auto made = backend.call("tm_generate_team_tek_passwordless", {{"teamId", "t1"}, {"expectedUserId", id}});
    service.chain = {made.at("keyLink")};
    service.keys[id] = {
        {"encryptedTek", made.at("encryptedTek")}, {"tekNonce", made.at("tekNonce")}, {"tekVersion", 1}};
    backend.call("tm_load_team_key", own_key());
    service.payload = backend
                          .call("tm_encrypt_team_payload",
                                {{"teamId", "t1"}, {"name", "Ops"}, {"createdAt", 7}, {"expectedUserId", id}})
                          .as_object();
  }
  // Arguments for loading the team with this member's stored copy. Without a copy, at() throws.
  // The role is sent as admin for everybody, also for Ben, whom the chain lists without admin
  // rights.
  json::object own_key() const {
    auto arguments = service.keys.at(id);
    arguments.insert({{"teamId", "t1"}, {"role", "admin"}, {"keyChain", service.chain}});
    return arguments;
  }
  /// Opens the team as a page does when it starts, and returns its name.
  std::string open_team() {
    auto arguments = own_key();
    // With the encrypted name among the arguments, one command loads the key and opens the name
    // with it.
    arguments.insert(service.payload.begin(), service.payload.end());
    auto answer = attempt("tm_load_team_and_get_name", std::move(arguments));
    return answer.starts_with('!') ? answer : text(json::parse(answer).at("name"));
  }

  // Has the backend sign a link on top of the service's chain. The list is needed to grant
  // membership and stays null for a revocation.
  std::string change_members(json::object change, json::value list = nullptr) {
    auto answer = attempt("tm_sign_team_admin_link", {{"input",
                                                       {{"teamId", "t1"},
                                                        {"keyChain", service.chain},
                                                        {"change", change},
                                                        {"expectedUserId", id},
                                                        {"granteeSignedKeyList", list}}}});
    // A refused change must leave the chain as it was, or each later step would fail over a broken
    // link.
    if (answer.starts_with('!')) return answer;
    service.chain.push_back(json::parse(answer));
    return "done";
  }
  // Only makes the other person a member in the chain. They can't read anything until invite has
  // sent them the key.
  std::string take_in(const Member& other, bool admin = false) {
    return change_members({{"kind", "grant"},
                           {"userId", other.id},
                           {"signingPublicKey", other.signing_key()},
                           {"admin", admin}},
                          other.list);
  }
  // Seals the team's key for the other person. No chain and no key is passed, so the command
  // depends on the key that this backend has in use; a test below shows the refusal when that is
  // in doubt.
  std::string invite(const Member& other) {
    auto answer = attempt("km_create_team_invite_blob",
                          {{"input",
                            {{"teamId", "t1"},
                             {"inviterEncryptedPrivateKey", exchange.at("encrypted_private_key")},
                             {"inviterPrivateKeyNonce", exchange.at("private_key_nonce")},
                             {"inviteePublicKey", other.exchange.at("public_key")},
                             {"inviteeUserId", other.id},
                             {"inviteeSignedKeyList", other.list}}}});
    if (answer.starts_with('!')) return answer;
    send(other.id, json::parse(answer).as_object());
    return "done";
  }
  // Adds the sender's id and public key, which the recipient needs to open the blob. Both
  // invitations and rotations deliver their keys through here.
  void send(const std::string& to, json::object blob) {
    blob.insert({{"inviterUserId", id}, {"inviterPublicKey", exchange.at("public_key")}});
    service.sent[to] = std::move(blob);
  }

  // The blob that is waiting for this member, together with what opening it takes: the chain and
  // their own sealed private key. It is a copy, so callers can add fields without changing the
  // service. at() throws if nothing was sent.
  json::object received() const {
    auto input = service.sent.at(id);
    input.insert({{"teamId", "t1"},
                  {"keyChain", service.chain},
                  {"inviteeEncryptedPrivateKey", exchange.at("encrypted_private_key")},
                  {"inviteePrivateKeyNonce", exchange.at("private_key_nonce")}});
    return input;
  }
  // Reads the team's name with the key inside the invitation, before accepting it. The answer is
  // still JSON, so the name comes back in quotes.
  std::string name_of_invitation() {
    auto input = received();
    input.insert(service.payload.begin(), service.payload.end());
    return attempt("tm_decrypt_pending_invite_team_name", {{"input", input}});
  }
  /// Accepts the key that was sent: the first one on trust, later ones only as the successor of the current
  /// one.
  std::string accept() {
    auto input = received();
    // Whether the member already has a copy decides the case. Ben has none in the fixture and
    // trusts the first key; after Cleo has left, his copy of version 1 becomes the anchor for
    // version 2.
    if (auto own = service.keys.find(id); own != service.keys.end())
      input["anchor"] = own->second;
    else
      input["trustOnFirstUse"] = true;
    auto answer = attempt("km_accept_team_invite", {{"input", input}});
    if (answer.starts_with('!')) return answer;
    auto accepted = json::parse(answer).as_object();
    // The rest of the answer is stored as the member's own copy, which own_key later sends back as
    // arguments.
    accepted.erase("verification");
    service.keys[id] = std::move(accepted);
    return "done";
  }

  // Encrypts with the team key that this backend has in use, whatever the service's chain says by
  // now. An entry with the same id is replaced, which lets a test overwrite the team's data with a
  // former member's.
  void write(const std::string& entry_id, const json::value& payload) {
    auto entry = backend
                     .call("tm_encrypt_team_entry", {{"teamId", "t1"},
                                                     {"payload", json::serialize(payload)},
                                                     {"entryId", entry_id},
                                                     {"expectedUserId", id}})
                     .as_object();
    entry.insert({{"id", entry_id}, {"teamId", "t1"}});
    service.entries[entry_id] = std::move(entry);
  }

  // Builds the arguments only; nothing changes before the command runs and upload stores its
  // answer. The caller doesn't belong in the list of others, because her own copy comes back
  // separately as selfEncryptedTek.
  json::object rotation(std::vector<const Member*> others) const {
    json::array entries, members;
    // Each entry is sent as a host, even an SSH key. No payloads are needed, since only the entry
    // keys are sealed again.
    for (auto& [entry_id, entry] : service.entries)
      entries.push_back({{"kind", "host"},
                         {"id", entry_id},
                         {"encryptedCek", entry.at("encryptedCek")},
                         {"cekNonce", entry.at("cekNonce")}});
    for (auto* other : others)
      members.push_back({{"userId", other->id},
                         {"x25519PublicKey", other->exchange.at("public_key")},
                         {"signedKeyList", other->list}});
    json::object input{{"teamId", "t1"},
                       {"entries", entries},
                       {"members", members},
                       {"inviterEncryptedPrivateKey", exchange.at("encrypted_private_key")},
                       {"inviterPrivateKeyNonce", exchange.at("private_key_nonce")},
                       {"expectedUserId", id},
                       {"keyChain", service.chain}};
    input.insert(service.payload.begin(), service.payload.end());
    return {{"input", input}};
  }
  // Stores the answer of a rotation. Until this is done, the other members and the service know
  // nothing of the new key. Link, own copy, name and entry keys have to change together, because
  // they all refer to the same version.
  void upload(const json::value& rotated) {
    service.chain.push_back(rotated.at("keyLink"));
    service.keys[id] = {{"encryptedTek", rotated.at("selfEncryptedTek")},
                        {"tekNonce", rotated.at("selfTekNonce")},
                        {"tekVersion", rotated.at("newTekVersion")}};
    service.payload = {{"encryptedPayload", rotated.at("encryptedPayload")},
                       {"payloadNonce", rotated.at("payloadNonce")}};
    // Only the wrapped key of an entry is replaced. Its encrypted payload stays, as the entry key
    // inside the wrapping is the same.
    for (auto& each : rotated.at("entries").as_array()) {
      auto& entry = service.entries.at(text(each.at("id")));
      entry["encryptedCek"] = each.at("encryptedCek");
      entry["cekNonce"] = each.at("cekNonce");
    }
    // The others don't get the new key directly: it waits in their slot, and their stored copy
    // stays the old one until they accept.
    for (auto& each : rotated.at("members").as_array())
      send(text(each.at("userId")),
           {{"inviteBlob", each.at("inviteBlob")}, {"inviteBlobNonce", each.at("inviteBlobNonce")}});
  }
  // Has the backend verify the service's chain and remember it. Later chains must extend what was
  // remembered.
  std::string pin() {
    return attempt("tm_pin_team_chain",
                   {{"teamId", "t1"}, {"keyChain", service.chain}, {"expectedUserId", id}});
  }
  // The version that this backend has in use, which can differ from the newest one in the
  // service's chain.
  json::value status() { return backend.call("tm_get_team_status", {{"teamId", "t1"}}).at("tekVersion"); }

  TeamService& service;
  test::Backend backend;
  std::string id;
  json::object exchange;  ///< the key pair, its private half sealed
  json::value list;       ///< the signed key list
};

// The refusal, as attempt returns it, for a chain that is older than the remembered one or
// branches off from it.
constexpr const char* former_chain =
    "!Team key chain refused: it does not extend the chain this device verified before";

/// Anna has created the team and added Ben and Cleo.
class TeamOfThree : public testing::Test {
 protected:
  // Cleo becomes an admin and Ben doesn't. The chain ends up with three links: the first key,
  // Ben's grant and Cleo's grant. Ben's computer has seen just the first two, as he opened the
  // team before Cleo was added.
  TeamOfThree() {
    anna.make_team();
    EXPECT_EQ(anna.open_team(), "Ops");
    for (auto* other : {&ben, &cleo}) {
      EXPECT_EQ(anna.take_in(*other, other == &cleo), "done");
      EXPECT_EQ(anna.invite(*other), "done");
      EXPECT_EQ(other->name_of_invitation(), R"("Ops")");
      EXPECT_EQ(other->accept(), "done");
      EXPECT_EQ(other->open_team(), "Ops");
    }
  }
  // The revocation comes first, so that the rotation already works on a chain without Cleo.
  // Together they bring the chain to five links. Ben keeps version 1 until he accepts, while Anna
  // works with version 2 once the chain is pinned: a test below has her load an entry that Ben
  // wrote under it, without opening the team again.
  void let_go_of_cleo() {
    EXPECT_EQ(anna.change_members({{"kind", "revoke"}, {"userId", cleo.id}}), "done");
    anna.upload(anna.backend.call("tm_rotate_team_tek", anna.rotation({&ben})));
    EXPECT_THAT(anna.pin(), HasSubstr(R"("tekVersion":2)"));
  }
  // Declared before the members, who keep a reference to it and are destroyed first.
  TeamService service;
  Member anna{service}, ben{service}, cleo{service};
};

TEST_F(TeamOfThree, SharesAHostAndChangesTheKeyWhenAMemberLeaves) {
  test::Sshd server;
  // The key that the server accepts is imported once by Anna. The others get it only through the
  // team's entry.
  auto key = anna.backend.call("ssh_import_key", {{"content", as_text(read_file(server.key()).value())}});
  anna.write("key", {{"type", "ssh-key"},
                     {"label", "key"},
                     {"keyType", key.at("key_type")},
                     {"publicKey", key.at("public_key")},
                     {"privateKey", key.at("private_key")},
                     {"createdAt", 1}});
  // The host refers to its key by entry id, so a member has to load both entries before
  // connecting.
  anna.write("box", {{"name", "box"},
                     {"host", "127.0.0.1"},
                     {"port", server.port()},
                     {"username", test::Sshd::user},
                     {"authType", "publicKey"},
                     {"sshKeyId", "key"},
                     {"createdAt", 1}});
  // Takes the entries from the service at each call, so the second call uses the keys that were
  // sealed again. Disconnecting frees the session id s1 for it.
  auto connect = [&](Member& member) {
    member.backend.call("vm_load_key_entry", {{"encryptedEntry", service.entries.at("key")}});
    member.backend.call("host_load", {{"encryptedHost", service.entries.at("box")}});
    auto answer = member.attempt("ssh_connect_with_vault_entry", test::TerminalPage::to_box("s1"));
    EXPECT_FALSE(answer.starts_with('!')) << answer;
    member.backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  };
  connect(ben);

  let_go_of_cleo();
  // Ben accepts version 2 as the successor of his version 1 and has to open the team before his
  // backend uses it.
  EXPECT_EQ(ben.accept(), "done");
  EXPECT_EQ(ben.open_team(), "Ops");
  EXPECT_EQ(ben.status(), 2);
  connect(ben);

  // Cleo still has her copy of the old key, and the service gives her all data.
  ben.write("new", {{"name", "new"},
                    {"host", "10.0.0.1"},
                    {"port", 22},
                    {"username", "root"},
                    {"authType", "none"},
                    {"createdAt", 1}});
  // Ben wrote this under version 2, so Anna can load it only if both hold the same new key.
  anna.backend.call("host_load", {{"encryptedHost", service.entries.at("new")}});
  // One entry was sealed again by the rotation and the other was written after it. Cleo's version
  // 1 must open neither.
  for (auto entry : {"box", "new"})
    EXPECT_THAT(cleo.attempt("host_load", {{"encryptedHost", service.entries.at(entry)}}), HasSubstr("!"));
  // Her stored copy is intact, but the chain she is shown has moved on to version 2.
  EXPECT_EQ(cleo.open_team(), "!Team key chain refused: v1 is not the team's current key (v2)");
  // Even with a sealed key in her slot she gets no further: the chain has revoked her, and the
  // error speaks of that and not of the blob, which was sealed for Ben.
  service.sent[cleo.id] = service.sent.at(ben.id);
  EXPECT_EQ(
      cleo.accept(),
      "!This team's key chain does not list you as a member; ask an owner or admin to invite you again");
}

TEST_F(TeamOfThree, KeepsUsingTheOldKeyWhenANewOneWasNotUploaded) {
  // The answer is dropped, as if the connection broke before the upload. The chain still ends at
  // version 1.
  anna.backend.call("tm_rotate_team_tek", anna.rotation({&ben, &cleo}));
  // What she writes now must open for all members, and for herself after a restart.
  anna.write("late", {{"name", "late"},
                      {"host", "10.0.0.1"},
                      {"port", 22},
                      {"username", "root"},
                      {"authType", "none"},
                      {"createdAt", 1}});
  ben.backend.call("host_load", {{"encryptedHost", service.entries.at("late")}});
  // The unused key must not become current, neither right after the rotation nor when the team is
  // loaded again.
  EXPECT_EQ(anna.status(), 1);
  EXPECT_EQ(anna.open_team(), "Ops");
  EXPECT_EQ(anna.status(), 1);
  // A later rotation still works and yields version 2, as let_go_of_cleo checks, so the dropped
  // one has not used up the number.
  let_go_of_cleo();
  EXPECT_EQ(ben.accept(), "done");
  EXPECT_EQ(ben.open_team(), "Ops");
}

TEST_F(TeamOfThree, InvitesWithTheOldKeyWhenANewOneWasNotUploaded) {
  Member dora(service);
  // Dropped as above. Anna's computer has now made a second key that nobody else knows.
  anna.backend.call("tm_rotate_team_tek", anna.rotation({&ben, &cleo}));
  // Signing the grant shows the backend a chain that still ends at version 1, which settles that
  // the old key is the one to invite with.
  EXPECT_EQ(anna.take_in(dora), "done");
  EXPECT_EQ(anna.invite(dora), "done");
  // Dora checks the key against the same chain, so this would fail if she had been sent the unused
  // key.
  EXPECT_EQ(dora.accept(), "done");
}

TEST_F(TeamOfThree, ReadsInvitationsThatAreLists) {
  EXPECT_EQ(anna.invite(ben), "done");
  auto input = ben.received();
  input.insert(service.payload.begin(), service.payload.end());
  // Ben already has a copy of the key, so he accepts with it as the anchor and without trust on
  // first use.
  input.insert({{"anchor", service.keys.at(ben.id)}, {"trustOnFirstUse", false}});
  // Turns the named fields into a list in the given order. A field that input doesn't have becomes
  // null and is not skipped, since otherwise all later ones would move to the wrong position.
  auto send = [&](std::string command, std::initializer_list<std::string_view> keys) {
    json::array list;
    for (auto key : keys) list.push_back(input.contains(key) ? input.at(key) : nullptr);
    return ben.attempt(std::move(command), {{"input", std::move(list)}});
  };
  // Each command has its own order: teamId is the ninth item here and the first one below.
  EXPECT_EQ(
      send("tm_decrypt_pending_invite_team_name",
           {"encryptedPayload", "payloadNonce", "inviteBlob", "inviteBlobNonce", "inviteeEncryptedPrivateKey",
            "inviteePrivateKeyNonce", "inviterPublicKey", "keyChain", "teamId", "inviterUserId"}),
      R"("Ops")");
  EXPECT_THAT(send("km_accept_team_invite",
                   {"teamId", "inviteBlob", "inviteBlobNonce", "inviteeEncryptedPrivateKey",
                    "inviteePrivateKeyNonce", "inviterPublicKey", "keyChain", "anchor", "trustOnFirstUse",
                    "inviterUserId", "inviterSignedKeyList", "inviterKeyTransparency"}),
              HasSubstr("encryptedTek"));
}

TEST_F(TeamOfThree, RefusesToInviteWithAKeyThatMayBeReplaced) {
  Member dora(service);
  EXPECT_EQ(anna.take_in(dora), "done");
  // Uploaded but not pinned: since the rotation, Anna's backend has not seen a chain that tells
  // whether the new key was taken. In the test before the last one, signing a grant showed it such
  // a chain.
  anna.upload(anna.backend.call("tm_rotate_team_tek", anna.rotation({&ben, &cleo, &dora})));
  EXPECT_EQ(anna.invite(dora),
            "!This team's key is not unlocked on this device. Open the team once, then invite.");
  // Opening the team presents the chain that ends at version 2, and the new key comes into use.
  EXPECT_EQ(anna.open_team(), "Ops");
  // This replaces the blob that the rotation had left for Dora.
  EXPECT_EQ(anna.invite(dora), "done");
  EXPECT_EQ(dora.accept(), "done");
}

TEST_F(TeamOfThree, RejectsEntriesFromAFormerMember) {
  auto host = [](std::string_view address) {
    return json::object{{"name", "box"},    {"host", address},    {"port", 22},
                        {"username", "me"}, {"authType", "none"}, {"createdAt", 1}};
  };
  // Written under version 1 and then sealed again under version 2 when Cleo leaves, so the copy
  // taken below is a valid entry of the present team.
  anna.write("box", host("10.0.0.1"));
  let_go_of_cleo();
  auto real = service.entries.at("box");

  // Cleo still has the old key, and the service replaces the team's entry by hers.
  cleo.write("box", host("10.6.6.6"));
  // Cleo's entry is sealed under version 1. If the rotation took it, her address would come out
  // under the new key and look like the team's own. The whole rotation stops and names the entry.
  EXPECT_EQ(anna.attempt("tm_rotate_team_tek", anna.rotation({&ben})),
            "!None of this team's keys can decrypt the key of host box");
  // The entry is restored first, so that the next refusal can only be due to the name.
  service.entries["box"] = real;
  auto name = service.payload;
  // The same attempt with the team's name, which Cleo can still encrypt under her old key.
  service.payload =
      cleo.backend
          .call("tm_encrypt_team_payload",
                {{"teamId", "t1"}, {"name", "Oops"}, {"createdAt", 7}, {"expectedUserId", cleo.id}})
          .as_object();
  EXPECT_THAT(anna.attempt("tm_rotate_team_tek", anna.rotation({&ben})),
              HasSubstr("The team payload does not open with the current key"));
  service.payload = name;
  // With both restored the rotation succeeds, so the refused attempts have left nothing behind
  // that blocks it.
  anna.upload(anna.backend.call("tm_rotate_team_tek", anna.rotation({&ben})));
}

TEST_F(TeamOfThree, KeepsEntriesWrittenUnderAnEarlierKey) {
  ben.write("late", {{"name", "late"}});
  // This copy stands for a write that still waits on Ben's computer. The rotation seals the
  // service's entry again but not this copy, whose key stays under version 1.
  auto write = service.entries.at("late");
  // Taken before the change, since accepting version 2 overwrites Ben's stored copy.
  auto earlier = ben.own_key();
  let_go_of_cleo();
  EXPECT_EQ(ben.accept(), "done");

  // Ben's computer restarts, and only then uploads what he wrote before the key was changed.
  ben.backend.call("tm_unload_all_team_keys");
  // After the restart only version 2 is loaded, so the waiting key can't be opened and binding
  // fails.
  EXPECT_EQ(ben.open_team(), "Ops");
  auto bind = [&] {
    return ben.attempt("tm_bind_team_write", {{"teamId", "t1"},
                                              {"encryptedCek", write.at("encryptedCek")},
                                              {"cekNonce", write.at("cekNonce")},
                                              {"expectedUserId", ben.id}});
  };
  EXPECT_EQ(bind(), "!Decryption failed. The password may be incorrect.");
  // The old key is presented with the present chain. The chain it was stored with would be older
  // than the one Ben's computer has verified.
  earlier["keyChain"] = service.chain;
  // Makes version 1 available for opening without making it current: the same binding now succeeds
  // and seals under version 2.
  EXPECT_EQ(ben.attempt("tm_retire_team_key", earlier), "true");
  auto bound = json::parse(bind());
  EXPECT_EQ(bound.at("tekVersion"), 2);
  for (auto key : {"encryptedCek", "cekNonce"}) write[key] = bound.at(key);
  service.entries["late"] = write;
  // Anna's backend has to open the key to bind it, so her success shows that the key now belongs
  // to the version she uses.
  EXPECT_FALSE(anna.attempt("tm_bind_team_write", {{"teamId", "t1"},
                                                   {"encryptedCek", write.at("encryptedCek")},
                                                   {"cekNonce", write.at("cekNonce")},
                                                   {"expectedUserId", anna.id}})
                   .starts_with('!'));
}

TEST_F(TeamOfThree, CanBeDeclinedOnlyBeforeJoining) {
  Member dora(service);
  // Signs a link by which the member revokes themselves. It is returned and not stored, so the
  // test appends it.
  auto decline = [&](Member& member) {
    return member.attempt(
        "tm_sign_own_chain_revoke",
        {{"input", {{"teamId", "t1"}, {"keyChain", service.chain}, {"expectedUserId", member.id}}}});
  };
  EXPECT_EQ(decline(dora), "!You are not a member in this team's key chain");
  EXPECT_EQ(anna.take_in(dora), "done");
  // The grant is enough for declining; Dora was never sent a key.
  auto link = decline(dora);
  ASSERT_FALSE(link.starts_with('!')) << link;
  service.chain.push_back(json::parse(link));
  // The three links of the fixture, Dora's grant and her revocation make five, and Anna's computer
  // accepts a link that it didn't sign itself.
  EXPECT_THAT(anna.pin(), HasSubstr(R"("seq":5)"));
  // Ben is listed in the chain too, but he has already joined, so he is sent another way.
  EXPECT_THAT(decline(ben), HasSubstr("it leaves the team instead of declining"));
}

// The service drops the links that Ben's computer has already checked. Only Ben can confirm that the rest is
// still his team.
TEST_F(TeamOfThree, AsksForConfirmationWhenItsHistoryIsMissing) {
  let_go_of_cleo();
  // Reduces all links but the last to number and digest. Of the five links, Ben last verified the
  // second, which is now one of the reduced ones.
  for (auto& entry : std::span(service.chain).first(service.chain.size() - 1)) {
    auto link = must(record::from_json<people::TeamKeyLink>(entry));
    // The digest covers the signed bytes and the signature, and the signed bytes include the
    // team's id. It has to match what the last link refers to, or the chain would be refused for
    // another reason.
    auto digest = people::link_digest(people::signed_bytes("t1", link), link.signature);
    entry = {{"seq", link.seq}, {"digest", digest}};
  }
  auto forget = [&] {
    return ben.attempt("tm_forget_team_chain_pin", {{"teamId", "t1"}, {"expectedUserId", ben.id}});
  };
  // Forgetting gives up the protection against a replaced history, so it isn't available before a
  // refusal has made it necessary.
  EXPECT_THAT(forget(), HasSubstr("only after it refused the team's key over it"));
  // Without a stored copy Ben accepts on first use. That alone doesn't help: his backend still
  // remembers the chain and refuses.
  service.keys.erase(ben.id);
  EXPECT_THAT(ben.accept(), HasSubstr("accepting needs this device to forget what it saw"));
  // The refusal just above is what permits this now. A command without a result answers null.
  EXPECT_EQ(forget(), "null");
  EXPECT_EQ(ben.accept(), "done");
  // The load tells that this chain was taken on trust, as if Ben had never seen the team.
  EXPECT_THAT(ben.attempt("tm_load_team_key", ben.own_key()), HasSubstr(R"("firstUse":true)"));
  EXPECT_EQ(anna.open_team(), "Ops") << "she has seen the last link";
}

TEST_F(TeamOfThree, DetectsForgedKeysAndChains) {
  // A copy of all stored data. The members refer to the service itself, so assigning a copy to it
  // changes what each of them is shown.
  auto former = service;
  let_go_of_cleo();
  EXPECT_EQ(ben.accept(), "done");
  EXPECT_EQ(ben.open_team(), "Ops");
  auto present = service;

  // The service resets the team to the time when Cleo belonged to it.
  service = former;
  // Three links against the five that Ben and Anna have verified. Both refuse, also when Anna only
  // wants to sign the next link.
  EXPECT_EQ(ben.pin(), former_chain);
  EXPECT_EQ(anna.take_in(cleo), former_chain);

  // It forks the chain: Cleo, an admin at that time, removes Anna instead.
  EXPECT_EQ(cleo.change_members({{"kind", "revoke"}, {"userId", anna.id}}), "done");
  // Cleo's computer has seen nothing later than the old state, so it goes along. The fork has five
  // links as well, with a version 2 of its own, so Ben can't tell it by length or number.
  cleo.upload(cleo.backend.call("tm_rotate_team_tek", cleo.rotation({&ben})));
  EXPECT_EQ(ben.accept(), former_chain);
  service = present;

  // It presents a key of its own as Ben's, with or without a list that it has signed itself.
  Member impostor(service);
  auto foreign = anna.rotation({&ben});
  // Refers into foreign, so the changes below apply to the arguments of each following attempt.
  auto& member = foreign["input"].at("members").at(0).as_object();
  // Ben's real list is still attached, but it doesn't vouch for this public key.
  member["x25519PublicKey"] = impostor.exchange.at("public_key");
  auto refusal =
      "!Team key chain refused: a member's key is not signed by the signing key the chain lists for them";
  EXPECT_EQ(anna.attempt("tm_rotate_team_tek", foreign), refusal);
  // The list is properly signed, but for the impostor's user id, while the member entry still says
  // Ben.
  member["signedKeyList"] = impostor.list;
  EXPECT_EQ(anna.attempt("tm_rotate_team_tek", foreign), "!The person's signed key list is not valid.");
  // Leaving the list out must not get round the check.
  member["signedKeyList"] = nullptr;
  EXPECT_THAT(anna.attempt("tm_rotate_team_tek", foreign), HasSubstr("no signed key list for " + ben.id));
  EXPECT_EQ(anna.status(), 2) << "nothing has changed";

  // The reverse case: Ben's real list next to the id and the public key of somebody else.
  impostor.list = ben.list;
  EXPECT_EQ(anna.invite(impostor), "!The person's signed key list is not valid.");

  // It forges a whole list for Ben, so that he is invited again.
  crypto::SigningKey signing(crypto::Key32::random());
  crypto::ExchangeKey exchange(crypto::Key32::random());
  // Now id, list and public key agree with each other, so the list is valid in itself. Only the
  // signing key that the chain recorded when Ben was granted membership gives it away.
  impostor.id = ben.id;
  impostor.list = record::to_json(must(crypto::sign_key_list(signing, exchange, ben.id, 1)));
  impostor.exchange["public_key"] = to_base64(exchange.public_key());
  EXPECT_EQ(anna.invite(impostor), refusal);
  // The refusals have not affected the real Ben, who can still be invited.
  EXPECT_EQ(anna.invite(ben), "done");
}

}  // namespace
}  // namespace vostel
