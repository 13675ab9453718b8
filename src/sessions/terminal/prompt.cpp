#include "sessions/terminal/prompt.h"

#include <algorithm>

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

/// Whether a line is a prompt, such as "[alice@db ~]$ ", "mysql> " or "switch(config)#".
bool is_prompt(std::string_view line) {
  std::string_view signs = line.ends_with(' ') ? "$#%>:" : "#>";
  line = trimmed(line);
  bool is_progress = line.ends_with("##");
  return !line.empty() && !is_progress && signs.contains(line.back());
}

}  // namespace

void Prompt::typed(std::string_view text) {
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
  state_ = is_prompt(line) ? State::printed : State::awaited;
  in_transaction_ = line.ends_with("*# ") || line.ends_with("*> ");
}

}  // namespace vostel::sessions
