#pragma once

#include <map>

#include "wire/sftp/pace.h"
#include "wire/sftp/session.h"

namespace vostel::wire::sftp {

/// Asks for the next pieces of a file before its reader does, and puts the answers in order. The reader takes
/// what has arrived without a detour over the strand.
class ReadAhead : public std::enable_shared_from_this<ReadAhead> {
 public:
  /// Asks the server for the file's size unless it's told.
  ReadAhead(std::shared_ptr<Handle> handle, uint64_t offset, std::optional<uint64_t> size = {});

  static Task<Result<size_t, Failure>> read(std::shared_ptr<ReadAhead> self, std::span<uint8_t> into);

 private:
  static constexpr uint64_t unknown = UINT64_MAX;

  // For the reader's task.
  std::optional<Result<Slice, Failure>> next_piece();
  void post_ask_ahead();

  // On the strand.
  void ask_ahead();
  void ask(uint64_t offset, uint32_t length);
  void ask_size();
  void answered(uint64_t offset, uint32_t length, Result<Slice, Failure> data);

  std::shared_ptr<Handle> handle_;
  Slice current_;  ///< what is left of the piece that the reader has begun

  std::mutex guard_;   // over the next three
  uint64_t position_;  ///< where the piece after `current_` begins
  std::map<uint64_t, Slice> arrived_;
  struct {
    uint64_t offset = unknown;
    Failure why{Failure::Kind::status, {}, Status::eof};
  } stop_;  ///< where the file ends or a request failed
  Bell arrival_;

  // Used on the strand only.
  uint64_t asked_;  ///< up to where the file has been asked for
  Pace pace_;
  uint64_t size_;
  bool knows_size_;  ///< or has asked for it
};

}  // namespace vostel::wire::sftp
