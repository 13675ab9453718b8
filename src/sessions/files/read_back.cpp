/*
 * Computes an upload's checksum by reading the file back while it is still being sent. grown() and
 * finish() raise the limit up to which the file may be read, and follow(), a coroutine started by
 * the constructor, reads up to it and feeds the checksum. They share one State and wake each other
 * through `changed`. follow() holds the State itself, so it can end after the ReadBack is gone.
 */
#include "sessions/files/read_back.h"

#include "sessions/files/checksum.h"

namespace vostel::sessions {
namespace {

constexpr uint64_t longest_piece = 128 * 1024;
constexpr uint64_t worth_reading = 16 << 20;  // each part costs a round trip before its first bytes arrive

}  // namespace

struct ReadBack::State {
  State(const rt::Executor& strand, wire::sftp::FileWriter file) : file(std::move(file)), changed(strand) {}
  wire::sftp::FileWriter file;
  uint64_t answered = 0;  ///< the host has written the file up to here
  bool is_whole = false;  ///< `answered` is the end of the file
  bool abandoned = false, over = false;
  std::optional<crypto::Digest> found;
  rt::Signal changed;
};

ReadBack::ReadBack(const rt::Executor& strand, wire::sftp::FileWriter file)
    : state_(std::make_shared<State>(strand, std::move(file))) {
  rt::spawn(strand, follow(state_));
}

ReadBack::~ReadBack() {
  state_->abandoned = true;
  state_->changed.notify_all();
}

void ReadBack::grown(uint64_t size) {
  // Up to `most_unanswered` bytes may still be on their way, so only what lies before them counts;
  // a smaller size gives 0. `size` must not shrink, or the unsigned difference below wraps around.
  uint64_t answered = size - std::min(size, wire::sftp::FileWriter::most_unanswered);
  if (answered - state_->answered < worth_reading) return;
  state_->answered = answered;
  state_->changed.notify_all();
}

Task<> ReadBack::follow(std::shared_ptr<State> state) {
  Checksum checksum;
  Bytes buffer(longest_piece);
  uint64_t read = 0;
  while (!state->abandoned && !(state->is_whole && read == state->answered)) {
    if (read == state->answered) {
      co_await state->changed.wait();
      continue;
    }
    uint64_t end = state->answered;
    auto part = state->file.read_back(read, end);
    while (read < end && !state->abandoned) {
      auto count = co_await part.read(std::span(buffer).first(std::min(longest_piece, end - read)));
      // A failure or an early end leaves `found` empty, and finish() then returns nothing.
      if (!count || *count == 0) state->abandoned = true;
      if (state->abandoned) break;
      checksum.add(ByteView(buffer).first(*count));
      read += *count;
      state->changed.notify_all();
    }
  }
  if (!state->abandoned) state->found = checksum.finish();
  state->over = true;
  state->file = {};
  state->changed.notify_all();
}

Task<std::optional<crypto::Digest>> ReadBack::finish(Progress& progress) {
  // Once over, `file` has been reset and can't tell the size any more.
  if (!state_->over) state_->answered = state_->file.written();
  state_->is_whole = true;
  state_->changed.notify_all();
  while (!state_->over) {
    co_await state_->changed.wait();
    ++progress.signs_of_life;
  }
  co_return state_->found;
}

}  // namespace vostel::sessions
