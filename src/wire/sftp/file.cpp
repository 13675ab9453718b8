/*
 * Turns calls on an open file into requests to the server. Sequential reads go through a ReadAhead
 * and writes through a WriteBehind, both sharing the file's handle, while attribute calls and
 * read_at() send a single request through the handle's session. Since writes are answered later,
 * flush() and close() also settle them, and report a failed write ahead of their own result.
 */
#include "wire/sftp/file.h"

#include "wire/sftp/read_ahead.h"
#include "wire/sftp/write_behind.h"

namespace vostel::wire::sftp {

Task<Result<Attributes, Failure>> File::stat() const {
  return ask(handle_->session(), {packet(Type::fstat, handle_->name())}, read_attributes);
}

Task<Result<void, Failure>> File::set_stat(Attributes changes) const {
  return ask(handle_->session(), {packet(Type::fsetstat, handle_->name(), changes)}, read_ok);
}

// Uses `handle_` for the ReadAhead because `handle` has already been moved into the base class and
// is empty.
FileReader::FileReader(std::shared_ptr<Handle> handle, std::optional<uint64_t> size, uint64_t begin)
    : File(std::move(handle)), ahead_(std::make_shared<ReadAhead>(handle_, begin, size)) {}

// Starts over with a new ReadAhead, which knows neither the file's size nor an earlier watch().
void FileReader::seek(uint64_t offset) { ahead_ = std::make_shared<ReadAhead>(handle_, offset); }

void FileReader::watch() { ahead_->watch(); }

Task<Result<FileReader::Seen, Failure>> FileReader::seen() { return ReadAhead::seen(ahead_); }

Task<Result<size_t, Failure>> FileReader::read(std::span<uint8_t> into) {
  return ReadAhead::read(ahead_, into);
}

// The data may be shorter than `length`. At the end of the file read_data turns the server's eof
// status into a failure, where read() returns 0.
Task<Result<Bytes, Failure>> FileReader::read_at(uint64_t offset, uint32_t length) const {
  auto data = CO_TRY(co_await ask(
      handle_->session(),
      {.packet = packet(Type::read, handle_->name(), offset, length), .answered = {}, .content = length},
      read_data));
  co_return Bytes(data.bytes.begin(), data.bytes.end());
}

FileWriter::FileWriter(std::shared_ptr<Handle> handle, bool in_turn)
    : File(std::move(handle)), behind_(std::make_shared<WriteBehind>(handle_, in_turn)) {}

Task<Result<void, Failure>> FileWriter::write(ByteView bytes) { return WriteBehind::write(behind_, bytes); }

uint64_t FileWriter::written() const { return behind_->written(); }

bool FileWriter::can_read_back() const { return can_flush(); }

bool FileWriter::can_flush() const { return handle_->session()->offer().fsync; }

// The header has its own number and doesn't include pace.h; this stops the build if the two drift
// apart.
static_assert(FileWriter::most_unanswered == Pace::largest_window);
// `end` is passed as the file's size and `begin` as the place to start.
FileReader FileWriter::read_back(uint64_t begin, uint64_t end) const {
  return FileReader(handle_, end, begin);
}

Task<Result<void, Failure>> FileWriter::settle() { return WriteBehind::settle(behind_); }

Task<Result<void, Failure>> FileWriter::flush() {
  auto handle = handle_;
  // Stays a success if the server has no fsync; flush() then does the same as settle().
  Result<void, Failure> flushed;
  // A server carries out the requests for a file in order, so this one needn't wait for the writes' answers.
  if (handle->session()->offer().fsync)
    flushed = co_await ask(handle->session(),
                           {.packet = packet(Type::extended, "fsync@openssh.com", handle->name()),
                            .is_sync = true,
                            .is_in_turn = true},
                           read_ok);
  // Runs even after a failed fsync, so that no write is left unanswered. A refused write is
  // reported first, because the fsync may succeed without it.
  auto settled = co_await WriteBehind::settle(behind_);
  co_return settled ? flushed : settled;
}

Task<Result<void, Failure>> FileWriter::close() {
  // After the wait only this copy is used, not the writer's member.
  auto handle = handle_;
  auto settled = co_await WriteBehind::settle(behind_);
  // The handle is closed even if a write failed, or it would stay open on the server.
  auto closed = co_await handle->close();
  co_return settled ? closed : settled;
}

}  // namespace vostel::wire::sftp
