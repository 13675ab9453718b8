#pragma once

#include <map>

#include "wire/sftp/file.h"
#include "wire/sftp/pace.h"
#include "wire/sftp/session.h"

namespace vostel::wire::sftp {

/// Requests the next pieces of a file before its reader needs them, and puts the answers in order. The reader
/// gets what has arrived without switching to the strand.
class ReadAhead : public std::enable_shared_from_this<ReadAhead> {
 public:
  /// Asks the server for the file's size unless `size` is set.
  ReadAhead(std::shared_ptr<Handle> handle, uint64_t offset, std::optional<uint64_t> size = {});

  /// See FileReader.
  void watch() {
    seen_ = std::make_shared<Seen>();
    has_looked_ = false;
  }
  static Task<Result<size_t, Failure>> read(std::shared_ptr<ReadAhead> self, std::span<uint8_t> into);
  static Task<Result<FileReader::Seen, Failure>> seen(std::shared_ptr<ReadAhead> self);

 private:
  using Seen = Reply<Result<FileReader::Seen, Failure>>;
  static constexpr uint64_t unknown = UINT64_MAX;

  // For the reader's task.
  std::optional<Result<Slice, Failure>> next_piece();
  void post_ask_ahead();

  // On the strand.
  void ask_ahead();
  void ask(uint64_t offset, uint32_t length);
  void look();
  void look_again();
  void answered(uint64_t offset, uint32_t length, Result<Slice, Failure> data);

  std::shared_ptr<Handle> handle_;
  Slice current_;  ///< the unread rest of the current piece

  std::mutex guard_;   // guards the next three
  uint64_t position_;  ///< where the piece after `current_` begins
  std::map<uint64_t, Slice> arrived_;
  struct {
    uint64_t offset = unknown;
    Failure why{Failure::Kind::status, {}, Status::eof};
  } stop_;  ///< where the file ends or a request failed
  rt::Bell arrival_;

  // Used on the strand only.
  uint64_t asked_;  ///< the file has been requested up to here
  Pace pace_;
  uint64_t size_;
  bool has_looked_;  ///< or needn't, since the size is known
  bool has_looked_again_ = false;
  std::optional<Attributes> first_;
  std::shared_ptr<Seen> seen_;  ///< set if the file is being watched
};

}  // namespace vostel::wire::sftp
