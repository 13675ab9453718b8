/*
 * Converts a 32-byte key to 24 words and back. Both directions move bits through a small buffer:
 * bytes go in and groups of 11 bits come out, or the reverse. One byte of the key's SHA-256
 * follows the key as a checksum, which reading compares after all words are decoded.
 */
#include "crypto/recovery_words.h"

#include <algorithm>

#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/word_list.h"

namespace vostel::crypto {
namespace {

// 24 words of 11 bits hold 264 bits: 256 of the key and 8 of the checksum.
constexpr size_t word_count = 24;
constexpr size_t bits_per_word = 11;

std::unexpected<CryptoError> invalid(std::string_view reason) {
  return refuse(Kind::recovery_key, "Invalid recovery key: " + std::string(reason));
}

std::optional<uint32_t> place_of(std::string_view word) {
  auto comes_before = [](std::string_view a, std::string_view b) {
    return std::ranges::lexicographical_compare(a, b, {}, ascii_lower, ascii_lower);
  };
  // The binary search needs a word list sorted in the order of comes_before. It returns the first
  // entry that isn't smaller, which may be a different word, hence the second comparison.
  auto found = std::ranges::lower_bound(word_list, word, comes_before);
  if (found == word_list.end() || comes_before(word, *found)) return {};
  return static_cast<uint32_t>(found - word_list.begin());
}

/// Removes the first word from `rest` and returns it. `rest` must not begin or end with white space.
std::string_view take_word(std::string_view& rest) {
  // Without white space, find_first_of returns npos and substr takes all that is left.
  auto word = rest.substr(0, rest.find_first_of(" \t\r\n"));
  rest.remove_prefix(word.size());
  rest = trimmed(rest);
  return word;
}

}  // namespace

SecureString to_words(const Key32& key) {
  // The key's bits and the first 8 bits of its hash, split into groups of 11.
  std::string words;
  // Words have at most 8 letters, plus a space. Growing the string instead would leave copies of
  // the secret in freed memory.
  words.reserve(word_count * 9);
  uint32_t bits = 0;
  size_t waiting = 0;
  auto take = [&](uint8_t byte) {
    bits = bits << 8 | byte;
    waiting += 8;
    // The first byte gives no word, the second makes 16 bits: one word, 5 bits left. At most 10
    // bits wait, so a byte never completes two words.
    if (waiting < bits_per_word) return;
    waiting -= bits_per_word;
    if (!words.empty()) words += ' ';
    words += word_list[bits >> waiting & 0x7FF];
  };
  for (uint8_t byte : key.view()) take(byte);
  // The 32 key bytes give 23 words and leave 3 bits; these 8 complete the last word.
  take(sha256(key)[0]);
  return SecureString(std::move(words));
}

Result<Key32, CryptoError> from_words(std::string_view words) {
  SecureString text(decomposed(words));
  SecretBytes bytes(Bytes(Key32::length + 1));
  uint32_t bits = 0;
  size_t waiting = 0, read = 0, filled = 0;
  for (std::string_view rest = trimmed(text); !rest.empty(); ++read) {
    // Checked before decoding, since a 25th word would write past the 33 bytes.
    if (read == word_count) return invalid("too many words");
    auto place = place_of(take_word(rest));
    if (!place) return invalid("unknown word");
    bits = bits << bits_per_word | *place;
    // The first word gives one byte and leaves 3 bits; the third brings 17 bits and gives two.
    for (waiting += bits_per_word; waiting >= 8; waiting -= 8)
      bytes.data()[filled++] = static_cast<uint8_t>(bits >> (waiting - 8));
  }
  // 12, 15, 18 and 21 words are valid BIP-39 lengths, but not for a 32-byte key, so they get their
  // own text.
  if (read != word_count)
    return read >= 12 && read % 3 == 0 ? refuse(Kind::recovery_key, "Invalid recovery key length")
                                       : invalid("wrong number of words");
  auto key = TRY(Key32::from(bytes.view().first(Key32::length)));
  if (bytes.view()[Key32::length] != sha256(key)[0]) return invalid("wrong checksum");
  return key;
}

// Count and checksum aren't looked at, so an empty result doesn't mean that from_words accepts the
// text.
std::optional<SecureString> find_unknown_word(std::string_view words) {
  for (std::string_view rest = trimmed(words); !rest.empty();)
    if (auto word = take_word(rest); !place_of(word)) return SecureString::copy_of(word);
  return {};
}

}  // namespace vostel::crypto
