/*
 * Converts bytes to and from hexadecimal and Base64 text. Encoders fill a string of known size,
 * while decoders check each character as they translate it and return nothing at the first fault,
 * never a partial result. For Base64, both directions work from the same two alphabets: the
 * decoding tables are computed from them at compile time, so the directions can't drift apart. The
 * functions share only constants, so no order of calls matters.
 */
#include "base/encoding.h"

#include <array>

namespace vostel {
namespace {

constexpr std::string_view standard_alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view url_alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr uint8_t no_digit = 0xff;

// Inverts an alphabet, so that one lookup both translates and checks a character. "B" is at index
// 1, so entry 66, its ASCII code, becomes 1. Bytes outside the alphabet keep no_digit, which can't
// be mistaken for a digit because those end at 63.
constexpr std::array<uint8_t, 256> digits_of(std::string_view alphabet) {
  std::array<uint8_t, 256> digits;
  digits.fill(no_digit);
  for (size_t i = 0; i < alphabet.size(); ++i)
    digits[static_cast<uint8_t>(alphabet[i])] = static_cast<uint8_t>(i);
  return digits;
}

constexpr auto standard_digits = digits_of(standard_alphabet);
constexpr auto url_digits = digits_of(url_alphabet);

bool is_url(Base64 form) { return form == Base64::url || form == Base64::url_unpadded; }
bool is_padded(Base64 form) { return form == Base64::standard || form == Base64::url; }

int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace

std::string to_hex(ByteView bytes) {
  constexpr std::string_view digits = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (uint8_t byte : bytes) {
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

std::optional<Bytes> from_hex(std::string_view text) {
  if (text.size() % 2 != 0) return {};
  Bytes bytes;
  bytes.reserve(text.size() / 2);
  for (size_t i = 0; i < text.size(); i += 2) {
    int high = hex_digit(text[i]), low = hex_digit(text[i + 1]);
    // Checked before the digits are joined, since a -1 would otherwise end up in the byte. "7f"
    // gives 7 << 4 | 15 = 127.
    if (high < 0 || low < 0) return {};
    bytes.push_back(static_cast<uint8_t>(high << 4 | low));
  }
  return bytes;
}

std::string to_base64(ByteView bytes, Base64 form) {
  std::string_view alphabet = is_url(form) ? url_alphabet : standard_alphabet;
  // Counts every started group of three bytes and fills the text with "=", so padding is simply
  // what the code below doesn't overwrite. Four bytes get 8 characters, of which 6 are overwritten
  // and 2 stay "=".
  std::string text((bytes.size() + 2) / 3 * 4, '=');
  char* out = text.data();
  size_t i = 0;
  for (; i + 3 <= bytes.size(); i += 3) {
    uint32_t group = bytes[i] << 16 | bytes[i + 1] << 8 | bytes[i + 2];
    *out++ = alphabet[group >> 18];
    *out++ = alphabet[group >> 12 & 63];
    *out++ = alphabet[group >> 6 & 63];
    *out++ = alphabet[group & 63];
  }
  if (size_t rest = bytes.size() - i) {
    // One remaining byte gives two digits and two bytes give three. The bits that no byte fills
    // are zero, as from_base64() demands.
    uint32_t group = bytes[i] << 16 | (rest == 2 ? bytes[i + 1] << 8 : 0);
    *out++ = alphabet[group >> 18];
    *out++ = alphabet[group >> 12 & 63];
    if (rest == 2) *out++ = alphabet[group >> 6 & 63];
    if (!is_padded(form)) text.resize(out - text.data());
  }
  return text;
}

std::optional<Bytes> from_base64(std::string_view text, Base64 form) {
  if (is_padded(form)) {
    if (text.size() % 4 != 0) return {};
    // Removes at most two, so a third "=" stays in the text and fails the lookup below.
    for (int i = 0; i < 2 && text.ends_with('='); ++i) text.remove_suffix(1);
  }
  // A single character after the last full group carries 6 bits, too few for a byte.
  if (text.size() % 4 == 1) return {};

  const auto& digits = is_url(form) ? url_digits : standard_digits;
  Bytes bytes;
  bytes.reserve(text.size() / 4 * 3 + 2);
  uint32_t group = 0;
  int bits = 0;
  for (char c : text) {
    uint8_t digit = digits[static_cast<uint8_t>(c)];
    if (digit == no_digit) return {};
    group = group << 6 | digit;
    bits += 6;
    // `bits` counts the bits in `group` that haven't been output yet. For "QQ", both digits are
    // 16: the group becomes 16 << 6 | 16 = 1040 with 12 bits, the byte is 1040 >> 4 = 65, and the
    // 4 bits left over are 0.
    if (bits >= 8) {
      bits -= 8;
      bytes.push_back(static_cast<uint8_t>(group >> bits));
      group &= (1u << bits) - 1;
    }
  }
  // "QR" would also decode to 65 but leaves a 1 in the unused bits. Refusing it means that no two
  // texts of the same form decode to the same bytes.
  if (group != 0) return {};
  return bytes;
}

}  // namespace vostel
