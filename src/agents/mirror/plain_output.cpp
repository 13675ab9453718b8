/*
 * Only printed characters, line feeds and tabs reach the result. The text is new for each call,
 * but the reader stays, so a sequence cut off at the end of one call goes on in the next.
 */
#include "agents/mirror/plain_output.h"

#include <unicode/utf8.h>

namespace vostel::agents {
namespace {

/// Keeps the readable text and drops everything that controls a terminal.
struct Text {
  std::string text;

  void print(char32_t character) { append_character(text, character); }
  void control(char character) {
    // Carriage returns are dropped, so "a\r\nb" becomes "a\nb".
    if (character == '\n' || character == '\t') text += character;
  }
  void escape(char, char) {}
  void sequence(const Sequence&) {}
};

}  // namespace

void append_character(std::string& text, char32_t character) {
  char bytes[U8_MAX_LENGTH];
  int32_t length = 0;
  U8_APPEND_UNSAFE(bytes, length, character);
  text.append(bytes, static_cast<size_t>(length));
}

std::string PlainOutput::convert(ByteView output) {
  Text plain;
  plain.text.reserve(output.size());
  reader_.read(output, plain);
  return std::move(plain.text);
}

}  // namespace vostel::agents
