#pragma once

#include <functional>
#include <memory>
#include <span>

#include "crypto/hash.h"
#include "rt/task.h"
#include "sessions/files/progress.h"
#include "wire/sftp/attributes.h"

namespace vostel::sessions {

using wire::sftp::Attributes;
using wire::sftp::Entry;

/// Why something couldn't be done with a file.
struct FileFailure {
  enum class Kind {
    absent,       ///< there is no such file
    refused,      ///< the user may not do that there
    unsupported,  ///< this side can't do that at all
    too_large,    ///< a folder with more entries than anybody should be shown
    timed_out,    ///< the host stopped responding
    unexplained,  ///< a server found no better word than "Failure"
    other,
  };
  Kind kind;
  std::string reason;  ///< in the system's or the server's own words

  /// Whether another way to the same end may be open.
  bool is_refusal() const { return kind == Kind::refused || kind == Kind::unsupported; }
};
template <class T>
using FileResult = std::expected<T, FileFailure>;

/// Why nothing but files is copied: to open a pipe waits for whoever may never come.
inline constexpr std::string_view not_a_file = "Not a regular file";

/// A file that is read from front to back.
class Source {
 public:
  virtual ~Source() = default;
  /// Gives how many bytes came; 0 at the end.
  virtual Task<FileResult<size_t>> read(std::span<uint8_t> into) = 0;
};

/// A file that is written from front to back. Dropping it closes it.
class Sink {
 public:
  virtual ~Sink() = default;
  /// Takes the bytes over. What goes wrong with them may be told by a later call.
  virtual Task<FileResult<void>> write(ByteView bytes) = 0;
  /// Changes only what is set.
  virtual Task<FileResult<void>> set_attributes(Attributes changes) = 0;
  /// Ends when everything is written, and on the disk as far as this side can tell.
  virtual Task<FileResult<void>> flush() = 0;
  /// Whether the file holds what has this checksum.
  virtual Task<FileResult<bool>> holds(crypto::Digest sha256, Progress& progress) = 0;
  virtual Task<FileResult<void>> close() = 0;
};

/// The files of one side: this computer's, or a host's. Everything that works with files works with these, so
/// it is the same in both directions.
///
/// Paths are bytes. Every call runs on a file_strand(): those to this computer's files block there.
class Files {
 public:
  virtual ~Files() = default;

  virtual Task<FileResult<Attributes>> stat(std::string path) = 0;   ///< follows links
  virtual Task<FileResult<Attributes>> lstat(std::string path) = 0;  ///< does not
  virtual Task<FileResult<void>> set_attributes(std::string path, Attributes changes) = 0;
  virtual Task<FileResult<std::string>> real_path(std::string path) = 0;
  /// Where a link says that it leads.
  virtual Task<FileResult<std::string>> read_link(std::string path) = 0;

  /// All entries but "." and "..", in no order. Links are told as links.
  virtual Task<FileResult<std::vector<Entry>>> list(std::string folder) = 0;
  virtual Task<FileResult<void>> make_folder(std::string path, Attributes attributes) = 0;
  virtual Task<FileResult<void>> remove_folder(std::string path) = 0;

  virtual Task<FileResult<void>> remove(std::string path) = 0;
  /// Removes a file without word of how it went; for destructors.
  virtual void discard(const std::string& path) = 0;

  /// Fails when there is something at `to`.
  virtual Task<FileResult<void>> rename(std::string from, std::string to) = 0;
  /// Puts `from` in the place of the file at `to`, which is never missing meanwhile.
  virtual Task<FileResult<void>> replace(std::string from, std::string to) = 0;

  /// `size` is what is known of it, and may be wrong.
  virtual Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) = 0;
  /// Makes a file; fails when there is one. `size` is how large it will get.
  virtual Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                         std::optional<uint64_t> size) = 0;
  /// Empties a file to write it anew.
  virtual Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path) = 0;
};

/// Finds the files of a session by its id.
using FilesOf = std::function<std::shared_ptr<Files>(const std::string& session_id)>;

/// A strand for work with files: it may block. What runs on one never runs at the same time.
rt::Executor file_strand();

}  // namespace vostel::sessions
