#include "agents/mirror/plain_output.h"

#include <unicode/utf8.h>

namespace vostel::agents {
namespace {

constexpr char32_t bell = 0x07, escape = 0x1B;

bool is_one_of(std::string_view set, char32_t character) {
  return character < 0x80 && set.contains(static_cast<char>(character));
}

}  // namespace

void append_character(std::string& text, char32_t character) {
  char bytes[U8_MAX_LENGTH];
  int32_t length = 0;
  U8_APPEND_UNSAFE(bytes, length, character);
  text.append(bytes, static_cast<size_t>(length));
}

std::string PlainOutput::convert(ByteView output) {
  std::string text;
  text.reserve(output.size());
  characters_.feed(output, [&](char32_t character) { take(text, character); });
  return text;
}

void PlainOutput::take(std::string& text, char32_t character) {
  // Whoever forgets the end of a string would otherwise never be heard again.
  if (character == '\n' && (inside_ == Inside::string || inside_ == Inside::string_escape))
    inside_ = Inside::text;
  switch (inside_) {
    case Inside::text:
      break;
    case Inside::escape:
      inside_ = character == '['                    ? Inside::sequence
                : is_one_of("]PX^_", character)     ? Inside::string
                : is_one_of("#%()*+-./", character) ? Inside::one_more
                                                    : Inside::text;
      return;
    case Inside::sequence:
      if (character >= 0x40 && character <= 0x7E) inside_ = Inside::text;
      return;
    case Inside::string:
      if (character == bell) inside_ = Inside::text;
      if (character == escape) inside_ = Inside::string_escape;
      return;
    case Inside::string_escape:
      inside_ = character == '\\' ? Inside::text : Inside::string;
      return;
    case Inside::one_more:
      inside_ = Inside::text;
      return;
  }
  if (character == escape) {
    inside_ = Inside::escape;
  } else if (character == '\n' || character == '\t' ||
             (character >= 0x20 && (character < 0x7F || character > 0x9F))) {
    append_character(text, character);
  }
}

}  // namespace vostel::agents
