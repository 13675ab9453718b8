/*
 * Checks when the epoch of a lookup is accepted: its time must be recent, its id in range and not
 * below the floor, and its hashes and certificate must fit together. The fixture takes an honest
 * epoch from a fake log, and tests alter it, the floor or the time before `reason` verifies it and
 * returns the error.
 */
#include "people/transparency/epoch.h"

#include <gtest/gtest.h>

#include "base/encoding.h"
#include "support/key_log.h"

namespace vostel::people {
namespace {

using test::now, test::day, test::log_domain;

struct Epoch : testing::Test {
  Epoch() { log.publish("anna", test::Person("anna").list(100)); }

  std::string reason(uint64_t at = now) const {
    LogContext context{
        .key_log = log.known(), .epoch_floor = floor, .now = at, .trust = log.authority().trust()};
    // Without a domain no certificate is asked for. Tests can then change the time or id without
    // needing a new certificate.
    if (!has_domain) context.key_log.domain.reset();
    auto result = verify_lookup_epoch(epoch, context);
    return result ? "" : result.error().text;
  }

  test::KeyLog log{now, log_domain};
  LookupEpoch epoch = log.lookup("anna").epoch;
  std::optional<uint64_t> floor;
  bool has_domain = true;
};

TEST_F(Epoch, IsAcceptedOnlyWithARecentIssuanceTime) {
  has_domain = false;
  epoch.certificate.reset();
  struct Case {
    std::string time;
    std::string_view reason;
  };
  // `now` is 2026-09-21T14:13:20Z.
  const std::string_view time = "the epoch's issuance time", recent = "the epoch is not recent";
  // The accepted forms all mean about the same instant: 16:13:20.25+02:00 and 09:43:20-04:30 are
  // both 14:13:20 UTC. An epoch may be five minutes ahead or one day old, to the second. The rest
  // are malformed, have no offset, or lie before 1970.
  const Case cases[] = {
      {"2026-09-21T14:13:20Z", ""},      {"2026-09-21t16:13:20.25+02:00", ""},
      {"2026-09-21 09:43:20-04:30", ""}, {"2026-09-21T14:18:20Z", ""},
      {"2026-09-21T14:18:21Z", recent},  {"2026-09-20T14:13:20Z", ""},
      {"2026-09-20T14:13:19Z", recent},  {"2026-09-21", time},
      {"2026-09-21T14:13:20", time},     {"2026-09-31T14:13:20Z", time},
      {"2026-09-21T24:13:20Z", time},    {"1969-12-31T23:59:59Z", time},
      {"2026-09-21T14:13:20.Z", time},
  };
  for (auto& [issued, expected] : cases) {
    epoch.issuanceTime = issued;
    EXPECT_EQ(reason(), expected) << issued;
  }
}

TEST_F(Epoch, IsRejectedWhenOlderThanOneAcceptedBefore) {
  has_domain = false;
  const std::string_view wrong_id = "the epoch's id is not one a log gives";
  // Ids run from 1 to 2^31 - 1, and these are the neighbours on both sides.
  for (uint64_t id : {0ull, 1ull << 31}) {
    epoch.id = id;
    EXPECT_EQ(reason(), wrong_id);
  }
  epoch.id = (1ull << 31) - 1;
  EXPECT_EQ(reason(), "");
  // The floor itself is still accepted, so the same epoch can be used again.
  floor = epoch.id;
  EXPECT_EQ(reason(), "");
  --epoch.id;
  EXPECT_EQ(reason(), "the epoch is older than one taken before");
}

TEST_F(Epoch, IsAcceptedOnlyWithAValidCertificate) {
  EXPECT_EQ(reason(), "");
  EXPECT_EQ(reason(now + day), "");
  const auto honest = epoch;
  struct Lie {
    std::string_view reason;
    std::function<void()> tell;
  };
  // The chain hash does not cover the id or the time. A change to either is noticed only because
  // the certificate's names no longer match.
  const Lie lies[] = {
      {"the epoch has no certificate", [&] { epoch.certificate.reset(); }},
      {"the epoch has no certificate", [&] { epoch.previousChainHash.reset(); }},
      {"the epoch's hashes", [&] { epoch.chainHash.pop_back(); }},
      {"epoch 1: the chain hash is not the previous one's with this root",
       [&] { std::swap(epoch.rootHash, *epoch.previousChainHash); }},
      {"epoch 1: the certificate does not decode: a chain needs the leaf and its issuer",
       [&] { epoch.certificate->resize(epoch.certificate->rfind("-----BEGIN")); }},
      {"epoch 1: the certificate does not decode: PEM", [&] { epoch.certificate->insert(40, "!"); }},
      {"epoch 1: the certificate does not decode: a chain needs the leaf and its issuer",
       [&] { epoch.certificate = ""; }},
      {"epoch 2: the certificate is not for this epoch's names", [&] { epoch.id = 2; }},
      {"epoch 1: the certificate is not for this epoch's names",
       [&] { epoch.issuanceTime = "2026-09-21T14:13:21Z"; }},
  };
  for (auto& [expected, tell] : lies) {
    tell();
    EXPECT_EQ(reason(), expected);
    epoch = honest;
  }
}

}  // namespace
}  // namespace vostel::people
