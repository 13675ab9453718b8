#pragma once

#include <memory>

#include "base/bytes.h"
#include "rt/task.h"
#include "wire/sftp/attributes.h"
#include "wire/sftp/failure.h"

namespace vostel::wire::sftp {

class Handle;
class ReadAhead;
class WriteBehind;

/// An open file. Dropping it closes the file.
class File {
 public:
  Task<Result<Attributes, Failure>> stat() const;
  /// Changes only what is set.
  Task<Result<void, Failure>> set_stat(Attributes changes) const;

 protected:
  File() = default;
  explicit File(std::shared_ptr<Handle> handle) : handle_(std::move(handle)) {}
  std::shared_ptr<Handle> handle_;
};

/// Reads a file from front to back. From the first read on, it requests the following bytes in advance: as
/// many as the network carries in a moment, at most 4 MiB. Only one task at a time may use it.
class FileReader : public File {
 public:
  FileReader() = default;  ///< no file; a place to move one to

  /// Waits for bytes and returns their number; 0 at the end of the file.
  Task<Result<size_t, Failure>> read(std::span<uint8_t> into);

  /// Reads at most this many bytes from another place, which doesn't change where the next read() begins.
  Task<Result<Bytes, Failure>> read_at(uint64_t offset, uint32_t length) const;

  /// A file's attributes before the first read, and after the last.
  struct Seen {
    Attributes first, last;
  };
  /// Lets the server report them together with the first and the last bytes, which takes no further time.
  /// Call it before the first read.
  void watch();
  /// Call this at the end of a file that is being watched.
  Task<Result<Seen, Failure>> seen();

  /// The next read begins this many bytes from the start.
  void seek(uint64_t offset);

 private:
  friend class Client;
  friend class FileWriter;
  FileReader(std::shared_ptr<Handle> handle, std::optional<uint64_t> size, uint64_t begin = 0);
  std::shared_ptr<ReadAhead> ahead_;
};

/// Writes a file from front to back. Only one task at a time may use it.
class FileWriter : public File {
 public:
  FileWriter() = default;  ///< no file; a place to move one to

  /// Copies the bytes and sends them. Waits only while more bytes are unanswered than the network carries in
  /// a moment, at most 4 MiB. If the server refuses a write later, all calls after that fail with its answer.
  Task<Result<void, Failure>> write(ByteView bytes);

  /// How many bytes write() has accepted.
  uint64_t written() const;

  /// The most bytes that may be unanswered. The server has written everything before them.
  static constexpr uint64_t most_unanswered = 4 * 1024 * 1024;

  /// Whether read_back() may be called. Some servers, such as those of Go's sftp package, take a read from a
  /// file that is open for writing for a write of zeros. They don't offer fsync.
  bool can_read_back() const;
  /// Reads a part of what has been written so far. Only for a file that was opened with Write::create.
  FileReader read_back(uint64_t begin, uint64_t end) const;

  /// Waits until every write has been answered.
  Task<Result<void, Failure>> settle();

  /// Waits until every write has been answered and, if the server supports fsync, the file is on its disk.
  /// Takes no more round trips than settle().
  Task<Result<void, Failure>> flush();
  bool can_flush() const;  ///< whether the server supports fsync

  /// Waits until every write has been answered and the file is closed. Call nothing else afterwards.
  Task<Result<void, Failure>> close();

 private:
  friend class Client;
  FileWriter(std::shared_ptr<Handle> handle, bool in_turn);
  std::shared_ptr<WriteBehind> behind_;
};

}  // namespace vostel::wire::sftp
