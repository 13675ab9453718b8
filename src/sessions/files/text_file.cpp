/*
 * Reads text for the editor and saves it again. Reading goes piece by piece and stops as soon as
 * the content proves binary or too long; the encoding is checked at the end. Saving first finds
 * the file to replace, with its attributes, and then lets put_file() draw the new content from a
 * TextSource. If that fails, describe() logs the failed step and puts it into words.
 */
#include "sessions/files/text_file.h"

#include <cstring>

#include "base/log.h"
#include "base/text.h"
#include "sessions/files/listing.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

constexpr size_t piece_size = 64 * 1024;
constexpr size_t binary_window = 8 * 1024;  // a file with a zero among its first bytes counts as binary
constexpr size_t longest_text = 5 * 1024 * 1024;

/// Reads from a string.
class TextSource final : public Source {
 public:
  // Keeps only a view, so the string must outlive the source and stay unchanged. In
  // write_text_file() it is a parameter that lives until put_file() is done.
  explicit TextSource(const std::string& text) : rest_(as_bytes(text)) {}
  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    size_t count = std::min(into.size(), rest_.size());
    std::copy_n(rest_.begin(), count, into.begin());
    rest_ = rest_.subspan(count);
    // Becomes 0 once all was handed out, which is how a source tells its end.
    co_return count;
  }

 private:
  ByteView rest_;
};

SftpError describe(PutError error) {
  static constexpr std::pair<PutError::Step, std::string_view> words[] = {
      {PutError::Step::create, "Failed to create temp file: "},
      {PutError::Step::write, "Failed to write content: "},
      {PutError::Step::flush, "Failed to write content: "},
      {PutError::Step::check, "Failed to write content: "},
      {PutError::Step::close, "Failed to close temp file: "},
      {PutError::Step::move_aside, "Failed to move the original file aside: "},
      {PutError::Step::place, "Failed to rename temp file to target: "},
  };
  // Steps that aren't in the table get no words of their own, and the text is then just the
  // reason.
  auto known = std::ranges::find(words, error.step, &std::pair<PutError::Step, std::string_view>::first);
  auto text = std::string(known == std::end(words) ? "" : known->second) + error.cause.reason;
  log.error("[SFTP] write_file: {}", text);
  return {SftpError::Kind::io, std::move(text), SftpError(error.cause).told};
}

/// The file that a save replaces: its path with links resolved, and its attributes if it exists.
struct OldFile {
  std::string path;
  std::optional<Attributes> attributes;
};

Task<SftpResult<OldFile>> find_old_file(Files& files, std::string path, Links links) {
  // Looks at the link itself and not at its target. With Links::refuse it stays that way, and the
  // link is rejected below because it isn't a regular file.
  auto found = co_await files.lstat(path);
  if (links == Links::follow) CO_TRY(co_await follow_links(files, path, found));
  // If the host gives no permissions, the type is unknown and the file is let through.
  if (found && found->permissions && !found->is_regular())
    co_return invalid_input(std::string(not_a_file) + ": " + path);
  if (found) co_return OldFile{path, *found};
  // Without the old file's attributes, the right permissions for the new one are unknown.
  if (found.error().kind != FileFailure::Kind::absent) co_return std::unexpected(SftpError(found.error()));
  // Nothing is there yet, so the missing attributes tell put_file() that it replaces no file.
  co_return OldFile{path, {}};
}

}  // namespace

Task<SftpResult<std::string>> read_text_file(std::shared_ptr<Files> files, std::string path) {
  auto failed = [](std::string_view what, const FileFailure& why) {
    log.error("[SFTP] read_file: {}{}", what, why.reason);
    return io_error(what, why);
  };
  std::optional<uint64_t> size;
  // A failure here isn't reported. The file is then opened without a known size, and if that fails
  // too, its error has the reason.
  if (auto found = co_await files->stat(path)) {
    if (found->permissions && !found->is_regular()) co_return invalid_input(std::string(not_a_file));
    size = found->size;
  }
  auto file = co_await files->read(path, size);
  if (!file) co_return failed("Failed to open file: ", file.error());

  std::string text;
  Bytes piece(piece_size);
  while (true) {
    auto count = co_await (*file)->read(piece);
    if (!count) co_return failed("Failed to read chunk: ", count.error());
    if (*count == 0) break;
    // Limits the search to what is left of the first 8 KiB. With 5,000 bytes read and 10,000 more
    // in this piece, 3,192 are searched. Later pieces give 0, and the inner min() keeps the
    // unsigned subtraction from wrapping around.
    size_t looked_at = std::min(binary_window - std::min(binary_window, text.size()), *count);
    if (std::memchr(piece.data(), 0, looked_at))
      co_return invalid_input("File appears to be binary and cannot be edited as text.", ErrorKind::notText);
    // Counts what really arrives, as the size from stat() may be missing or out of date. Checking
    // before the piece is added keeps the text within the limit; exactly 5,242,880 bytes are
    // accepted.
    if (text.size() + *count > longest_text)
      co_return invalid_input("File exceeds the 5 MB size limit for the built-in editor.",
                              ErrorKind::notText);
    text += as_text(ByteView(piece).first(*count));
  }
  // Only the whole text can be checked, because a character may be split between two pieces.
  if (!is_utf8(as_bytes(text))) co_return invalid_input("File is not valid UTF-8 text.", ErrorKind::notText);
  log.debug("[SFTP] read_file: Successfully read {} ({} bytes)", path, text.size());
  co_return text;
}

Task<SftpResult<void>> write_text_file(std::shared_ptr<Files> files, std::string path, std::string content,
                                       FilePermissions permissions, Links links) {
  auto old = CO_TRY(co_await find_old_file(*files, std::move(path), links));
  // Changes the attributes that put_file() gets for the old file, so the given permissions take
  // the place of those found. For a new file `of_new` is used instead.
  if (old.attributes && permissions.of_old) old.attributes->permissions = *permissions.of_old;
  // Each call makes a source that starts at the beginning of the text. The lambda refers to
  // `content`, so put_file() has to be awaited before this function ends.
  auto open = [&]() -> Task<FileResult<std::unique_ptr<Source>>> {
    co_return std::make_unique<TextSource>(content);
  };
  auto done = co_await put_file(files,
                                {.content = open,
                                 .size = content.size(),
                                 .path = old.path,
                                 .sibling = sibling_of(old.path),
                                 .replaces = old.attributes,
                                 .permissions = permissions.of_new,
                                 .wait_for_name = true},
                                std::make_shared<Progress>());
  // Only failures of put_file() are logged here; those of find_old_file() have already returned
  // above.
  if (!done) co_return std::unexpected(describe(std::move(done.error())));
  log.debug("[SFTP] write_file: Successfully wrote {} ({} bytes)", old.path, content.size());
  co_return SftpResult<void>();
}

}  // namespace vostel::sessions
