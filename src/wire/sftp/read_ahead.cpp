/*
 * Reads a file ahead of its consumer, with two sides that share position_, arrived_ and stop_
 * under guard_. The reader's task takes pieces from arrived_ in file order and posts ask_ahead()
 * to the strand, which requests more as far as the pace allows. Answers may come in another order;
 * answered() files them by offset and rings once the reader can go on. Callbacks hold weak
 * pointers, so requests under way don't keep a dropped ReadAhead alive.
 */
#include "wire/sftp/read_ahead.h"

#include <boost/asio/dispatch.hpp>
#include <cstring>

namespace vostel::wire::sftp {

using Clock = std::chrono::steady_clock;

ReadAhead::ReadAhead(std::shared_ptr<Handle> handle, uint64_t offset, std::optional<uint64_t> size)
    : handle_(std::move(handle)),
      position_(offset),
      asked_(offset),
      pace_(handle_->session()->offer().longest_read),
      size_(size.value_or(unknown)),
      has_looked_(size.has_value()) {}

Task<Result<size_t, Failure>> ReadAhead::read(std::shared_ptr<ReadAhead> self, std::span<uint8_t> into) {
  size_t done = 0;
  while (done < into.size()) {
    ByteView& current = self->current_.bytes;
    if (current.empty()) {
      auto piece = self->next_piece();
      // Bytes already copied are returned without waiting. A failure isn't lost by this, since
      // stop_ keeps it for the next call.
      if (done > 0 && !(piece && *piece)) break;
      self->post_ask_ahead();
      if (!piece) {
        co_await self->arrival_.wait();
        continue;
      }
      if (!*piece && piece->error().is(Status::eof)) break;
      self->current_ = CO_TRY(std::move(*piece));
    }
    size_t count = std::min(current.size(), into.size() - done);
    std::memcpy(into.data() + done, current.data(), count);
    current = current.subspan(count);
    done += count;
  }
  co_return done;
}

std::optional<Result<Slice, Failure>> ReadAhead::next_piece() {
  std::lock_guard lock(guard_);
  if (auto first = arrived_.find(position_); first != arrived_.end()) {
    Slice piece = std::move(arrived_.extract(first).mapped());
    position_ += piece.bytes.size();
    return piece;
  }
  // Checked after arrived_, so the reader first gets the data that lies in front of a failure.
  if (stop_.offset <= position_) return std::unexpected(stop_.why);
  return std::nullopt;
}

void ReadAhead::post_ask_ahead() {
  rt::asio::dispatch(handle_->session()->strand(), [self = shared_from_this()] { self->ask_ahead(); });
}

void ReadAhead::ask_ahead() {
  if (!std::exchange(has_looked_, true)) look();
  std::unique_lock lock(guard_);
  auto [position, stop] = std::pair(position_, stop_.offset);
  // Released before ask(), because a session that has ended refuses at once, and answered() would
  // then lock guard_ on the same thread.
  lock.unlock();

  if (position > size_) size_ = unknown;  // the file is growing
  // One piece is requested beyond the known size: its answer shows whether the file has grown.
  while (asked_ < stop && asked_ <= size_ && asked_ + pace_.piece() <= position + pace_.window()) {
    // With position 0, a window of 128 KiB and pieces of 32 KiB, the fourth request, at 96 KiB,
    // just fits and the loop stops.
    uint32_t piece = std::min(pace_.piece(), handle_->session()->longest_piece());
    ask(asked_, piece);
    asked_ += piece;
  }
  if (seen_ && asked_ > size_) look_again();
}

/// Sent before the first reads. With the size known, no reads past the end of a short file are needed.
void ReadAhead::look() {
  auto answered = [weak = weak_from_this()](Result<Packet, Failure> answer) {
    auto self = weak.lock();
    if (!self) return;
    // The size of devices, and of files that the kernel generates (/proc), is meaningless.
    auto attributes = answer ? read_attributes(*answer) : std::unexpected(answer.error());
    if (attributes && attributes->is_regular() && attributes->size > 0) self->size_ = *attributes->size;
    if (attributes) self->first_ = *attributes;
    self->ask_ahead();
  };
  handle_->session()->send({packet(Type::fstat, handle_->name()), std::move(answered)});
}

/// Sent right after the last reads, so that nobody has to wait for it.
void ReadAhead::look_again() {
  if (std::exchange(has_looked_again_, true)) return;
  auto answered = [weak = weak_from_this()](Result<Packet, Failure> answer) {
    auto self = weak.lock();
    if (!self) return;
    auto last = answer ? read_attributes(*answer) : std::unexpected(answer.error());
    if (last && self->first_)
      self->seen_->give(FileReader::Seen{*self->first_, *last});
    else
      self->seen_->give(std::unexpected(last ? Failure{Failure::Kind::unexpected} : last.error()));
  };
  handle_->session()->send(
      {.packet = packet(Type::fstat, handle_->name()), .answered = std::move(answered), .is_in_turn = true});
}

Task<Result<FileReader::Seen, Failure>> ReadAhead::seen(std::shared_ptr<ReadAhead> self) {
  // Covers a reader that stops before ask_ahead() has requested past the size. Needs watch()
  // first, which creates seen_.
  rt::asio::dispatch(self->handle_->session()->strand(), [self] { self->look_again(); });
  co_return co_await Seen::wait(self->seen_);
}

void ReadAhead::ask(uint64_t offset, uint32_t length) {
  auto answered = [weak = weak_from_this(), offset, length,
                   sent = Clock::now()](Result<Packet, Failure> answer) {
    auto self = weak.lock();
    if (!self) return;
    self->pace_.answered(length, Clock::now() - sent);
    self->answered(offset, length, answer ? read_data(*answer) : std::unexpected(answer.error()));
  };
  handle_->session()->send({.packet = packet(Type::read, handle_->name(), offset, length),
                            .answered = std::move(answered),
                            .content = length});
}

void ReadAhead::answered(uint64_t offset, uint32_t length, Result<Slice, Failure> data) {
  // Without this, an empty answer would make the code below request the same range again and
  // again.
  if (data && data->bytes.empty()) data = std::unexpected(Failure{Failure::Kind::unexpected});
  uint64_t end = offset + (data ? data->bytes.size() : 0);
  bool is_short = end < offset + length;
  // A short answer ends the file only at the known size. If 20000 of 32768 bytes arrive at offset
  // 0, the other 12768 are requested from 20000 on, and that answer decides whether the file ends
  // there.
  if (is_short && data && end != size_) {
    pace_.shorten_pieces();
    ask(end, uint32_t(offset + length - end));
    is_short = false;
  }

  std::lock_guard lock(guard_);
  if (data) arrived_.emplace(offset, std::move(*data));
  // Several requests may lie past the end, so the lowest offset wins, whatever the order of the
  // answers.
  if (is_short && end < stop_.offset)
    stop_ = {end, data ? Failure{Failure::Kind::status, {}, Status::eof} : std::move(data.error())};
  if (arrived_.contains(position_) || stop_.offset <= position_) arrival_.ring();
}

}  // namespace vostel::wire::sftp
