#pragma once

#include <string>

#include "base/bytes.h"

namespace vostel::sessions {

/// Reads the prompts of shells and of their programs.
class Prompt {
 public:
  void typed(std::string_view text);
  void printed(ByteView output);

  /// Whether a line has been typed, and no prompt has followed yet: then it runs.
  bool is_awaited() const { return state_ == State::awaited; }
  /// Whether psql shows that a transaction is open, as in "shop=*> ".
  bool in_transaction() const { return in_transaction_; }

 private:
  /// While a command is being typed, its echo follows the prompt.
  enum class State { idle, awaited, printed, typing };
  State state_ = State::idle;
  bool in_transaction_ = false;
  std::string end_;         ///< of the output
  std::string first_sign_;  ///< at the end of the session's first prompt
};

}  // namespace vostel::sessions
