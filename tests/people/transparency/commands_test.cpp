/*
 * Runs the commands with JSON arguments and results for the signed-in account u1, and checks both
 * their answers and the rows they leave in the cache. The fixture signs in on top of Account and
 * adds the user id to a command's arguments. Tests change what the fake log holds, pass its
 * answers to the commands, and overwrite rows such as kt_audited:u1 to stand for earlier audits,
 * expired deadlines or another device. Covered are the self-audit, the log's promises, pinning a
 * log, safety numbers and the marks set on them.
 */
#include "account.h"

namespace vostel::people {
namespace {

struct Commands : Account {
  Commands() { sign_in(); }

  /// Adds the account to a command's other arguments.
  json::object with(json::object more = {}) const {
    more["userId"] = me.id;
    return more;
  }
  json::value ask(std::string name, json::object more = {}) {
    return call(std::move(name), with(std::move(more)));
  }

  /// Returns the outcome of the account's own audit of the log's answer.
  std::string audit(json::value answer) {
    return json::serialize(ask("km_kt_self_audit", {{"encryptedX25519PrivateKey", exchange_key.ciphertext},
                                                    {"x25519PrivateKeyNonce", exchange_key.nonce},
                                                    {"answer", std::move(answer)}}));
  }
  // The audit receives the exchange key sealed under data_key, which the session also holds. A
  // test garbles the nonce to make opening it fail.
  crypto::SealedText exchange_key =
      crypto::to_text(crypto::seal(me.exchange.secret(), data_key, crypto::label::exchange_key));
};

TEST_F(Commands, RejectRequestsForAnotherAccount) {
  for (auto& [name, windows] : commands.list()) {
    // One set of arguments serves all registered commands, so a new command is checked here
    // without being named. Only km_safety_number_verify needs the person as an object and a number
    // besides.
    json::object arguments{
        {"userId", "u2"}, {"people", json::array()},         {"marks", json::array()},     {"person", "anna"},
        {"token", ""},    {"encryptedX25519PrivateKey", ""}, {"x25519PrivateKeyNonce", ""}};
    if (name == "km_safety_number_verify") {
      arguments["person"] = {{"userId", "anna"}};
      arguments["safetyNumber"] = "";
    }
    EXPECT_EQ(error_of(name, arguments),
              "Account mismatch: the request is for user u2 but user u1 is signed in")
        << name;
  }
}

TEST_F(Commands, AuditTheAccountsOwnHistory) {
  auto may_be_silent_for_three_days = [&] {
    // log.now was taken when the fixture was built and time has passed since, so the deadline may
    // lie up to a day beyond the three days.
    uint64_t due = std::stoull(row("kt_self_due:u1")), first = log.now + 3 * day;
    return due >= first && due < first + day;
  };
  const std::string deferred = R"({"outcome":"deferred"})";
  // The first useless answer is not a finding yet. It starts the silence and stores when that
  // becomes too long.
  EXPECT_EQ(audit("x"), deferred);
  EXPECT_TRUE(may_be_silent_for_three_days());
  put("kt_self_due:u1", "5");
  EXPECT_EQ(audit(nullptr), R"({"outcome":"unproven","reason":"the log has not answered for three days"})");
  // A deadline further off than three days cannot come from a correct clock. It is replaced by a
  // new one instead of granting 300 days.
  put("kt_self_due:u1", std::to_string(log.now + 300 * day));
  EXPECT_EQ(audit(nullptr), deferred);
  EXPECT_TRUE(may_be_silent_for_three_days()) << "the clock was ahead when the silence began";

  EXPECT_EQ(ask("km_kt_self_audit_from"), nullptr);
  EXPECT_EQ(ask("km_kt_audit_progress"), nullptr);
  log.publish("u1", me.list(1));
  log.publish("u1", me.list(2));
  EXPECT_EQ(audit(record::to_json(log.history("u1"))), R"({"outcome":"clean","epochId":1,"newest":1})");
  // The next audit starts at the last clean revision itself, not after it, so the answer must show
  // that one again.
  EXPECT_EQ(ask("km_kt_self_audit_from"), 1);
  EXPECT_TRUE(may_be_silent_for_three_days());

  log.publish("u1", test::Person("u1").list(3));
  log.epoch = 2;
  EXPECT_EQ(audit(record::to_json(log.history("u1", 1))),
            R"({"outcome":"foreign","epochId":2,"revisions":[2]})");
  // The epoch is remembered even though the audit found foreign keys, but the audited revision
  // stays at 1. The next audit therefore meets revision 2 again.
  EXPECT_EQ(row("kt_epoch:u1"), "2");
  EXPECT_EQ(row("kt_audited:u1"), "1");

  // Foreign keys that are marked gone are still reported, unless the account was reset since.
  log.mark_gone("u1");
  log.publish("u1", me.list(4));
  EXPECT_EQ(audit(record::to_json(log.history("u1", 1))),
            R"({"outcome":"foreign","epochId":2,"revisions":[2]})");
  // The stored keys no longer match the account's, so the audit takes the account as reset since
  // revision 1. Other keys before the mark are then expected, and revision 1 is wrong because it
  // already has the current keys.
  put("kt_audited_keys:u1", "1:" + std::string(64, '0'));
  EXPECT_EQ(audit(record::to_json(log.history("u1", 1))),
            R"({"outcome":"foreign","epochId":2,"revisions":[1]})");

  auto old = log.history("u1", 1);
  // An answer that proves nothing is deferred, even though an audit of the same history has just
  // reported foreign keys.
  old.epoch.issuanceTime = "2020-01-01T00:00:00Z";
  EXPECT_EQ(audit(record::to_json(old)), deferred);
  // Failing to open the account's own key is deferred too. It says nothing about the log. The
  // nonce stays broken, so no audit can follow in this test.
  exchange_key.nonce = "x";
  EXPECT_EQ(audit(record::to_json(log.history("u1", 1))), deferred);

  // Another device of the account continues from here.
  auto progress = ask("km_kt_audit_progress");
  EXPECT_EQ(progress.at("revision"), 1);
  // Setting the row back plays a device that has audited less. Adopting the token brings it to
  // revision 1 without an audit.
  put("kt_audited:u1", "0");
  EXPECT_EQ(ask("km_kt_adopt_audited", {{"token", progress.at("token")}}), 1);
  EXPECT_EQ(row("kt_audited:u1"), "1");
  EXPECT_EQ(ask("km_kt_adopt_audited", {{"token", "x"}}), nullptr);
}

/// Someone else replaces the keys for a while, and marks theirs as gone.
TEST_F(Commands, ReportForeignKeysAlsoAfterAnotherDevicesAudit) {
  log.publish("u1", me.list(1));
  put("kt_audited:u1", "0");
  auto progress = ask("km_kt_audit_progress");
  // Adopting the revision that is already stored succeeds and returns 0, unlike a bad token, which
  // gives null.
  EXPECT_EQ(ask("km_kt_adopt_audited", {{"token", progress.at("token")}}), 0);

  log.publish("u1", test::Person("u1").list(2));
  log.mark_gone("u1");
  log.publish("u1", me.list(3));
  // The account's keys are revision 0, the other keys 1, their mark 2 and the account's keys again
  // 3. The mark must not pass for a reset, since the keys at 0 are the current ones.
  EXPECT_EQ(audit(record::to_json(log.history("u1"))),
            R"({"outcome":"foreign","epochId":1,"revisions":[1]})");
}

TEST_F(Commands, AcceptTheKeysBeforeAResetThatFollowedAnOlderReleasesAudit) {
  log.publish("u1", test::Person("u1").list(1));
  log.mark_gone("u1");
  log.publish("u1", me.list(2));
  // The audited revision 0 has other keys than the account has now. With no keys stored beside it,
  // the mark at 1 is taken as a reset.
  put("kt_audited:u1", "0");  // older releases didn't store the keys
  EXPECT_EQ(audit(record::to_json(log.history("u1"))), R"({"outcome":"clean","epochId":1,"newest":2})");
}

TEST_F(Commands, CheckThePromisesOfTheLog) {
  auto served = log.served("anna", anna.list(200));
  // Pending means the log has promised to add this list. The safety number is ready all the same,
  // and the promise is kept for a later check.
  served.keyTransparency->pending = true;
  json::array people{record::to_json(served)};
  EXPECT_EQ(ask("km_safety_numbers", {{"people", people}}).at(0).at("state"), "ready");
  EXPECT_EQ(json::serialize(ask("km_kt_promises")), R"([{"person":"anna","fromRevision":0}])");

  auto audit = [&](std::string person, json::value answer) {
    return json::serialize(ask("km_kt_promise_audit", {{"person", person}, {"answer", std::move(answer)}}));
  };
  // Ids are compared with their case, so there is no promise for this person.
  EXPECT_EQ(audit("Anna", nullptr), "[]");
  EXPECT_EQ(audit("anna", "x"), R"([{"outcome":"waiting"}])");
  // The constructor's list was revision 0, so the promised one becomes 1. That keeps the promise,
  // stores the revision as seen and takes the promise off the list.
  log.publish("anna", anna.list(200));
  EXPECT_EQ(audit("anna", record::to_json(log.history("anna"))),
            R"([{"outcome":"kept","epochId":1,"revision":1}])");
  EXPECT_EQ(row("kt_seen:u1:anna"), "1:" + crypto::sha256_hex(as_bytes(anna.list(200).data)));
  EXPECT_EQ(ask("km_kt_promises"), json::array());

  // No log is pinned for the self-hosted server yet, so there is nothing to check an answer
  // against.
  record_account("standalone");
  EXPECT_EQ(audit("anna", nullptr), R"([{"outcome":"notChecked"}])");
}

TEST_F(Commands, PinTheLogOfASelfHostedServer) {
  auto pin = [&](json::value announced) {
    return ask("km_kt_pin_self_hosted", {{"announced", std::move(announced)}});
  };
  // The capitals and the leading space are deliberate: the stored pin at the end has the key in
  // lower case and the domain trimmed and in lower case.
  const json::value announced{{"vrfPublicKey", std::string(64, 'A')}, {"domain", " Log.example.org"}};
  EXPECT_EQ(pin(announced), "notSelfHosted");
  EXPECT_EQ(ask("km_kt_log_pinned"), true);
  record_account("standalone");
  EXPECT_EQ(pin({{"domain", "log.example.org"}}), "off");
  EXPECT_EQ(ask("km_kt_log_pinned"), false);
  EXPECT_EQ(pin(announced), "pinned");
  EXPECT_EQ(ask("km_kt_log_pinned"), true);
  EXPECT_EQ(pin(announced), "same");
  // A server that stops announcing its log does not lose the pin.
  EXPECT_EQ(pin(nullptr), "kept");
  EXPECT_EQ(row("kt_pin:u1"), std::string(64, 'a') + ":log.example.org");
}

TEST_F(Commands, ComputeAndVerifySafetyNumbers) {
  auto served = record::to_json(log.served("anna", anna.list(100)));
  auto numbers = ask("km_safety_numbers", {{"people", {served, {{"userId", "bert"}}, {{"userId", "u1"}}}}});
  EXPECT_EQ(numbers.at(0).at("status"), "unverified");
  EXPECT_EQ(json::serialize(numbers.at(1)), R"({"state":"noList","userId":"bert"})");
  EXPECT_EQ(numbers.at(2).at("reason"), "A safety number is between two accounts");
  auto number = numbers.at(0).at("safetyNumber");
  EXPECT_EQ(
      number,
      json::value(must(safety_number({"anna", anna.signing.public_key()}, {"u1", me.signing.public_key()}))));

  auto verify = [&](json::value person, json::value number) {
    return with({{"person", std::move(person)}, {"safetyNumber", std::move(number)}});
  };
  EXPECT_EQ(error_of("km_safety_number_verify", verify(served, "1")),
            "The safety number changed while it was shown. Compare the new number before marking it.");
  EXPECT_EQ(error_of("km_safety_number_verify", verify({{"userId", "bert"}}, number)),
            "vostel could not confirm this person's keys, so nothing was marked.");
  EXPECT_EQ(call("km_safety_number_verify", verify(served, number)).at("status"), "verified");
  // This reads `served` at each call, so the list assigned further down is the one judged.
  auto status = [&] { return ask("km_safety_numbers", {{"people", {served}}}).at(0).at("status"); };
  EXPECT_EQ(status(), "verified");

  // Anna gets a new key, and the user compares again.
  test::Person again("anna");
  log.publish("anna", again.list(300));
  served = record::to_json(log.served("anna", again.list(300)));
  EXPECT_EQ(status(), "changed");
  ask("km_safety_number_clear", {{"person", "anna"}});
  EXPECT_EQ(status(), "unverified");
}

TEST_F(Commands, AdoptNewerMarksFromOtherDevices) {
  const auto now = static_cast<uint64_t>(now_ms());
  auto mark = [&](std::string person, uint64_t time) {
    return record::to_json(SafetyMark{person, to_base64(anna.signing.public_key()), true, time});
  };
  auto adopt = [&](json::array marks) { return ask("km_safety_adopt_marks", {{"marks", std::move(marks)}}); };
  EXPECT_EQ(adopt({}), 0);
  // Three marks are adopted: anna at 5, anna at 6 because it is newer, and Bert. The second mark
  // at 6 is not newer and does not count.
  EXPECT_EQ(adopt({mark("anna", 5), mark("anna", 6), mark("anna", 6), mark("Bert", 1)}), 3);
  // Marks on the account itself are refused, and so are those two days ahead. Mark times are in
  // milliseconds, hence the factor 1000.
  EXPECT_EQ(adopt({mark("u1", 7), mark("anna", now + 2 * day * 1000)}), 0);
  auto marks = ask("km_safety_marks");
  EXPECT_EQ(marks, (json::array{mark("Bert", 1), mark("anna", 6)}));

  // This mark comes from a device whose clock is ahead. The user's latest decision must still apply.
  EXPECT_EQ(adopt({mark("anna", now + day * 500)}), 1);
  ask("km_safety_number_clear", {{"person", "anna"}});
  // Clearing gets the stored time plus one instead of the current time. With the earlier clock
  // time, the other device's mark would still be the newer one.
  EXPECT_EQ(json::serialize(ask("km_safety_marks").at(1)),
            fmt::format(R"({{"person":"anna","signingKey":null,"verified":false,"updatedAt":{}}})",
                        now + day * 500 + 1));
}

}  // namespace
}  // namespace vostel::people
