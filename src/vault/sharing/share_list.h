#pragma once

#include "crypto/key_pairs.h"
#include "record/record.h"

namespace vostel::vault {

/// A share list as it is sent. Its text is signed byte for byte: pass it on unchanged.
struct SignedList {
  std::string list, signature;
};
BOOST_DESCRIBE_STRUCT(SignedList, (), (list, signature))

/// Both signatures and keys are standard base64.
std::string sign_share_list(const crypto::SigningKey& owner, std::string_view list);
bool verify_share_list_signature(std::string_view owner, const SignedList& list);

/// The accounts with which an account shares one of its entries. Each version of the list has a number, one
/// more than the one before, and is signed by the owner. Recipients accept the entry's key only if the list
/// names them.
///
///     {"v":1,"ownerId":"u1","entryId":"e1","seq":3,"generation":1,"ownerWrapHash":"6f…",
///      "recipients":[{"invitationId":"i1","userId":"u2"},{"invitationId":"i2","addressHash":"a0…"}]}
///
/// Unknown members are kept when the list changes.
class ShareList {
 public:
  static Result<ShareList> parse(std::string_view text);

  /// Nothing when the member isn't a text.
  std::optional<std::string> text(std::string_view key) const;
  /// Whether the member is this text.
  bool has(std::string_view key, std::string_view text) const { return this->text(key) == text; }
  /// A whole number, not negative; nothing otherwise.
  std::optional<uint64_t> number(std::string_view key) const;
  /// The list's number and the generation of the entry's key. Each fails if the next version would have no
  /// room for a higher one.
  Result<uint32_t> seq() const;
  Result<uint32_t> generation() const;
  /// The accounts that it names, in its order.
  std::vector<std::string> recipients() const;

  /// Removes recipients whose invitation no longer exists.
  void keep_invitations(const std::vector<std::string>& live);
  /// Replaces the address in an invitation by the account that accepted it. Fails when the list has no such
  /// invitation for this person.
  Result<void> name_recipient(const std::string& invitation_id, const std::string& user_id,
                              std::string_view address_hash);
  void set(std::string_view key, json::value value) { members_.insert_or_assign(key, std::move(value)); }

  /// The text to sign.
  std::string to_text() const;

 private:
  explicit ShareList(json::object members) : members_(std::move(members)) {}
  json::array* recipient_array();
  json::object members_;
};

/// Reads a list that this account must have signed for this entry. `own_key` is the account's public key.
Result<ShareList> read_own_list(const SignedList& list, std::string_view own_key, std::string_view owner_id,
                                std::string_view entry_id);

/// The keys of what a device remembers about share lists, in the table `cache_metadata`. Each fails for ids
/// that would make the key ambiguous.
Result<std::string> share_seq_key(std::string_view owner_id, std::string_view entry_id);
Result<std::string> share_generation_key(std::string_view account_id, std::string_view owner_id,
                                         std::string_view entry_id);
Result<std::string> share_wrap_listed_key(std::string_view owner_id, std::string_view entry_id,
                                          std::string_view wrap_hash);

}  // namespace vostel::vault
