#include "desk/gtk/outbox.h"

#include <algorithm>

namespace vostel::desk {
namespace {

// Larger pieces aren't faster, and delay the page's painting.
constexpr size_t piece_size = 512 * 1024;
constexpr int most_in_flight = 4;

// A page that reads is never this far behind, since terminals wait for it.
constexpr size_t most_waiting = 16 << 20;

}  // namespace

void Outbox::push(Message message) {
  if (message.without && bytes_ + message.script->size() > most_waiting) {
    drop_stream(*message.without);
    message = {message.without};
  }
  bytes_ += message.script->size();
  waiting_.push_back(std::move(message));
}

/// Removes all queued messages of a stream, and earlier notes that some are missing: one new note replaces
/// them.
void Outbox::drop_stream(const std::string& without) {
  std::erase_if(waiting_, [&](const Message& message) {
    bool drop = message.without ? *message.without == without : *message.script == without;
    if (drop) bytes_ -= message.script->size();
    return drop;
  });
}

Outbox::Script Outbox::next() {
  if (in_flight_ >= most_in_flight || waiting_.empty()) return nullptr;
  in_flight_++;
  auto piece = pop();
  auto fits = [&](size_t size) {
    return !waiting_.empty() && size + waiting_.front().script->size() <= piece_size;
  };
  if (!fits(piece->size())) return piece;
  auto joined = std::make_shared<std::string>(*piece);
  while (fits(joined->size())) *joined += *pop();
  return joined;
}

Outbox::Script Outbox::pop() {
  auto script = std::move(waiting_.front().script);
  waiting_.pop_front();
  bytes_ -= script->size();
  return script;
}

}  // namespace vostel::desk
