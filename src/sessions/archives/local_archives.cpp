#include "sessions/archives/local_archives.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unicode/utf8.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "base/file.h"
#include "sessions/archives/working_folder.h"
#include "sessions/files/local_files.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

constexpr size_t piece_size = 128 * 1024;
/// The most bytes that a listing may take.
constexpr size_t most_listed = 16 * 1024 * 1024;

using Handle = std::unique_ptr<archive, int (*)(archive*)>;

std::unexpected<SftpError> system_error(const std::string& path) {
  return io_error(fmt::format("{}: {}", strerror(errno), path));
}

std::unexpected<SftpError> error_of(const Handle& handle, std::string_view path = {}) {
  const char* why = archive_error_string(handle.get());
  std::string text = why ? why : "The archive could not be read";
  int code = archive_errno(handle.get());
  bool is_from_library = code <= 0 || code == EILSEQ || code == EINVAL;
  if (!is_from_library) text += fmt::format(": {}", strerror(code));
  return io_error(path.empty() ? text : fmt::format("{}: {}", text, path));
}

/// Whether a call succeeded, perhaps with a warning, such as for a name in another encoding.
bool worked(int result) { return result >= ARCHIVE_WARN; }

/// Opens a folder, so that it stays the same one even if its path is moved or replaced.
SftpResult<Descriptor> open_folder(const std::string& path, int flags = 0) {
  Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags));
  if (folder < 0) return system_error(path);
  return folder;
}

/// Runs `work` with this folder as the working folder.
template <class Work, class Done = std::invoke_result_t<Work>>
Done in_folder(const Descriptor& folder, Work work, const char* locale = utf8_locale) {
  Done done;
  auto ran = run_in_folder(folder, [&] { done = work(); }, locale);
  if (!ran) return io_error(std::move(ran.error().text));
  return done;
}

std::unexpected<SftpError> quitting() { return io_error("vostel is quitting"); }

// Packing

Handle new_writer(ArchiveFormat format) {
  Handle writer(archive_write_new(), archive_write_free);
  if (format == ArchiveFormat::zip) {
    archive_write_set_format_zip(writer.get());
  } else {
    archive_write_set_format_gnutar(writer.get());  // keeps names as the bytes that they are
    archive_write_add_filter_gzip(writer.get());
  }
  return writer;
}

/// Names in a ZIP file must be text. Writes other bytes as "\xff", as the archives created on hosts do.
std::string zip_name(const std::string& path) {
  std::string name;
  for (size_t at = 0; at < path.size();) {
    size_t begin = at;
    UChar32 character;
    U8_NEXT(path.data(), at, path.size(), character);
    if (character < 0) at = begin + 1;
    name += character < 0 ? fmt::format("\\x{:02x}", uint8_t(path[begin])) : path.substr(begin, at - begin);
  }
  // In a name without a slash, many programs take a backslash for one.
  bool has_only_backslash = name.contains('\\') && !name.contains('/');
  return has_only_backslash ? "./" + name : name;
}

/// Adds an entry of the working folder, and then everything in it: other programs set a folder's permissions
/// as soon as they find an entry that isn't in it. `rights` keeps only the permissions that all of them have.
SftpResult<void> add_tree(const Handle& writer, const std::string& path, mode_t& rights,
                          const std::stop_token& stop) {
  struct stat found;
  if (lstat(path.c_str(), &found)) return system_error(path);
  Descriptor file(-1);
  if (S_ISREG(found.st_mode)) {
    file = Descriptor(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file < 0 || fstat(file, &found)) return system_error(path);
  } else {
    found.st_size = 0;
  }
  bool is_folder = S_ISDIR(found.st_mode), is_link = S_ISLNK(found.st_mode);
  if (file < 0 && !is_folder && !is_link) return {};

  std::error_code error;
  std::unique_ptr<archive_entry, void (*)(archive_entry*)> entry(archive_entry_new(), archive_entry_free);
  archive_entry_copy_stat(entry.get(), &found);
  bool is_zip = archive_format(writer.get()) == ARCHIVE_FORMAT_ZIP;
  archive_entry_set_pathname(entry.get(), (is_zip ? zip_name(path) : path).c_str());
  if (is_link) archive_entry_set_symlink(entry.get(), fs::read_symlink(path, error).c_str());
  if (!worked(archive_write_header(writer.get(), entry.get()))) return error_of(writer, path);
  if (!is_link) rights &= found.st_mode;

  std::vector<char> piece(std::min(piece_size, size_t(found.st_size)));
  for (auto left = size_t(found.st_size); left > 0;) {
    if (stop.stop_requested()) return quitting();
    ssize_t count = read(file, piece.data(), std::min(piece.size(), left));
    if (count < 0) return system_error(path);
    if (count == 0) return io_error("The file became shorter while it was being archived: " + path);
    if (archive_write_data(writer.get(), piece.data(), size_t(count)) < 0) return error_of(writer, path);
    left -= size_t(count);
  }
  if (is_folder)
    for (fs::directory_iterator inside(path, error), end; !error && inside != end; inside.increment(error))
      TRY(add_tree(writer, inside->path(), rights, stop));
  if (error) return io_error(fmt::format("{}: {}", error.message(), path));
  return {};
}

