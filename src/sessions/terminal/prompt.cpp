#include "sessions/terminal/prompt.h"

#include <algorithm>
#include <cctype>

#include "base/text.h"

namespace vostel::sessions {
namespace {

/// Prompts have colors and set the window's title, so their end may be far from their last letter.
constexpr size_t longest_end = 256;

/// Returns the last line of an output, without colors and the like.
std::string last_line(std::string_view output) {
  std::string line;
  for (size_t at = 0; at < output.size(); ++at) {
    if (output.substr(at).starts_with("\x1b["))
      at = std::ranges::find_if(output.substr(at + 2), [](char c) { return c >= '@'; }) - output.begin();
    else if (output.substr(at).starts_with("\x1b("))
      at += 2;
    else if (uint8_t(output[at]) < ' ')
      line.clear();
    else
      line += output[at];
  }
  return line;
}

/// Returns the sign at the end of a line, with the spaces behind it; nothing after a letter or digit.
std::string_view last_sign(std::string_view line) {
  auto at = line.find_last_not_of(' ');
  if (at == line.npos || std::isalnum(uint8_t(line[at]))) return {};
  while (at > 0 && (uint8_t(line[at]) & 0xc0) == 0x80) --at;  // the beginning of its UTF-8
  return line.substr(at);
}

/// Whether a line is a prompt, such as "[alice@db ~]$ ", "mysql> ", "switch(config)#" or "[GE0/0/1]".
bool is_prompt(std::string_view line) {
  std::string_view signs = line.ends_with(' ') ? "$#%>:" : "#>";
  line = trimmed(line);
  if (line.empty()) return false;
  bool is_name = line.starts_with('[') && line.ends_with(']') && !line.contains(' ') &&
                 std::ranges::any_of(line, [](uint8_t c) { return std::isalpha(c); });
  return signs.contains(line.back()) || is_name;
}

}  // namespace

void Prompt::typed(std::string_view text) {
  if (state_ == State::idle && first_sign_.empty()) first_sign_ = last_sign(last_line(end_));
  if (text.contains('\r') || text.contains('\n'))
    state_ = State::awaited;
  else if (state_ == State::printed)
    state_ = State::typing;
}

void Prompt::printed(ByteView output) {
  end_ += as_text(output.last(std::min(output.size(), longest_end)));
  end_.erase(0, end_.size() - std::min(end_.size(), longest_end));
  if (state_ == State::idle || state_ == State::typing) return;
  auto line = last_line(end_);
  bool is_like_first = !first_sign_.empty() && line.ends_with(first_sign_);
  bool is_progress = line.ends_with("##");
  state_ = !is_progress && (is_like_first || is_prompt(line)) ? State::printed : State::awaited;
  in_transaction_ = line.ends_with("*# ") || line.ends_with("*> ");
}

}  // namespace vostel::sessions
