/*
 * Turns a PEM-style private key into its decoded body and back. The reader skips blocks of other
 * kinds until a label ends in "PRIVATE KEY", cuts the text at the matching end line and joins the
 * words between them into one base64 string. The label and `dek_info` that it returns are views
 * into the caller's text, which must outlive them.
 */
#include "wire/keys/armor.h"

#include <fmt/format.h>

#include "base/encoding.h"

namespace vostel::wire {
namespace {

constexpr std::string_view begin = "-----BEGIN ", end = "-----END ", dashes = "-----";

std::string_view next_word(std::string_view& text) {
  constexpr std::string_view space = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(space), text.size()));
  std::string_view word = text.substr(0, text.find_first_of(space));
  text.remove_prefix(word.size());
  return word;
}

}  // namespace

std::optional<Armor> read_armor(std::string_view text) {
  Armor armor;
  while (!armor.label.ends_with("PRIVATE KEY")) {
    size_t start = text.find(begin);
    if (start == text.npos) return {};
    text.remove_prefix(start + begin.size());
    armor.label = text.substr(0, text.find(dashes));
  }
  // Without closing dashes the label is all the remaining text, so the sum would run past its end.
  text.remove_prefix(std::min(armor.label.size() + dashes.size(), text.size()));
  size_t stop = text.find(end);
  if (stop == text.npos || !text.substr(stop + end.size()).starts_with(armor.label)) return {};
  text = text.substr(0, stop);

  std::string base64;
  base64.reserve(text.size());  // a string that grows leaves copies behind
  // Each header's value counts as one word: "DEK-Info: AES-128-CBC,0A1B" sets `dek_info` to
  // "AES-128-CBC,0A1B" and adds nothing to the base64.
  for (std::string_view word; !(word = next_word(text)).empty();) {
    if (word == "Proc-Type:")
      next_word(text);
    else if (word == "DEK-Info:")
      armor.dek_info = next_word(text);
    else
      base64 += word;
  }
  SecureString secret(std::move(base64));
  auto body = from_base64(secret);
  if (!body) return {};
  armor.body = SecretBytes(std::move(*body));
  return armor;
}

SecureString write_armor(std::string_view label, ByteView body) {
  constexpr size_t columns = 70;  // as OpenSSH writes them
  SecureString base64(to_base64(body));
  std::string text;
  // The 64 covers the fixed parts of both label lines and the line breaks, 33 characters at most,
  // so the text never reallocates.
  text.reserve(base64.size() + base64.size() / columns + 2 * label.size() + 64);
  text.append(begin).append(label).append(dashes).append("\n");
  for (std::string_view rest = base64; !rest.empty(); rest.remove_prefix(std::min(columns, rest.size())))
    text.append(rest.substr(0, columns)).append("\n");
  text.append(end).append(label).append(dashes).append("\n");
  return SecureString(std::move(text));
}

}  // namespace vostel::wire