// Unpacking

/// Decompresses gzip for the library, which wouldn't notice damaged content.
struct Gzip {
  std::unique_ptr<gzFile_s, int (*)(gzFile)> file{nullptr, gzclose};
  std::vector<char> piece;
};

la_ssize_t read_gzip(archive* reader, void* source, const void** piece) {
  auto& gzip = *static_cast<Gzip*>(source);
  *piece = gzip.piece.data();
  int count = gzread(gzip.file.get(), gzip.piece.data(), unsigned(gzip.piece.size()));
  int error = Z_OK;  // also set when the file ends too early
  if (count <= 0) gzerror(gzip.file.get(), &error);
  if (error == Z_OK) return count;
  archive_set_error(reader, error == Z_ERRNO ? errno : EILSEQ, "The archive is damaged");
  return -1;
}

struct Reader {
  Descriptor file;
  const char* locale;  ///< in which names must be read
  std::unique_ptr<Gzip> gzip = {};
  Handle archive{archive_read_new(), archive_read_free};
};

SftpResult<Reader> open_archive(const std::string& path) {
  // In a UTF-8 locale, the library changes how accents are stored, so that two names may become one. In this
  // one, it can't convert names, and leaves those in TAR archives as they are.
  auto* locale = TRY(archive_kind(path)).packing == Packing::zip ? utf8_locale : "C";
  Reader reader{Descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)), locale};
  if (reader.file < 0) return system_error(path);
  auto* archive = reader.archive.get();
  archive_read_support_format_tar(archive);
  archive_read_support_format_zip(archive);
  archive_read_support_filter_bzip2(archive);
  archive_read_support_filter_xz(archive);
  char magic[2] = {};
  if (pread(reader.file, magic, 2, 0) == 2 && std::string_view(magic, 2) == "\x1f\x8b") {
    reader.gzip = std::make_unique<Gzip>();
    reader.gzip->file.reset(gzdopen(dup(reader.file), "r"));
    reader.gzip->piece.resize(piece_size);
    if (!reader.gzip->file) return system_error(path);
  }
  return reader;
}

/// Calls `take(entry)` for each member. Must run within in_folder(), in the reader's locale.
template <class Take>
SftpResult<void> read_members(const Reader& reader, Take take) {
  auto* archive = reader.archive.get();
  int opened = reader.gzip ? archive_read_open(archive, reader.gzip.get(), nullptr, read_gzip, nullptr)
                           : archive_read_open_fd(archive, reader.file, piece_size);
  if (!worked(opened)) return error_of(reader.archive);
  // The library unpacks up to 25 layers, so a few kilobytes could keep it busy for hours.
  int most_filters = reader.gzip ? 1 : 2;  // the last one reads the file itself
  if (archive_filter_count(archive) > most_filters)
    return io_error("The archive is compressed more than once.");
  archive_entry* entry;
  while (true) {
    int next = archive_read_next_header(archive, &entry);
    if (next == ARCHIVE_EOF) return {};
    if (!worked(next)) return error_of(reader.archive);
    if (!archive_entry_pathname(entry)) return io_error("The archive contains an entry without a name");
    TRY(take(entry));
  }
}

