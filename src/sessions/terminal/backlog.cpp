#include "sessions/terminal/backlog.h"

#include <utility>

namespace vostel::sessions {
namespace {

// Lines are stored and dropped in blocks of this size.
constexpr size_t block_size = 16 * 1024;
constexpr size_t most_waiting_bytes = 256 * 1024;
// The bytes that may wait for each passing line, in addition to `most_waiting_bytes`. With longer lines, too
// much would wait before the first one could be dropped.
constexpr size_t short_line = 512;
// The most sequences to keep of dropped lines, since those of each further line are compared with all of
// them.
constexpr size_t most_switched = 64;

}  // namespace

void Backlog::push(ByteView output) {
  if (empty()) lines_.end_row();
  while (!output.empty()) {
    auto block = output.first(std::min(output.size(), block_size));
    add(block);
    output = output.subspan(block.size());
  }
  leave_out();
}

void Backlog::add(ByteView block) {
  auto [begin, end, count] = lines_.read(block);
  bytes_ += block.size();
  if (begin > 0) {
    settle();
    settle(to_bytes(block.first(begin)));
  }
  append(begun_, block.subspan(begin, end - begin));
  if (count > 0) {
    passing_.push_back({std::exchange(begun_, {}), count});
    count_ += count;
  }
  append(begun_, block.subspan(end));
}

/// Keeps all waiting lines, since the next output may depend on them.
void Backlog::settle() {
  settle_left_out();
  for (auto& lines : std::exchange(passing_, {})) settle(std::move(lines.text));
  settle(std::exchange(begun_, {}));
  count_ = 0;
}

void Backlog::settle(Bytes text) {
  if (!text.empty()) settled_.push_back(std::move(text));
}

void Backlog::settle_left_out() {
  auto switched = left_out_.take();
  bytes_ += switched.size();
  settle(std::move(switched));
}

void Backlog::leave_out() {
  while (!passing_.empty() && count_ - passing_.front().count >= lines_that_hide_others_) {
    left_out_.read(pop_lines());
    if (left_out_.count() > most_switched) settle_left_out();
  }
}

Bytes Backlog::pop_lines() {
  auto [text, count] = std::move(passing_.front());
  passing_.pop_front();
  bytes_ -= text.size();
  count_ -= count;
  return std::move(text);
}

bool Backlog::has_room() const { return bytes_ <= most_waiting_bytes + count_ * short_line; }

Bytes Backlog::take(size_t enough) {
  Bytes output = take_next();
  while (!empty() && output.size() < enough) append(output, take_next());
  return output;
}

Bytes Backlog::take_next() {
  if (settled_.empty()) settle_left_out();
  if (settled_.empty() && !passing_.empty()) return pop_lines();
  if (settled_.empty()) settled_.push_back(std::exchange(begun_, {}));
  auto text = std::move(settled_.front());
  settled_.pop_front();
  bytes_ -= text.size();
  return text;
}

}  // namespace vostel::sessions
