#include "wire/ssh/inbox.h"

#include <cstring>

namespace vostel::wire::ssh {
namespace {

// Packets that arrive close together are passed on as one piece of up to this size.
constexpr size_t piece_size = 64 * 1024;
// After a packet of this size, more are likely to follow soon.
constexpr size_t bulk_packet = 16 * 1024;
// How many bytes the reader takes before the server gets a window adjustment: few enough to keep its window
// open over slow networks. While more data arrives, the connection checks this itself; the reader wakes it
// only after twice as many.
constexpr uint32_t worth_telling = 64 * 1024;
constexpr uint32_t worth_waking = 2 * worth_telling;

}  // namespace

void Inbox::put_output(uint32_t source, ByteView bytes) {
  std::lock_guard lock(guard_);
  if (events_.empty() && source == Output::standard) {
    auto room = room_.subspan(filled_);
    ByteView part = bytes.first(std::min(bytes.size(), room.size()));
    std::ranges::copy(part, room.begin());
    filled_ += part.size();
    bytes = bytes.subspan(part.size());
  }
  if (bytes.empty()) return;
  auto* last = events_.empty() ? nullptr : std::get_if<Output>(&events_.back());
  if (!last || last->source != source || last->bytes.size() + bytes.size() > piece_size) {
    last = &std::get<Output>(events_.emplace_back(Output{source, {}}));
    if (bytes.size() >= bulk_packet) last->bytes.reserve(piece_size);
  }
  append(last->bytes, bytes);
}

void Inbox::put(ChannelEvent event) {
  std::lock_guard lock(guard_);
  events_.push_back(std::move(event));
}

void Inbox::end(Error reason) {
  std::lock_guard lock(guard_);
  if (!end_) end_ = std::move(reason);
}

void Inbox::ring() {
  std::lock_guard lock(guard_);
  if (!events_.empty() || end_ || filled_) bell_.ring();
}

uint32_t Inbox::taken() { return taken_ < worth_telling ? 0 : taken_.exchange(0); }

void Inbox::count_taken(size_t bytes) {
  uint32_t before = taken_.fetch_add(uint32_t(bytes));
  if (before < worth_waking && before + bytes >= worth_waking) wake_();
}

Task<> Inbox::wait() { co_await wait_with({}); }

Task<size_t> Inbox::wait_with(std::span<uint8_t> room) {
  struct Reader {
    Inbox& inbox;
    std::span<uint8_t> room;

    /// Returns how much of the room is filled.
    size_t leave() {
      std::lock_guard lock(inbox.guard_);
      inbox.room_ = {};
      return std::exchange(inbox.filled_, 0);
    }
    ~Reader() {
      size_t filled = leave();
      if (!filled) return;
      // Bytes that a cancelled reader already got are kept for the next one.
      inbox.rest_ = to_bytes(room.first(filled));
      inbox.count_taken(filled);
    }
  } reader{*this, room};
  {
    std::lock_guard lock(guard_);
    room_ = room;
  }
  co_await bell_.wait();
  co_return reader.leave();
}

Task<Result<size_t>> Inbox::read(std::span<uint8_t> into) {
  for (;;) {
    if (auto count = take_output(into)) co_return std::move(*count);
    if (size_t count = co_await wait_with(into)) {
      count_taken(count);
      co_return count;
    }
  }
}

std::optional<Result<ChannelEvent>> Inbox::take() {
  if (rest_.empty()) return take_event();
  rest_.erase(rest_.begin(), rest_.begin() + std::exchange(rest_offset_, 0));
  return Output{Output::standard, std::exchange(rest_, {})};
}

std::optional<Result<size_t>> Inbox::take_output(std::span<uint8_t> into) {
  while (rest_.empty() && !output_ended_) {
    auto event = take_event();
    if (!event) return std::nullopt;
    if (!*event) return std::unexpected(std::move(*event).error());
    if (auto* output = std::get_if<Output>(&**event); output && output->source == Output::standard)
      rest_ = std::move(output->bytes);
  }
  size_t count = std::min(into.size(), rest_.size() - rest_offset_);
  if (count) std::memcpy(into.data(), rest_.data() + rest_offset_, count);
  rest_offset_ += count;
  if (rest_offset_ == rest_.size()) {
    rest_ = {};
    rest_offset_ = 0;
  }
  return count;
}

std::optional<Result<ChannelEvent>> Inbox::take_event() {
  std::optional<ChannelEvent> event;
  {
    std::lock_guard lock(guard_);
    if (events_.empty()) {
      if (end_) return std::unexpected(*end_);
      return std::nullopt;
    }
    event = std::move(events_.front());
    events_.pop_front();
  }
  if (auto* output = std::get_if<Output>(&*event)) {
    count_taken(output->bytes.size());
  } else if (std::holds_alternative<EndOfOutput>(*event) || std::holds_alternative<ChannelClosed>(*event)) {
    output_ended_ = true;
  }
  return std::move(*event);
}

}  // namespace vostel::wire::ssh