/// Extracts into the working folder, which is new. Devices, pipes and sockets are left out.
SftpResult<void> unpack_here(const Reader& reader, const std::stop_token& stop) {
  Handle disk(archive_write_disk_new(), archive_write_free);
  archive_write_disk_set_options(disk.get(), ARCHIVE_EXTRACT_TIME | ARCHIVE_EXTRACT_SECURE_SYMLINKS |
                                                 ARCHIVE_EXTRACT_SECURE_NODOTDOT |
                                                 ARCHIVE_EXTRACT_SECURE_NOABSOLUTEPATHS);
  std::vector<char> piece(piece_size);
  std::set<std::string> names, left_out;
  auto unpack_member = [&](archive_entry* entry) -> SftpResult<void> {
    std::string path = archive_entry_pathname(entry);
    if (path.starts_with('/') || has_name(path, ".."))
      return io_error("Archive contains an unsafe path (absolute or with '..').");
    auto type = archive_entry_filetype(entry);
    const char* linked = archive_entry_hardlink(entry);
    bool is_special = type != AE_IFREG && type != AE_IFDIR && type != AE_IFLNK;
    if (linked ? left_out.contains(linked) : is_special) {
      left_out.insert(path);
      return {};
    }
    // Overwrites only what was appended to the archive again. The disk may not tell cases apart, and the
    // library changes how accents are stored in a ZIP archive's names.
    bool is_changed = archive_format(reader.archive.get()) == ARCHIVE_FORMAT_ZIP &&
                      std::ranges::any_of(path, [](char c) { return uint8_t(c) >= 0x80; });
    bool is_known = !names.insert(path).second && !is_changed;
    struct stat found;
    if (!is_known && lstat(path.c_str(), &found) == 0 && !(S_ISDIR(found.st_mode) && type == AE_IFDIR)) {
      auto is_there = [&](const std::string& name) {
        struct stat other;
        return name != path && lstat(name.c_str(), &other) == 0 && other.st_ino == found.st_ino;
      };
      auto first = std::ranges::find_if(names, is_there);
      if (first != names.end()) path = *first + ", " + path;
      return io_error("Archive contains files whose names look the same on this disk: " + path);
    }

    if (!worked(archive_write_header(disk.get(), entry))) return error_of(disk, path);
    while (la_ssize_t count = archive_read_data(reader.archive.get(), piece.data(), piece.size())) {
      if (stop.stop_requested()) return quitting();
      if (count < 0) return error_of(reader.archive, path);
      if (archive_write_data(disk.get(), piece.data(), size_t(count)) < 0) return error_of(disk, path);
    }
    if (!worked(archive_write_finish_entry(disk.get()))) return error_of(disk, path);
    return {};
  };
  auto done = read_members(reader, unpack_member);
  la_ssize_t rest = done && reader.gzip;  // ends with gzip's checksum
  for (const void* bytes; rest > 0 && !stop.stop_requested();)
    rest = read_gzip(reader.archive.get(), reader.gzip.get(), &bytes);
  if (rest) done = rest < 0 ? error_of(reader.archive) : quitting();
  if (done && !worked(archive_write_close(disk.get()))) done = error_of(disk);
  if (!done) {
    // Before `disk` is closed: that sets the folders' stored permissions, and some can't be emptied then.
    std::error_code ignored;
    for (auto& path : paths_in(".")) fs::remove_all(path, ignored);
  }
  return done;
}

/// Returns the folder that becomes the new one: usually, it's the only entry and has the archive's name
/// already.
std::string content_of(const std::string& folder, std::string_view name) {
  auto inside = paths_in(folder);
  if (inside.size() != 1 || inside[0].filename() != name) return folder;
  std::error_code error;
  bool is_folder = fs::is_directory(fs::symlink_status(inside[0], error));
  bool can_move = is_folder && access(inside[0].c_str(), W_OK) == 0;
  return can_move ? inside[0].string() : folder;
}

/// Waits until the disk has everything in a folder. A single file needn't wait for what other programs write.
FileResult<void> flush(const Descriptor& folder, const std::string& path) {
  auto inside = paths_in(path);
  Descriptor file(inside.size() == 1 ? open(inside[0].c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)
                                     : -1);
  struct stat found;
  bool is_alone = file >= 0 && fstat(file, &found) == 0 && S_ISREG(found.st_mode);
  return flushed(is_alone ? fsync(file) : syncfs(folder));
}

/// Removes what a killed program has extracted for the same target. A running one has locked its folder.
void remove_leftovers(const std::string& target) {
  std::error_code ignored;
  for (auto& path : paths_in(fs::path(target).parent_path())) {
    if (!is_sibling_of(path.filename().native(), target)) continue;
    auto folder = open_folder(path, O_NOFOLLOW);
    if (folder && flock(*folder, LOCK_EX | LOCK_NB) == 0) fs::remove_all(path, ignored);
  }
}

}  // namespace

