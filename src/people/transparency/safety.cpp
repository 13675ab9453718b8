/*
 * Derives the number that two people compare, and holds served keys against the stored result of
 * such a comparison. Both accounts are encoded, sorted and hashed, so the two sides get the same
 * digits. A decision is stored as one text by write_safety_mark; parse_safety_mark reads it back
 * for check_safety_mark, which refuses the keys if the mark can't be read or if a verified one
 * doesn't match.
 */
#include "people/transparency/safety.h"

#include <ranges>

#include "base/encoding.h"
#include "base/log.h"
#include "crypto/fields.h"
#include "crypto/labels.h"
#include "people/transparency/stored_text.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::kt::safety"};

Bytes encode_safety_account(const SafetyAccount& account) {
  Bytes bytes = crypto::RowFields().add(account.id).bytes();
  append(bytes, account.signing_key);
  return bytes;
}

/// Returns the last decimal digits of a big-endian number.
std::string last_digits(crypto::Digest number, size_t count) {
  std::string digits(count, '0');
  for (char& digit : std::views::reverse(digits)) {
    int rest = 0;
    // Each pass is a long division by ten that leaves the quotient in `number`, hence the
    // parameter by value, and yields the lowest digit. The bytes 1, 2 (258) become 0, 25 with rest
    // 8. A rest is at most 9, so `value` is at most 2559 and its tenth fits into a byte.
    for (uint8_t& byte : number) {
      int value = rest << 8 | byte;
      byte = static_cast<uint8_t>(value / 10);
      rest = value % 10;
    }
    digit = static_cast<char>('0' + rest);
  }
  return digits;
}

}  // namespace

Result<std::string> safety_number(const SafetyAccount& one, const SafetyAccount& other) {
  if (one.id == other.id) return fail("A safety number is between two accounts");
  if (one.id.empty() || other.id.empty()) return fail("A safety number needs both accounts' ids");
  // The braces choose the overload that returns copies; the one for two references would leave
  // both names dangling.
  auto [first, second] = std::minmax({encode_safety_account(one), encode_safety_account(other)});
  Bytes hashed = to_bytes(crypto::label::safety_number);
  append(hashed, first);
  append(hashed, second);
  return last_digits(crypto::sha256(hashed), 60);
}

bool SafetyMark::is_sound() const {
  if (person.empty()) return false;
  return signingKey ? from_base64(*signingKey).and_then(exactly<32>).has_value() : !verified;
}

bool SafetyMark::is_for(const crypto::PublicKey& signing_key) const {
  return signingKey && from_base64(*signingKey).and_then(exactly<32>) == signing_key;
}

std::string write_safety_mark(const SafetyMark& mark) {
  // Gives `0::1700` for an unverified mark without a key. Without `:d`, the bool would be written
  // as a word, which the parser refuses.
  return fmt::format("{:d}:{}:{}", mark.verified, mark.signingKey.value_or(""), mark.updatedAt);
}

std::optional<SafetyMark> parse_safety_mark(std::string_view person, std::string_view stored) {
  auto parts = parts_of<3>(stored);
  if (!parts || person.empty()) return {};
  auto [verified, key, updated_at] = *parts;
  auto time = cache::parse_number<uint64_t>(updated_at);
  if ((verified != "0" && verified != "1") || !time) return {};
  SafetyMark mark{.person = std::string(person), .verified = verified == "1", .updatedAt = *time};
  // The text `1::5` gives a verified mark without a key. It matches no signing key, so it leads to
  // refusal.
  if (!key.empty()) mark.signingKey = std::string(key);
  return mark;
}

SafetyNumberStatus status_of(const std::optional<SafetyMark>& mark, const crypto::PublicKey& signing_key) {
  if (!mark || !mark->verified) return SafetyNumberStatus::unverified;
  return mark->is_for(signing_key) ? SafetyNumberStatus::verified : SafetyNumberStatus::changed;
}

Result<void> check_safety_mark(const std::optional<std::string>& stored, const ServedPerson& person,
                               const ServedKey& served) {
  if (!stored) return {};
  auto refuse = [&](std::string_view reason) {
    log.warn("[KT] refused the keys of {}, whose safety number was verified: {}", person.userId, reason);
    return fail(
        "You verified this person's safety number, and the key the server handed out is not the one you "
        "compared. Nothing was done with it. Compare their new safety number in the team's member list, then "
        "try again.",
        std::string(reason));
  };
  auto mark = parse_safety_mark(person.userId, *stored);
  if (!mark) return refuse("the mark does not read back");
  if (!mark->verified) return {};
  if (!person.signedKeyList) return refuse("no list");
  auto keys = crypto::parse_signed_key_list(*person.signedKeyList, person.userId);
  if (!keys) return refuse("list");
  if (!mark->is_for(keys->signing_key)) return refuse("the signing key changed");
  // A matching signing key says nothing yet about the key that was served, so that one must be in
  // the list, too.
  if (!served.is_listed_in(*keys)) return refuse("the served key is not the listed one");
  return {};
}

}  // namespace vostel::people
