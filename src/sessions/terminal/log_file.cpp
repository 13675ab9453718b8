/*
 * Writes a session's output to disk as a chain of files and makes their names from the session's
 * label. LogFile::create starts the first part; write gathers small pieces in a buffer, which
 * flush passes to write_out. A new part can begin in two places: in write, when the size limit
 * would be passed, and in write_out, when the current file has been deleted. The caller must flush
 * before it closes the log, since close leaves the buffer alone.
 */
#include "sessions/terminal/log_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>

#include "base/log.h"
#include "base/text.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::session_log::writer"};

constexpr size_t longest_label = 80;
constexpr size_t buffer_size = 8192;
constexpr int names_per_stem = 1000;

// Joins letters with their combining marks (NFC), so "e" followed by U+0301 becomes one "é".
// Otherwise the mark, which is not alphabetic, would turn into "_" in the name. If the conversion
// fails, the text is used as it came.
std::string composed(std::string_view text) {
  std::string result;
  UErrorCode status = U_ZERO_ERROR;
  icu::StringByteSink<std::string> sink(&result);
  icu::Normalizer2::getNFCInstance(status)->normalizeUTF8(
      0, icu::StringPiece(text.data(), int32_t(text.size())), sink, nullptr, status);
  return U_SUCCESS(status) ? result : std::string(text);
}

bool may_stand_in_name(UChar32 character) {
  return character == '-' || character == '.' || u_hasBinaryProperty(character, UCHAR_ALPHABETIC) ||
         (U_GET_GC_MASK(character) & U_GC_N_MASK);
}

/// Whether some systems reserve this name for a device. Logs may be copied there.
bool is_device_name(std::string_view name) {
  std::string lower(name);
  std::ranges::transform(lower, lower.begin(), ascii_lower);
  for (std::string_view device : {"con", "prn", "aux", "nul"})
    if (lower == device) return true;
  if (!lower.starts_with("com") && !lower.starts_with("lpt")) return false;
  // The superscript digits take two bytes each in UTF-8, so they are compared as strings. "com1"
  // is reserved, while "com10" has two digits and is not.
  std::string_view number = std::string_view(lower).substr(3);
  return (number.size() == 1 && number[0] >= '0' && number[0] <= '9') || number == "¹" || number == "²" ||
         number == "³";
}

Result<void> check_free_space(const fs::path& folder, uint64_t least) {
  struct statvfs disk;
  if (::statvfs(folder.c_str(), &disk) != 0) {
    // Unknown free space doesn't stop the log. If the disk is really full, the write itself
    // reports it.
    log.warn("[SessionLog] Free space not known: {}", std::strerror(errno));
    return {};
  }
  uint64_t free = uint64_t{disk.f_bavail} * disk.f_frsize;
  if (free >= least) return {};
  return fail("Less than 1 GB is free on the disk of the folder for session logs, so its log ends here.",
              fmt::format("{} bytes free", free));
}

}  // namespace

Error log_io_error(int error_number) {
  std::string reason = std::strerror(error_number);
  switch (error_number) {
    case ENOENT:
      return {"The folder for session logs is gone.", reason};
    case EACCES:
    case EPERM:
      return {"vostel may not write to the folder for session logs.", reason};
    case ENOSPC:
      return {"The disk is full.", reason};
    default:
      return {"Writing the session log failed: " + reason, reason};
  }
}

std::string log_file_stem(std::string_view label, const std::tm& local_time) {
  std::string text = composed(label), name;
  for (int32_t at = 0, size = int32_t(text.size()); at < size;) {
    int32_t begin = at;
    UChar32 character;
    // U8_NEXT moves "at" past one character and yields a negative value for invalid bytes, which
    // then count as unwanted. A run of unwanted characters becomes a single "_", so both "a / b"
    // and "a__b" give "a_b".
    U8_NEXT(text.data(), at, size, character);
    if (character >= 0 && may_stand_in_name(character))
      name.append(text, size_t(begin), size_t(at - begin));
    else if (!name.ends_with('_'))
      name += '_';
  }
  name.erase(0, std::min(name.find_first_not_of("-._"), name.size()));
  if (name.size() > longest_label) {
    // The limit counts bytes. If a character takes bytes 79 and 80, the loop steps back to 79 and
    // the whole character is dropped.
    size_t end = longest_label;
    while ((name[end] & 0xC0) == 0x80) --end;  // don't split a character
    name.resize(end);
  }
  // The cut above can leave "_" or "." at the end. For an empty name the search returns npos, and
  // npos + 1 is 0, so the name stays empty and gets its substitute below.
  name.resize(name.find_last_not_of("_.") + 1);
  if (name.empty()) name = "session";
  // A reserved name counts up to the first dot, so "con.web" becomes "con_web". Without a dot
  // there is nothing to do, because the "_" and the time that follow already make the name a
  // different one.
  if (size_t dot = name.find('.'); dot != name.npos && is_device_name(name.substr(0, dot))) name[dot] = '_';

  std::array<char, 32> time;
  return name + "_" +
         std::string(time.data(), std::strftime(time.data(), time.size(), "%Y-%m-%d_%H%M%S", &local_time));
}

