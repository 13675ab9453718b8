#include "wire/sftp/write_behind.h"

namespace vostel::wire::sftp {
namespace {

constexpr size_t full_window = 2 * 1024 * 1024;
constexpr uint64_t best_piece = 64 * 1024;  // larger ones are answered too late over a slow line

}  // namespace

WriteBehind::WriteBehind(std::shared_ptr<Handle> handle, bool in_turn)
    : handle_(std::move(handle)),
      piece_(std::min(handle_->session()->offer().longest_write, best_piece)),
      window_(in_turn ? 0 : full_window) {}

Task<Result<void, Failure>> WriteBehind::write(std::shared_ptr<WriteBehind> self, ByteView bytes) {
  const Handle& handle = *self->handle_;
  while (!bytes.empty()) {
    ByteView piece = bytes.first(std::min(bytes.size(), self->piece_));
    while (!CO_TRY(self->reserve(piece.size()))) co_await self->answer_.wait();

    auto answered = [weak = self->weak_from_this(), size = piece.size()](Result<Packet, Failure> answer) {
      if (auto self = weak.lock()) self->answered(size, std::move(answer));
    };
    handle.session()->post(
        {.packet = packet_in(self->buffers_->take(), Type::write, handle.name(), self->offset_, piece),
         .answered = std::move(answered),
         .buffers = self->buffers_});
    self->offset_ += piece.size();
    bytes = bytes.subspan(piece.size());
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

Result<bool, Failure> WriteBehind::reserve(size_t size) {
  std::lock_guard lock(guard_);
  if (failure_) return std::unexpected(*failure_);
  if (unanswered_ > 0 && unanswered_ + size > window_) return false;
  unanswered_ += size;
  return true;
}

void WriteBehind::answered(size_t size, Result<Packet, Failure> answer) {
  std::lock_guard lock(guard_);
  if (answer) unanswered_ -= size;
  auto done = answer ? read_ok(*answer) : std::unexpected(answer.error());
  if (!done && !failure_) failure_ = done.error();
  answer_.ring();
}

}  // namespace vostel::wire::sftp
