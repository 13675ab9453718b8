#include "wire/ssh/inbox.h"

#include <cstring>

namespace vostel::wire::ssh {
namespace {

// Packets that come close together are handed over as one piece of up to this size.
constexpr size_t piece_size = 256 * 1024;
// A packet of this size tells that more will follow soon.
constexpr size_t bulk_packet = 16 * 1024;
// How much is taken before the server hears of it: often enough to keep its window open over slow lines.
constexpr uint32_t release_step = 64 * 1024;

}  // namespace

void Inbox::put_output(uint32_t source, ByteView bytes) {
  std::lock_guard lock(guard_);
  auto* last = events_.empty() ? nullptr : std::get_if<Output>(&events_.back());
  if (!last || last->source != source || last->bytes.size() + bytes.size() > piece_size) {
    last = &std::get<Output>(events_.emplace_back(Output{source, {}}));
    last->bytes.reserve(bytes.size() < bulk_packet ? bytes.size() : piece_size);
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
  // Posted under the lock: the waiting task takes the lock before it leaves, so its executor is still there.
  std::lock_guard lock(guard_);
  if (!waiter_ || (events_.empty() && !end_)) return;
  auto executor = waiter_->executor;
  rt::asio::post(executor, [waiter = std::move(waiter_)] { waiter->signal.notify_all(); });
}

Task<> Inbox::wait() {
  struct Place {
    Inbox& inbox;
    std::shared_ptr<Waiter> waiter;
    ~Place() {
      std::lock_guard lock(inbox.guard_);
      if (inbox.waiter_ == waiter) inbox.waiter_ = nullptr;
    }
  } place{*this, std::make_shared<Waiter>(co_await rt::asio::this_coro::executor)};
  {
    std::lock_guard lock(guard_);
    if (!events_.empty() || end_) co_return;
    waiter_ = place.waiter;
  }
  co_await place.waiter->signal.wait();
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
    unreleased_ += output->bytes.size();
    if (unreleased_ >= release_step) release_(std::exchange(unreleased_, 0));
  } else if (!std::holds_alternative<ExitStatus>(*event) && !std::holds_alternative<ExitSignal>(*event)) {
    output_ended_ = true;
  }
  return std::move(*event);
}

}  // namespace vostel::wire::ssh
