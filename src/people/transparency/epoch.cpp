/*
 * Decides whether an epoch from a log's response is acceptable. verify_lookup_epoch checks the id
 * and the time first, and for a log with a domain also the hash chain and the certificate. The
 * chain hash ties these together: it covers the epoch's root and the previous chain hash, and the
 * certificate must name it.
 */
#include "people/transparency/epoch.h"

#include <fmt/format.h>

#include <regex>

#include "base/encoding.h"
#include "people/transparency/epoch_certificate.h"

namespace vostel::people {
namespace {

constexpr uint64_t latest_id = std::numeric_limits<int32_t>::max();
constexpr uint64_t ahead = 300, behind = 86'400;  // seconds

/// Converts "2026-10-05T08:00:00.25+02:00" to seconds since 1970.
std::optional<int64_t> seconds_of(const std::string& rfc3339) {
  // The regex checks the form alone; the ranges of the numbers are checked after it.
  static const std::regex form(
      R"((\d{4})-(\d\d)-(\d\d)[Tt ](\d\d):(\d\d):(\d\d)(?:\.\d+)?(?:[Zz]|([+-])(\d\d):(\d\d)))");
  constexpr size_t longest = 64;
  std::smatch part;
  // The length is limited before matching, since the fraction of a second may have any number of
  // digits.
  if (rfc3339.size() > longest || !std::regex_match(rfc3339, part, form)) return {};
  // Groups that took no part count as 0, so a time ending in "Z" gets an offset of zero.
  auto number = [&](int index) { return part[index].matched ? std::stoi(part[index]) : 0; };

  auto date = std::chrono::year(number(1)) / number(2) / number(3);
  int hour = number(4), minute = number(5), second = number(6), zone_hour = number(8),
      zone_minute = number(9);
  if (!date.ok() || hour > 23 || minute > 59 || second > 60 || zone_hour > 23 || zone_minute > 59) return {};
  // An offset of +02:00 gives 7,200, which is subtracted below: 08:00 there is 06:00 UTC.
  int ahead_of_utc = (zone_hour * 60 + zone_minute) * (part[7] == "-" ? -60 : 60);
  auto midnight = std::chrono::sys_seconds(std::chrono::sys_days(date)).time_since_epoch().count();
  return midnight + (hour * 60 + minute) * 60 + second - ahead_of_utc;
}

}  // namespace

std::optional<uint64_t> issuance_time(const LookupEpoch& epoch) {
  auto time = seconds_of(epoch.issuanceTime);
  if (!time || *time < 0) return {};
  return static_cast<uint64_t>(*time);
}

Result<void> verify_lookup_epoch(const LookupEpoch& epoch, const LogContext& context) {
  if (epoch.id < 1 || epoch.id > latest_id) return fail("the epoch's id is not one a log gives");
  // The same epoch as before is accepted, because a log may answer several times from one epoch.
  if (context.epoch_floor && epoch.id < *context.epoch_floor)
    return fail("the epoch is older than one taken before");
  auto issued = issuance_time(epoch);
  if (!issued) return fail("the epoch's issuance time");
  // At time 1,000,000, issuance times from 913,600 to 1,000,300 pass, both included.
  if (*issued > context.now + ahead || context.now > *issued + behind) return fail("the epoch is not recent");

  // Without a domain there is no name to certify, so the hashes and the certificate aren't looked
  // at.
  if (!context.key_log.domain) return {};
  if (!epoch.previousChainHash || !epoch.certificate) return fail("the epoch has no certificate");
  auto root = from_hex(epoch.rootHash).and_then(exactly<32>);
  auto chain = from_hex(epoch.chainHash).and_then(exactly<32>);
  auto previous = from_hex(*epoch.previousChainHash).and_then(exactly<32>);
  if (!root || !chain || !previous) return fail("the epoch's hashes");

  auto refuse = [&](std::string_view reason) { return fail(fmt::format("epoch {}: {}", epoch.id, reason)); };
  Bytes linked = to_bytes(*previous);
  append(linked, *root);
  if (crypto::sha256(linked) != *chain)
    return refuse("the chain hash is not the previous one's with this root");
  auto certified = verify_epoch_certificate_chain({*chain, epoch.id, *issued}, *epoch.certificate,
                                                  *context.key_log.domain, context.now, context.trust);
  if (!certified) return refuse(certified.error().text);
  return {};
}

}  // namespace vostel::people
