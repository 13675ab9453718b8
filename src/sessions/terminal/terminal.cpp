#include "sessions/terminal/terminal.h"

namespace vostel::sessions {

namespace {
constexpr size_t joined_size = 16 * 1024;  // chatty programs print a few bytes at a time
/// Hosts at the other end of the world respond sooner.
constexpr std::chrono::seconds longest_response{10};
constexpr std::string_view paste_begins = "\x1b[200~", interrupt = "\x03";
constexpr size_t longest_typed = 256;  // longer texts are pasted
}  // namespace

void OutputHistory::push(Bytes chunk) {
  bytes_ += chunk.size();
  modes_.read(chunk);
  if (!chunks_.empty() && chunks_.back().size() + chunk.size() <= joined_size)
    chunks_.back().insert(chunks_.back().end(), chunk.begin(), chunk.end());
  else
    chunks_.push_back(std::move(chunk));
  while (chunks_.size() > 1 && bytes_ > most_bytes) {
    bytes_ -= chunks_.front().size();
    modes_before_.read(chunks_.front());
    is_cut_ = true;
    former_ = {};
    chunks_.pop_front();
  }
}

void OutputHistory::begin_with(const OutputHistory& former) {
  former_ = former.whole();
  // The last sequence is `belowText` of the pages.
  append(former_, as_bytes(former.modes_.resets() + "\r\n\x1b[?E"));
}

void OutputHistory::clear() {
  former_ = {};
  chunks_.clear();
  bytes_ = 0;
  is_cleared_ = true;
  modes_before_ = modes_;
}

Bytes OutputHistory::whole() const {
  Backlog output;
  output.push(former_);
  output.push(as_bytes(modes_before_.sequences()));
  for (auto& chunk : chunks_) output.push(chunk);
  return output.take(SIZE_MAX);
}

template <class Send>
Task<Result<void>> Terminal::in_turn(Send send, std::string_view failure, rt::Cancel until) {
  auto sent = co_await until.run([](Terminal& terminal, Send send) -> Task<bool> {
    auto turn = co_await terminal.input_.lock();
    co_return (co_await send(*terminal.shell_)).has_value();
  }(*this, std::move(send)));
  if (!sent) co_return fail(closed_.cancelled() ? "The SSH session was closed" : "The user pressed Ctrl+C");
  if (!*sent) co_return fail(std::string(failure));
  co_return Result<void>();
}

Task<Result<void>> Terminal::write(SecretBytes data) {
  ++inputs_;
  return send(std::move(data));
}

Task<Result<void>> Terminal::send(SecretBytes data) {
  prompt_.typed(as_text(data));
  if (!unanswered_since_) {
    unanswered_since_ = std::chrono::steady_clock::now();
    typed_.notify_all();
  }
  // Part of a bracketed paste would leave the shell waiting for its end.
  bool is_bracketed = as_text(data).starts_with(paste_begins);
  bool is_long = data.size() > longest_typed && !is_bracketed;
  pastes_ += is_long;
  // An Enter that was typed after a long text must not run the part of it that the host has taken.
  bool may_stop = pastes_ > 0 && !is_bracketed;
  auto sent =
      co_await in_turn([data = std::move(data)](wire::ssh::Channel& shell) { return shell.write(data); },
                       "Failed to write data to SSH channel", may_stop ? pasting_ : closed_);
  pastes_ -= is_long;
  co_return sent;
}

Task<> Terminal::doubts() {
  for (;;) {
    while (!unanswered_since_) co_await typed_.wait();
    auto since = *unanswered_since_;
    co_await rt::sleep_for(since + longest_response - std::chrono::steady_clock::now());
    if (unanswered_since_ == since) break;  // usually, all text up to now has been answered
  }
  unanswered_since_.reset();
}

Task<Result<void>> Terminal::type(SecretBytes data) {
  // Screens also send responses to the program, all of which begin with Escape.
  auto text = as_text(data);
  if (text.starts_with('\x1b') && !text.starts_with(paste_begins)) return send(std::move(data));
  users_input_ = inputs_ + 1;
  if (text == interrupt) std::exchange(pasting_, rt::Cancel(back_end_)).cancel();
  return write(std::move(data));
}

bool Terminal::runs_program() const {
  auto& modes = history_.modes();
  return modes.program_runs() || prompt_.in_transaction() || (!modes.know_prompts() && prompt_.is_awaited());
}

Task<Result<void>> Terminal::resize(uint32_t columns, uint32_t rows) {
  backlog_.set_rows(rows);
  if (std::tie(columns, rows) == std::tie(columns_, rows_)) co_return Result<void>();
  columns_ = columns;
  rows_ = rows;
  co_return co_await in_turn([=](wire::ssh::Channel& shell) { return shell.resize(columns, rows); },
                             "Failed to resize terminal", closed_);
}

Task<> Terminal::repaint() {
  constexpr std::chrono::milliseconds step{100};
  auto before = responses_;
  // If both changes come together, the program finds the size unchanged and doesn't redraw. Shells may also
  // miss one that comes at the wrong moment, until the next key.
  for (int attempts = 3; attempts > 0 && responses_ == before; --attempts) {
    auto rows = rows_;
    (void)co_await resize(columns_, rows + 1);
    co_await rt::sleep_for(step);
    (void)co_await resize(columns_, rows_ == rows + 1 ? rows : rows_);
    for (int waits = 10; waits > 0 && responses_ == before; --waits) co_await rt::sleep_for(step);
  }
}

void Terminal::close() {
  Session::close();
  closed_.cancel();
  pasting_.cancel();
  flow_.page_left();
  shell_->close();
}

Task<Result<void>> Terminal::disconnect() {
  close();
  return connect::leave(std::exchange(connection_, nullptr));
}

}  // namespace vostel::sessions
