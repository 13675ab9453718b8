/*
 * Checks how the keys served for a person are confirmed against the log, and what the cache
 * remembers between two confirmations. Most state is in rows named by account, such as
 * "kt_seen:u1:anna", which the tests read with row and overwrite with put to play an earlier or
 * damaged past. An accepted answer moves these rows forward, and a refused one has to leave them
 * as they were. The later tests cover the choice of the log for an account and the form of log
 * domains and keys.
 */
#include "people/transparency/key_transparency.h"

#include "account.h"

namespace vostel::people {
namespace {

using Kind = KeyConfirmation::Kind;

struct Confirming : Account {
  // The served key is anna's real exchange key whichever person is passed, so a refusal comes from
  // the person, the log's answer or the stored rows.
  Result<KeyConfirmation> confirm(ServedPerson person) {
    ServedKey key{ServedKey::Kind::x25519, to_base64(anna.exchange.public_key())};
    return run(transparency.confirm_person_keys("u1", std::move(person), std::move(key)));
  }
  // Success becomes a text as well, so one comparison covers both outcomes and a failing test
  // prints the actual reason.
  std::string reason(ServedPerson person) {
    auto result = confirm(std::move(person));
    return result ? "confirmed" : result.error().detail;
  }
};

TEST_F(Confirming, RejectsAnswersOlderThanWhatTheLogHasShown) {
  // Taken before the epoch moves to 5, so it is a genuine answer that has merely become old.
  auto old_answer = log.served("anna", anna.list(100));
  log.epoch = 5;
  EXPECT_EQ(must(confirm(log.served("anna", anna.list(100)))).kind, Kind::kept);
  EXPECT_EQ(row("kt_epoch:u1"), "5");
  // The row joins the revision and the SHA-256 of the list's data, which lets a later answer be
  // compared by content and not just by number.
  EXPECT_EQ(row("kt_seen:u1:anna"), "0:" + crypto::sha256_hex(as_bytes(anna.list(100).data)));

  EXPECT_EQ(reason(old_answer), "the epoch is older than one taken before");
  // A row without a digest still sets the lowest acceptable revision: 3 here, against revision 0
  // in the answer.
  put("kt_seen:u1:anna", "3");
  EXPECT_EQ(reason(log.served("anna", anna.list(100))), "revision 0 is older than revision 3, seen before");
  // The refusal must not write revision 0 over the 3, or the same old answer would pass the next
  // time.
  EXPECT_EQ(row("kt_seen:u1:anna"), "3");
}

TEST_F(Confirming, FailsWhenTheLogHasNotKeptItsPromise) {
  auto waiting = log.served("anna", anna.list(200));
  waiting.keyTransparency->pending = true;
  EXPECT_EQ(must(confirm(waiting)).kind, Kind::waiting);
  // The digest of the list is part of the row's name, so two promised lists have separate rows and
  // separate start times.
  auto promise = "kt_promise:u1:anna:" + crypto::sha256_hex(as_bytes(anna.list(200).data));
  auto first = row(promise);
  EXPECT_TRUE(first.starts_with("1:1:")) << first;

  // The last field is the time in seconds from which the three days count. Moving it back makes
  // the promise overdue without waiting.
  auto three_days_ago = fmt::format("1:1:{}", log.now - 3 * day);
  put(promise, three_days_ago);
  EXPECT_EQ(reason(waiting), "the log promised to include this list but has not done so");
  // The overdue row keeps its time. If a failure renewed it, the next confirmation would grant
  // three more days.
  EXPECT_EQ(row(promise), three_days_ago);
  log.publish("anna", anna.list(200));
  // Once the list is in the log, as revision 1, the promise is fulfilled and its row is deleted.
  EXPECT_EQ(must(confirm(log.served("anna", anna.list(200)))).revision, 1);
  EXPECT_EQ(row(promise), "none");
}

TEST_F(Confirming, KeepsTheTimeLimitWhenTheLogPromisesAnotherList) {
  // Lists with different creation times have different data and so different digests: 201 is
  // another list than the overdue 200.
  auto promised = [&](int64_t created_at) {
    auto served = log.served("anna", anna.list(created_at));
    served.keyTransparency->pending = true;
    return served;
  };
  auto promise = "kt_promise:u1:anna:" + crypto::sha256_hex(as_bytes(anna.list(200).data));
  put(promise, fmt::format("1:1:{}", log.now - 3 * day));
  // The answer is about list 201, yet the overdue promise for list 200 fails it. Otherwise a log
  // could put off publishing without end by promising a new list each time.
  EXPECT_EQ(reason(promised(201)), "the log promised to include this list but has not done so");

  log.publish("anna", anna.list(200));
  EXPECT_EQ(must(confirm(promised(201))).kind, Kind::waiting) << "the log has kept its word since";
}

TEST_F(Confirming, FailsWhenAStoredPromiseIsDamaged) {
  const std::string digest(64, 'a');
  struct Case {
    std::string key, value;
    bool reads;
  };
  // Keys are what follows "kt_promise:u1:". The person may contain a colon, as "a:b" does, so the
  // digest is what follows the last one. It needs 64 characters, the person may not be empty, and
  // the value has exactly three fields.
  const Case cases[] = {
      {"anna:" + digest, "1:2:3", true},
      {"a:b:" + digest, "1:2:3", true},
      {"anna:" + digest, "1:2", false},
      {"anna:" + digest, "1:2:3:4", false},
      {":" + digest, "1:2:3", false},
      {digest, "1:2:3", false},
      {"anna:" + digest.substr(1), "1:2:3", false},
  };
  // "kt_promise:u1" is also the start of this row's name. A search without the closing colon would
  // find it and fail on its value, even in the cases that should read.
  put("kt_promise:u11:anna:" + digest, "another account's");
  for (auto& [key, value, reads] : cases) {
    put("kt_promise:u1:" + key, value);
    auto promises = run(cache.use([](Database& db) { return read_promises(db, "u1"); }));
    EXPECT_EQ(promises.has_value(), reads) << key << " " << value;
    if (reads) {
      EXPECT_EQ(promises->at(0).person + ":" + digest, key);
    }
    // Each case removes its row, since one damaged row left behind would make the reads of later
    // cases fail.
    in_cache([&](Database& db) { return cache::delete_cache_metadata(db, "kt_promise:u1:" + key); });
  }
}

TEST_F(Confirming, RejectsKeysOtherThanTheVerifiedOne) {
  auto person = log.served("anna", anna.list(100));
  // The stored mark says that the user verified a different signing key for anna, while the log's
  // answer itself is honest.
  in_cache([&](Database& db) {
    return adopt_safety_mark(db, "u1", {"anna", to_base64(test::Person("x").signing.public_key()), true, 1});
  });
  EXPECT_EQ(reason(person), "the signing key changed");
  // An answer refused because of the mark leaves no epoch behind, although the log's part of it
  // was in order.
  EXPECT_EQ(row("kt_epoch:u1"), "none");
  // A mark that cannot be read counts as a failure and not as a missing mark, or damage would
  // switch the comparison off.
  put("kt_verified:u1:anna", "1:damaged");
  EXPECT_EQ(reason(person), "the mark does not read back");
}

TEST_F(Confirming, KeepsTheUsersLatestDecision) {
  const std::string key = to_base64(anna.signing.public_key());
  // Marks carry milliseconds while day is in seconds, hence the factor 1000. The time lies ahead
  // of this device's clock, as if another device's clock ran fast.
  const uint64_t tomorrow = static_cast<uint64_t>(now_ms()) + day * 1000;
  in_cache([&](Database& db) { return adopt_safety_mark(db, "u1", {"anna", key, true, tomorrow}); });
  in_cache([&](Database& db) { return put_safety_mark(db, "u1", {"anna", {}, false, tomorrow - 5}); });
  // The user's new decision carries an earlier time than the stored mark, so it is saved one past
  // the stored one: tomorrow - 5 becomes tomorrow + 1. Without this the older decision would win.
  EXPECT_EQ(row("kt_verified:u1:anna"), fmt::format("0::{}", tomorrow + 1));
  // An adopted mark has to be strictly newer. The same time, tomorrow + 1, leaves the user's
  // decision in place.
  EXPECT_FALSE(
      in_cache([&](Database& db) { return adopt_safety_mark(db, "u1", {"anna", key, true, tomorrow + 1}); }));
}

TEST_F(Confirming, UsesTheLogOfTheAccountsServer) {
  const KtLog announced{anna.signing.public_key(), "log.example.org"};
  auto pin = [&](std::optional<KtLog> log) {
    return in_cache([log](Database& db) { return kt_log_pin(db, "u1", log); });
  };
  auto chosen = [&] { return run(transparency.log_of("u1")); };
  EXPECT_EQ(must(chosen()), log.known());

  record_account("standalone");
  EXPECT_EQ(must(chosen()), std::nullopt);
  // Without a log the result is not_checked and no error, so callers can tell it from a
  // confirmation.
  EXPECT_EQ(must(confirm({.userId = "anna"})).kind, Kind::not_checked);
  // The first announced log is pinned and stays: announcing it again gives same, while another log
  // or none at all gives kept and changes nothing.
  EXPECT_EQ(pin({}), PinOutcome::off);
  EXPECT_EQ(pin(announced), PinOutcome::pinned);
  EXPECT_EQ(pin(announced), PinOutcome::same);
  EXPECT_EQ(pin(log.known()), PinOutcome::kept);
  EXPECT_EQ(pin({}), PinOutcome::kept);
  EXPECT_EQ(must(chosen()), announced);
  // Cutting off the first two characters damages the pin. That has to be an error, because reading
  // it as "no log" would turn the checks off.
  put("kt_pin:u1", row("kt_pin:u1").substr(2));
  EXPECT_EQ(chosen().error().text, "Cache operation failed.");

  // An account that was never recorded belongs to the only server that it has a session with.
  auto sign_in_to = [&](const std::string& server) {
    must(keychain.change([&](account::UnifiedVault& vault) -> Result<void> {
      vault.servers[server]["u2"].token = SecureString("token");
      return {};
    }));
  };
  const std::string unknown = "vostel does not know this account's server yet; sign in to it again";
  EXPECT_EQ(run(transparency.log_of("u2")).error().text, unknown);
  sign_in_to(origin);
  EXPECT_EQ(must(run(transparency.log_of("u2"))), log.known());
  // With sessions on two servers the account can't be assigned to one, so the answer is the same
  // as with no session.
  sign_in_to("https://example.com");
  EXPECT_EQ(run(transparency.log_of("u2")).error().text, unknown);
}

TEST(KnownLogs, AcceptOnlyValidDomainsAndKeys) {
  const std::string label(63, 'a');
  // A label may have 63 characters, the limit in DNS. The longest good name has 63 + 1 + 53 + 3 =
  // 120 characters and passes, while the bad one with 63 + 1 + 54 + 4 = 122 fails.
  for (auto good : {std::string("a.bc"), "a-1." + label + ".org", label + "." + std::string(53, 'b') + ".cd"})
    EXPECT_TRUE(is_log_domain(good)) << good;
  for (auto bad : {std::string("org"), std::string(), std::string("a..org"), std::string("a.org."),
                   std::string("-a.org"), std::string("a-.org"), label + "a.org", std::string("a.o"),
                   std::string("a.o1"), std::string("A.org"), label + "." + std::string(54, 'b') + ".cde"})
    EXPECT_FALSE(is_log_domain(bad)) << bad;

  // Spaces and line ends around both values are dropped and the domain is put in lower case. The
  // 64 hex digits give the 32 bytes of a key, and the 62 below give 31, one too few.
  auto log = parse_announced_log({" " + std::string(64, 'A') + "\n", " Log.Example.ORG "});
  ASSERT_TRUE(log);
  EXPECT_EQ(log->domain, "log.example.org");
  EXPECT_FALSE(parse_announced_log({std::string(62, 'a'), "log.example.org"}));
}

}  // namespace
}  // namespace vostel::people
