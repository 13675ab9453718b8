/*
 * Writes a file to the server in pieces, with several on their way at once. write() asks reserve()
 * how large the next piece may be, posts it and moves the offset on; answered() frees the room and
 * wakes the writer, and settle() waits until nothing is unanswered. The first failure is kept and
 * returned by later calls.
 */
#include "wire/sftp/write_behind.h"

namespace vostel::wire::sftp {

using Clock = std::chrono::steady_clock;

WriteBehind::WriteBehind(std::shared_ptr<Handle> handle, bool in_turn)
    : handle_(std::move(handle)),
      in_turn_(in_turn),
      pace_(handle_->session()->offer().longest_write),
      window_(pace_.window()) {}

Task<Result<void, Failure>> WriteBehind::write(std::shared_ptr<WriteBehind> self, ByteView bytes) {
  const Handle& handle = *self->handle_;
  while (!bytes.empty()) {
    size_t size = CO_TRY(self->reserve(bytes.size()));
    if (size == 0) {
      co_await self->answer_.wait();
      continue;
    }
    // Holds only a weak pointer, so an answer that arrives after the writer is gone is dropped.
    auto answered = [weak = self->weak_from_this(), size,
                     sent = Clock::now()](Result<Packet, Failure> answer) {
      if (auto self = weak.lock()) self->answered(size, sent, std::move(answer));
    };
    handle.session()->post({.packet = packet_in(self->buffers_->take(), Type::write, handle.name(),
                                                self->offset_, bytes.first(size)),
                            .answered = std::move(answered),
                            .buffers = self->buffers_});
    self->offset_ += size;
    bytes = bytes.subspan(size);
  }
  co_return Result<void, Failure>();
}

Task<Result<void, Failure>> WriteBehind::settle(std::shared_ptr<WriteBehind> self) {
  while (true) {
    {
      std::lock_guard lock(self->guard_);
      if (self->failure_) co_return std::unexpected(*self->failure_);
      if (self->unanswered_ == 0) co_return Result<void, Failure>();
    }
    co_await self->answer_.wait();
  }
}

Result<size_t, Failure> WriteBehind::reserve(size_t bytes) {
  std::lock_guard lock(guard_);
  if (failure_) return std::unexpected(*failure_);
  size_t size = std::min<size_t>({bytes, pace_.piece(), handle_->session()->longest_piece()});
  // With nothing unanswered, a piece may go out even if it exceeds the window, as no answer would
  // come to wake the writer. With a window of 100000 and 80000 unanswered, a piece of 30000 has to
  // wait.
  if (unanswered_ > 0 && (in_turn_ || unanswered_ + size > window_)) return 0;
  unanswered_ += size;
  return size;
}

void WriteBehind::answered(size_t size, Clock::time_point sent, Result<Packet, Failure> answer) {
  std::lock_guard lock(guard_);
  // An error in place of an answer leaves the count as it is; failure_ is then set, and reserve()
  // and settle() look at that first.
  if (answer) unanswered_ -= size;
  auto done = answer ? read_ok(*answer) : std::unexpected(answer.error());
  if (!done && !failure_) failure_ = done.error();
  pace_.answered(size, Clock::now() - sent);
  window_ = std::min(pace_.window(), useful_window(handle_->session()->round_trip()));
  // Wakes the writer once there is room for several pieces, not for each one.
  if (failure_ || unanswered_ <= window_ / 4 * 3) answer_.ring();
}

}  // namespace vostel::wire::sftp