SftpResult<void> pack(const std::string& folder, const std::vector<std::string>& names,
                      const std::string& format_name, const std::string& archive_name,
                      const std::stop_token& stop) {
  TRY(validate_sources(names));
  auto format = TRY(archive_format(format_name));
  auto name = TRY(validate_archive_name(format, archive_name));
  auto base = TRY(open_folder(folder));
  auto taken = [&] { return io_error("Archive already exists: " + name); };
  if (faccessat(base, name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0) return taken();

  // Without a name until it's complete, so that nothing stays if the program is killed. Not every file system
  // has such files.
  Descriptor file(openat(base, ".", O_WRONLY | O_TMPFILE | O_CLOEXEC, 0600));
  auto unfinished = file < 0 ? sibling_of(name) : "";
  if (file < 0)
    file = Descriptor(openat(base, unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (file < 0) return system_error(name);
  auto done = in_folder(base, [&]() -> SftpResult<void> {
    auto writer = new_writer(format);
    if (!worked(archive_write_open_fd(writer.get(), file))) return error_of(writer);
    mode_t rights = 0666 & ~umask(0);  // only this thread's umask changes
    for (auto& name : names)
      if (auto added = add_tree(writer, name, rights, stop); !added) {
        // The library fills up an incomplete file in a TAR archive with zeros. That takes long for a large
        // one, so let it fail. For a ZIP archive, it would then never free its memory.
        if (format != ArchiveFormat::zip) dup2(base, file);
        return added;
      }
    if (archive_file_count(writer.get()) == 0)
      return io_error("Only files, folders and links can be archived.");
    if (!worked(archive_write_close(writer.get()))) return error_of(writer);
    fchmod(file, rights | 0600);  // not every disk stores permissions
    if (fsync(file)) return system_error(name);
    return {};
  });
  if (done) {
    auto nameless = fmt::format("/proc/self/fd/{}", int(file));
    int placed = unfinished.empty()
                     ? linkat(AT_FDCWD, nameless.c_str(), base, name.c_str(), AT_SYMLINK_FOLLOW)
                     : rename_to_free_name(base, unfinished.c_str(), base, name.c_str());
    if (placed) done = errno == EEXIST ? taken() : system_error(name);
  }
  if (!done && !unfinished.empty()) unlinkat(base, unfinished.c_str(), 0);
  fsync(base);
  return done;
}

SftpResult<std::vector<ArchiveEntry>> list_archive(const std::string& path, const std::stop_token& stop) {
  auto reader = TRY(open_archive(path));
  std::vector<ArchiveEntry> entries;
  size_t total = 0;
  auto list = [&] {
    return read_members(reader, [&](archive_entry* entry) -> SftpResult<void> {
      std::string name = archive_entry_pathname(entry);
      total += name.size() + sizeof(ArchiveEntry);
      if (total > most_listed) return io_error("The archive has too many entries to list.");
      bool is_folder = archive_entry_filetype(entry) == AE_IFDIR;
      auto& line = entries.emplace_back(PagePath{std::move(name)}, is_folder);
      if (!is_folder && archive_entry_size_is_set(entry)) line.size = archive_entry_size(entry);
      // The library would unpack a large member at once to reach the next one, which takes minutes.
      bool is_packed = reader.gzip || archive_filter_count(reader.archive.get()) > 1;
      const void* piece;
      size_t size;
      la_int64_t at;
      int next = ARCHIVE_EOF;
      do {
        if (stop.stop_requested()) return quitting();
        if (is_packed) next = archive_read_data_block(reader.archive.get(), &piece, &size, &at);
      } while (next == ARCHIVE_OK);
      if (!worked(next)) return error_of(reader.archive);
      return {};
    });
  };
  TRY(in_folder(TRY(open_folder("/")), list, reader.locale));
  return entries;
}

SftpResult<void> unpack(const std::string& path, const std::string& destination,
                        const std::stop_token& stop) {
  auto reader = TRY(open_archive(path));
  std::string target(without_slashes(destination)), unfinished = sibling_of(target);
  std::error_code error;
  auto taken = [&] { return io_error("Destination already exists: " + target); };
  if (fs::exists(fs::symlink_status(target, error))) return taken();
  auto parent = fs::path(target).parent_path();
  fs::create_directories(parent, error);
  remove_leftovers(target);
  if (mkdir(unfinished.c_str(), 0777)) return system_error(target);
  auto folder = TRY(open_folder(unfinished, O_NOFOLLOW));
  flock(folder, LOCK_EX);
  auto done = in_folder(folder, [&] { return unpack_here(reader, stop); }, reader.locale);
  if (done)
    if (auto stored = flush(folder, unfinished); !stored) done = std::unexpected(SftpError(stored.error()));
  auto content = content_of(unfinished, stem_of(path, TRY(archive_kind(path))));
  if (done && rename_to_free_name(AT_FDCWD, content.c_str(), AT_FDCWD, target.c_str()))
    done = errno == EEXIST ? taken() : system_error(target);
  fs::remove_all(unfinished, error);
  flush_folder(parent);
  return done;
}

}  // namespace vostel::sessions
