/*
 * Builds a key from two ids in the order given: "a1" and "b-2" result in "share_seq:a1:b-2".
 */
#include "sharing/sequence_key.h"

#include <algorithm>

namespace vostel::sharing {
namespace {

bool is_plain_id(std::string_view id) {
  return !id.empty() && id.size() <= 128 && std::ranges::all_of(id, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
  });
}

}  // namespace

Result<std::string> share_sequence_key(std::string_view first_id, std::string_view second_id) {
  // Ids can't contain ":", so two different pairs never share a key.
  if (!is_plain_id(first_id) || !is_plain_id(second_id)) return fail("Not a plain id");
  return "share_seq:" + std::string(first_id) + ":" + std::string(second_id);
}

}  // namespace vostel::sharing