OwnerOnlyError::operator Error() const {
  if (error_number != 0) return log_io_error(error_number);
  return {
      "The folder for session logs can no longer keep logs private to you, so this session is not logged. "
      "Choose the folder again in Settings › Terminal.",
      "the folder cannot keep the log private"};
}

Result<OwnerOnlyFile, OwnerOnlyError> create_owner_only_file(const fs::path& path, bool allow_unprotected) {
  // O_EXCL makes the call fail if the name is taken, even by a link, so a log never goes into a
  // file that was there before.
  OwnerOnlyFile created{
      Descriptor(::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_EXCL | O_CLOEXEC, 0600)), false};
  if (created.file < 0) return std::unexpected(OwnerOnlyError{errno});
  // Some file systems ignore permissions, so check those that the file has got.
  struct stat status;
  // Private means owned by this user with no permission bits for group or others. A file that
  // shows mode 0755 leaves 055 after the mask and is not private; nor is one whose status can't be
  // read.
  created.is_private =
      ::fstat(created.file, &status) == 0 && status.st_uid == ::geteuid() && (status.st_mode & 077) == 0;
  if (created.is_private || allow_unprotected) return created;
  ::unlink(path.c_str());
  return std::unexpected(OwnerOnlyError{0});
}

Result<LogFile> LogFile::create(fs::path folder, const std::string& stem, bool allow_unprotected,
                                LogLimits limits) {
  LogFile file(std::move(folder), allow_unprotected, limits);
  // Later parts build on the name that was really free: if "web" was taken, the log is "web-2" and
  // continues in "web-2_part2".
  file.name_ = TRY(file.begin_part(stem));
  return file;
}

Result<std::string> LogFile::begin_part(const std::string& stem) {
  TRY(check_free_space(folder_, limits_.free_space));
  for (int attempt = 1; attempt <= names_per_stem; ++attempt) {
    std::string name = attempt == 1 ? stem : fmt::format("{}-{}", stem, attempt);
    fs::path path = folder_ / (name + ".log");
    auto created = create_owner_only_file(path, allow_unprotected_);
    // Only a taken name leads to another try, from "web" through "web-2" up to "web-1000". Any
    // other error would be the same for the next name.
    if (!created && created.error().error_number == EEXIST) continue;
    if (!created) return std::unexpected(Error(created.error()));
    if (!created->is_private)
      log.warn(
          "[SessionLog] The chosen folder's file system keeps no permissions; the log is written anyway");
    // The members change only once the new file exists, so after a failure path_ still names the
    // previous part.
    file_ = std::move(created->file);
    path_ = std::move(path);
    size_ = 0;
    return name;
  }
  constexpr std::string_view reason = "every name for this session's log is taken";
  return fail(fmt::format("Writing the session log failed: {}", reason), std::string(reason));
}

Result<void> LogFile::begin_next_part() {
  TRY(close());
  TRY(begin_part(fmt::format("{}_part{}", name_, ++part_)));
  return {};
}

Result<void> LogFile::write(ByteView bytes) {
  if (buffer_.size() + bytes.size() > buffer_size) TRY(flush());
  uint64_t size = size_ + buffer_.size();
  // An empty part takes a piece of any size; otherwise a piece larger than the limit could never
  // be written. With the default limit, a part of 49,999,900 bytes that gets 200 more makes the
  // log continue in the next part.
  if (size > 0 && size + bytes.size() > limits_.part_size) {
    // The buffered bytes come before this piece, so they must reach the old part before the file
    // changes.
    TRY(flush());
    TRY(begin_next_part());
  }
  // The buffer is empty here, because a piece this large made the first check flush whatever was
  // in it. Writing directly therefore keeps the order.
  if (bytes.size() >= buffer_size) return write_out(bytes);
  append(buffer_, bytes);
  return {};
}

Result<void> LogFile::flush() {
  auto written = write_out(buffer_);
  // The buffer is cleared even after a failure, so a later flush can't write some bytes twice.
  buffer_.clear();
  return written;
}

Result<void> LogFile::write_out(ByteView bytes) {
  if (bytes.empty()) return {};
  // Programs that compress logs, or move them to another disk, delete a file after they have copied it.
  struct stat status;
  // A link count of 0 means that the open file has no name left, and bytes written to it would
  // vanish when it is closed.
  if (::fstat(file_, &status) == 0 && status.st_nlink == 0) TRY(begin_next_part());
  if (!write_all(file_, bytes)) return std::unexpected(log_io_error(errno));
  size_ += bytes.size();
  return {};
}

Result<void> LogFile::close() {
  // On Linux an interrupted close has still released the descriptor, so it counts as done.
  if (file_.close() == 0 || errno == EINTR) return {};
  return std::unexpected(log_io_error(errno));
}

void LogFile::remove_if_empty() {
  struct stat status;
  if (::lstat(path_.c_str(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size != 0) return;
  if (::unlink(path_.c_str()) != 0) log.warn("[SessionLog] Empty log not removed: {}", std::strerror(errno));
}

}  // namespace vostel::sessions
