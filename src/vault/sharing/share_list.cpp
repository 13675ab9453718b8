/*
 * Checks, reads, edits and signs the text of share lists, and builds the keys under which a device
 * remembers what it saw of them. A received list goes through read_own_list, which checks the
 * signature over the exact text, then parses it into a ShareList and compares its owner and entry.
 * Edits change the JSON members in place; to_text and sign_share_list then make the next version.
 * Neither keep_invitations nor name_recipient changes "seq", so the caller has to set it before
 * signing.
 */
#include "vault/sharing/share_list.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "crypto/fields.h"
#include "crypto/labels.h"

namespace vostel::vault {
namespace {

/// One below the maximum of the server's column: the next version needs one more.
constexpr uint64_t highest_number = 0x7FFF'FFFE;

// Signing and checking both build their bytes here. The label is part of them, so a signature made
// under another label doesn't fit a list.
Bytes signed_bytes(std::string_view list) {
  return crypto::SignedFields().add(crypto::label::share_list, list).bytes();
}

/// Returns a member of a JSON object if it is a text, or null.
const json::string* text_in(const json::value& value, std::string_view key) {
  auto* object = value.if_object();
  auto* member = object ? object->if_contains(key) : nullptr;
  return member ? member->if_string() : nullptr;
}
// False as well when the value is no object or the member is missing or not a text.
bool has_text(const json::value& value, std::string_view key, std::string_view text) {
  auto* member = text_in(value, key);
  return member && std::string_view(*member) == text;
}

// Ids are joined with colons in the keys below. Without this check, owner "a:b" with entry "c" and
// owner "a" with entry "b:c" would share one key.
Result<void> require_plain(std::initializer_list<std::string_view> ids) {
  auto is_plain = [](std::string_view id) {
    return !id.empty() && id.size() <= 128 && std::ranges::all_of(id, [](char c) {
      return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    });
  };
  if (!std::ranges::all_of(ids, is_plain)) return fail("Not a plain id");
  return {};
}

}  // namespace

std::string sign_share_list(const crypto::SigningKey& owner, std::string_view list) {
  return to_base64(owner.sign(signed_bytes(list)));
}

// `owner` is the public key, not the account's id. The text is checked as received, since a list
// that was parsed and written again may differ in its bytes.
bool verify_share_list_signature(std::string_view owner, const SignedList& list) {
  return crypto::verify_text(list.signature, signed_bytes(list.list), owner);
}

// Checks only that the text is a JSON object with "v" equal to 1. A bad number, generation or
// recipient array shows up later, in the method that reads it.
Result<ShareList> ShareList::parse(std::string_view text) {
  auto value = record::parse(text);
  if (!value) return fail("Malformed share list");
  if (auto* members = value->if_object()) {
    ShareList list(std::move(*members));
    if (list.number("v") == 1) return list;
  }
  return fail("Unknown share list format");
}

std::optional<std::string> ShareList::text(std::string_view key) const {
  auto* member = members_.if_contains(key);
  if (!member || !member->is_string()) return {};
  return std::string(member->get_string());
}

std::optional<uint64_t> ShareList::number(std::string_view key) const {
  auto* member = members_.if_contains(key);
  // The error merely stands for a missing member: the next line turns each failure into an empty
  // result.
  auto number = member ? record::from_json<uint64_t>(*member) : fail("");
  if (!number) return {};
  return *number;
}

// A missing number becomes 0 and fails the lower bound. 2147483646 still passes, because its
// successor 2147483647 fits the column; 2147483647 fails. The bounds also make the cast lossless.
Result<uint32_t> ShareList::seq() const {
  auto seq = number("seq").value_or(0);
  if (seq < 1 || seq > highest_number) return fail("A share list's number is out of range");
  return static_cast<uint32_t>(seq);
}

Result<uint32_t> ShareList::generation() const {
  auto generation = number("generation").value_or(0);
  if (generation < 1 || generation > highest_number) return fail("A share list's generation is out of range");
  return static_cast<uint32_t>(generation);
}

// Points into members_, so it must not be kept across a `set` of "recipients".
json::array* ShareList::recipient_array() {
  auto* recipients = members_.if_contains("recipients");
  return recipients ? recipients->if_array() : nullptr;
}

// Recipients known only by an address hash are skipped: the example in the header gives just "u2".
// A missing or malformed array gives an empty result.
std::vector<std::string> ShareList::recipients() const {
  std::vector<std::string> accounts;
  auto* recipients = members_.if_contains("recipients");
  if (recipients && recipients->is_array())
    for (auto& recipient : recipients->get_array())
      if (auto* user = text_in(recipient, "userId")) accounts.emplace_back(*user);
  return accounts;
}

// Keeps the order of those that stay. A recipient without a textual "invitationId" is dropped too,
// and an empty `live` removes everyone.
void ShareList::keep_invitations(const std::vector<std::string>& live) {
  auto* recipients = recipient_array();
  if (!recipients) return;
  json::array kept;
  for (auto& recipient : *recipients)
    if (auto* id = text_in(recipient, "invitationId");
        id && std::ranges::find(live, std::string_view(*id)) != live.end())
      kept.push_back(std::move(recipient));
  *recipients = std::move(kept);
}

Result<void> ShareList::name_recipient(const std::string& invitation_id, const std::string& user_id,
                                       std::string_view address_hash) {
  auto* recipients = recipient_array();
  if (!recipients) return fail("Malformed share list");
  auto is_theirs = [&](const json::value& recipient) {
    if (!has_text(recipient, "invitationId", invitation_id)) return false;
    // get_object can't throw here, as has_text has just found a member in this value. A null
    // "userId" counts as not yet accepted, so the address hash decides; once an account is named,
    // only that account matches, which lets the same person repeat the call.
    auto* user = recipient.get_object().if_contains("userId");
    return user && !user->is_null() ? has_text(recipient, "userId", user_id)
                                    : has_text(recipient, "addressHash", address_hash);
  };
  auto found = std::ranges::find_if(*recipients, is_theirs);
  if (found == recipients->end()) return fail("The owner's share list does not name this person");
  auto& recipient = found->get_object();
  recipient["userId"] = user_id;
  // The member stays in the signed text as null, and no address hash matches it any more.
  recipient["addressHash"] = nullptr;
  return {};
}

// The result may differ from the text that was parsed, so it needs a new signature.
std::string ShareList::to_text() const { return json::serialize(record::sorted(members_)); }

Result<ShareList> read_own_list(const SignedList& list, std::string_view own_key, std::string_view owner_id,
                                std::string_view entry_id) {
  // The signature comes first, so text that the key didn't sign isn't parsed. It alone isn't
  // enough: a list that the same account signed for another entry passes it too, hence the
  // comparison of ids below.
  if (!verify_share_list_signature(own_key, list)) return fail("The share list is not this account's");
  auto own = TRY(ShareList::parse(list.list));
  if (!own.has("ownerId", owner_id) || !own.has("entryId", entry_id))
    return fail("The share list names another entry");
  return own;
}

Result<std::string> share_seq_key(std::string_view owner_id, std::string_view entry_id) {
  TRY(require_plain({owner_id, entry_id}));
  return fmt::format("share_seq:{}:{}", owner_id, entry_id);
}

// Holds the account as well, so two accounts on one device keep separate values for the same
// entry.
Result<std::string> share_generation_key(std::string_view account_id, std::string_view owner_id,
                                         std::string_view entry_id) {
  TRY(require_plain({account_id, owner_id, entry_id}));
  return fmt::format("share_generation:{}:{}:{}", account_id, owner_id, entry_id);
}

Result<std::string> share_wrap_listed_key(std::string_view owner_id, std::string_view entry_id,
                                          std::string_view wrap_hash) {
  // The hash is 64 hex digits, which can't contain a colon, so it needs no check by require_plain.
  if (wrap_hash.size() != 64 || !from_hex(wrap_hash)) return fail("Not a wrap hash");
  TRY(require_plain({owner_id, entry_id}));
  return fmt::format("share_wrap_listed:{}:{}:{}", owner_id, entry_id, wrap_hash);
}

}  // namespace vostel::vault
