#include "sessions/files/put_file.h"

#include <boost/asio/cancellation_state.hpp>
#include <boost/asio/post.hpp>

#include "base/log.h"
#include "base/random.h"
#include "rt/grace.h"
#include "sessions/files/checksum.h"
#include "sessions/files/names.h"
#include "sessions/files/side_by_side.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

using Step = PutError::Step;
using Done = Result<void, PutError>;
using Filled = Result<crypto::Digest, PutError>;

constexpr size_t largest_piece = 128 * 1024;
constexpr size_t most_written_back = 5 * 1024 * 1024;  // as large as the editor's files
// For a file that is half overwritten when the user stops its transfer, locks the vault or quits.
constexpr std::chrono::seconds grace{5};

constexpr std::string_view mark = ".vostel-";
constexpr size_t digits = 32;  // follow it
// Unfinished files can be deleted at any time. An old version can't: it may be all that is left of a file.
constexpr std::string_view unfinished = ".tmp", old_version = ".old";

// On encrypted disks, which store names in a longer form.
constexpr size_t longest_hidden_name = 143;

std::string hidden_name(std::string_view path, std::string_view kind) {
  std::string ending = random_hex(mark) + std::string(kind);
  auto name = cut_name(name_of(path), longest_hidden_name - 1 - ending.size());
  return std::string(path.substr(0, name_begins(path))) + "." + std::string(name) + ending;
}

template <class T>
Result<T, PutError> at(Step step, FileResult<T> result) {
  return with_error(std::move(result), [&](FileFailure cause) { return PutError{step, std::move(cause)}; });
}

/// Removes a file when it's destroyed, unless keep() was called.
class Unfinished {
 public:
  Unfinished(Files& files, std::string path) : files_(files), path_(std::move(path)) {}
  Unfinished(const Unfinished&) = delete;
  ~Unfinished() {
    if (!path_.empty()) files_.discard(path_);
  }
  void keep() { path_.clear(); }

 private:
  Files& files_;
  std::string path_;
};

/// Lets other tasks on this strand run, and lets a cancellation take effect.
Task<> pause() { co_await rt::asio::post(co_await rt::asio::this_coro::executor, rt::asio::use_awaitable); }

Task<> set_permissions(Sink& to, uint32_t permissions) {
  auto given = co_await to.set_attributes({.permissions = permissions});
  if (!given) log.warn("[SFTP] write_file: could not restore the original mode: {}", given.error().reason);
}

/// Waits for a disk, which may take long without signs of life.
Task<FileResult<void>> in_silence(Progress& progress, Task<FileResult<void>> flush) {
  progress.is_silent = true;
  auto flushed = co_await std::move(flush);
  progress.is_silent = false;
  co_return flushed;
}

/// Copies the content into the new file, flushes it and checks it. Sets the permissions, if any, only after
/// the last write, which may clear some of them.
Task<Filled> pour(const NewFile& file, Source& from, Sink& to, Progress& progress,
                  std::optional<uint32_t> permissions = {}) {
  Bytes buffer(std::min<uint64_t>(file.size.value_or(largest_piece), largest_piece - 1) + 1);
  Checksum checksum;
  progress.copied = 0;
  while (size_t count = CO_TRY(at(Step::read, co_await from.read(buffer)))) {
    ByteView piece = ByteView(buffer).first(count);
    CO_TRY(at(Step::write, co_await to.write(piece)));
    checksum.add(piece);
    progress.copied += count;
    ++progress.signs_of_life;
    if (count == buffer.size()) buffer.resize(largest_piece);  // the file is larger than expected
    co_await pause();
  }
  if (file.wait_for_disk || file.replaces) CO_TRY(at(Step::flush, co_await in_silence(progress, to.flush())));
  auto content = checksum.finish();
  FileResult<bool> holds;
  std::vector<Task<>> last;
  if (permissions) last.push_back(set_permissions(to, *permissions));
  last.push_back(into(holds, to.holds(content, progress)));  // may close the file
  co_await all_of(std::move(last));
  if (!CO_TRY(at(Step::check, std::move(holds))))
    co_return std::unexpected(
        PutError{Step::check, {FileFailure::Kind::other, "Hash mismatch after upload"}});
  co_return content;
}

/// Returns the permissions for a file that couldn't keep the old file's owner and group. The new group only
/// gets what everyone had: the old group's permissions weren't meant for it.
uint32_t without_owners(uint32_t permissions) {
  uint32_t others = permissions & 07;
  return (permissions & 0700) | (others << 3) | others;
}

/// Tries to give a new file this group, which members of the group may do. Returns whether the file has it.
Task<bool> take_over_group(Files& files, const std::string& path, Sink& to, uint32_t group) {
  auto found = co_await files.lstat(path);
  if (!found || !found->owner) co_return false;
  if (found->owner->gid == group) co_return true;
  co_return (co_await to.set_attributes({.owner = Attributes::Owner{found->owner->uid, group}})).has_value();
}

/// What a new file can have of the old one's rights.
struct Rights {
  bool has_owner = true;  ///< and the group
  std::optional<uint32_t> permissions = {};
};

/// Gives a new file the old one's owner and group. Returns the permissions that it may have then.
Task<Rights> take_over_owner(Files& files, const std::string& path, Sink& to, const Attributes& old) {
  Rights rights{.permissions = old.permissions};
  if (rights.permissions) *rights.permissions &= 07777;
  if (!old.owner) co_return rights;
  auto given = co_await to.set_attributes({.owner = old.owner});
  if (given) co_return rights;
  // Some servers also refuse to set the owner that the file has already.
  auto now = co_await files.lstat(path);
  rights.has_owner = now && now->owner == old.owner;
  if (rights.has_owner) co_return rights;
  log.warn("[SFTP] write_file: could not restore the original owner: {}", given.error().reason);
  bool has_group = co_await take_over_group(files, path, to, old.owner->gid);
  if (auto& permissions = rights.permissions)
    permissions = has_group ? *permissions & 0777 : without_owners(*permissions);
  co_return rights;
}

/// Replaces a file in several steps, where it can't be done in one. Can't be cancelled halfway.
Task<Done> replace_by_moves(Files& files, std::string sibling, std::string path) {
  co_await rt::asio::this_coro::reset_cancellation_state(rt::asio::disable_cancellation());
  std::string aside = hidden_name(path, old_version);
  CO_TRY(at(Step::move_aside, co_await files.rename(path, aside)));
  auto placed = co_await files.rename(sibling, path);
  if (!placed) {
    if (auto back = co_await files.rename(aside, path); !back) {
      log.error("[SFTP] write_file: could not restore the original file from its backup: {}",
                back.error().reason);
      placed.error() = {FileFailure::Kind::other,
                        placed.error().reason + ". The previous version is at " + aside};
    }
    co_return at(Step::place, std::move(placed));
  }
  if (auto removed = co_await files.remove(aside); !removed)
    log.warn("[SFTP] write_file: could not remove the previous version: {}", removed.error().reason);
  co_return Done();
}

Task<Done> place(Files& files, const NewFile& file) {
  if (!file.replaces) {
    CO_TRY(at(Step::place, co_await files.check_rename(file.sibling, file.path)));
    co_return at(Step::place, co_await files.rename(file.sibling, file.path));
  }
  auto replaced = co_await files.replace(file.sibling, file.path);
  if (!replaced && replaced.error().kind == FileFailure::Kind::unsupported)
    co_return co_await replace_by_moves(files, file.sibling, file.path);
  co_return at(Step::place, std::move(replaced));
}

/// Whether the old file must be overwritten in place, because the new one lacks its names or its owner. Fails
/// if the user may not write to it.
Task<Result<bool, PutError>> must_stay(Files& files, const NewFile& file, bool lacks_something) {
  bool is_read_only = (file.replaces->permissions.value_or(0200) & 0200) == 0;
  if (!lacks_something && !is_read_only) co_return false;
  // Only now, since some servers empty a file that is opened for writing.
  auto writable = co_await files.check_writable(file.path);
  if (!writable && writable.error().kind == FileFailure::Kind::refused)
    co_return std::unexpected(PutError{Step::permit, std::move(writable.error())});
  if (!writable) co_return false;  // a program that is running, for example, can only be replaced
  co_return lacks_something;
}

/// Whether a host may have refused to rename a file because it is open. It gives no reason that says so.
bool may_be_open(const FileFailure& why) { return why.is_answer() && why.kind != FileFailure::Kind::other; }

Task<Filled> put_beside(Files& files, const NewFile& file, Progress& progress) {
  if (file.replaces) files.expect_copying_attributes();
  auto source = CO_TRY(at(Step::open, co_await file.content()));
  Unfinished sibling(files, file.sibling);
  Attributes attributes{.permissions = file.permissions};
  if (file.replaces && file.replaces->permissions)
    attributes.permissions = *file.replaces->permissions & 0777;  // no more accounts than before can read it
  auto sink = CO_TRY(at(Step::create, co_await files.create(file.sibling, attributes, file.size)));
  bool in_place = false;
  Rights rights;
  if (file.replaces) {
    // Before it has any content: with an access control list, the group's permissions are only the list's
    // mask.
    FileResult<bool> copied;
    std::vector<Task<>> first;
    first.push_back(into(copied, files.copy_attributes(file.path, file.sibling)));
    first.push_back(into(rights, take_over_owner(files, file.sibling, *sink, *file.replaces)));
    co_await all_of(std::move(first));
    bool has_other_names = CO_TRY(at(Step::permit, std::move(copied)));
    in_place = CO_TRY(co_await must_stay(files, file, has_other_names || !rights.has_owner));
  }
  if (in_place) {
    // Even then, it's first written as a whole: a full disk or a lost connection harms nothing yet. Without
    // the old file's access control list, other accounts could read it.
    rights.permissions.reset();
    co_await set_permissions(*sink, 0600);
  }
  auto content = CO_TRY(co_await pour(file, *source, *sink, progress, rights.permissions));
  bool stays_open = file.wait_for_name && !in_place && sink->stores_name();
  if (!stays_open) CO_TRY(at(Step::close, co_await sink->close()));
  if (in_place)
    co_return std::unexpected(
        PutError{Step::place, {FileFailure::Kind::refused, "Names or owner would be lost"}});
  progress.may_be_there = true;
  auto placed = co_await place(files, file);
  if (!placed && stays_open && may_be_open(placed.error().cause)) {
    stays_open = false;
    CO_TRY(at(Step::close, co_await sink->close()));
    placed = co_await place(files, file);
  }
  CO_TRY(std::move(placed));
  sibling.keep();
  if (file.wait_for_name) {
    auto flushed = co_await in_silence(progress, stays_open ? sink->flush() : files.flush({file.path}));
    // The content is on the disk already. So only a lost host matters, which may have lost the name, too.
    if (!flushed && !flushed.error().is_answer()) CO_TRY(at(Step::flush, std::move(flushed)));
  }
  co_return content;
}

/// Gives a file that is being overwritten the permissions that it shall have, if it has others.
Task<> change_permissions(Files& files, const std::string& path, Sink& to, std::optional<uint32_t> wanted) {
  auto found = co_await files.stat(path);
  if (!wanted || !found || !found->permissions || ((*found->permissions ^ *wanted) & 07777) == 0) co_return;
  auto given = co_await to.set_attributes({.permissions = *wanted & 07777});
  if (!given) log.warn("[SFTP] write_file: could not change the mode: {}", given.error().reason);
}

/// Returns a file's content, unless it's too large or can't be read.
Task<std::optional<Bytes>> read_whole(Files& files, std::string path, std::optional<uint64_t> size) {
  if (size.value_or(0) > most_written_back) co_return std::nullopt;
  auto source = co_await files.read(std::move(path), size);
  Bytes content, piece(largest_piece);
  while (source && content.size() <= most_written_back) {
    auto count = co_await (*source)->read(piece);
    if (!count) break;
    if (*count == 0) co_return content;
    append(content, ByteView(piece).first(*count));
  }
  co_return std::nullopt;
}

Task<FileResult<void>> write_back(Files& files, std::string path, ByteView content) {
  auto sink = CO_TRY(co_await files.overwrite(std::move(path), content.size()));
  while (!content.empty()) {
    auto piece = content.first(std::min(content.size(), largest_piece));
    CO_TRY(co_await sink->write(piece));
    content = content.subspan(piece.size());
  }
  CO_TRY(co_await sink->flush());
  co_return co_await sink->close();
}

/// Overwrites the file with the content of `source`. If that fails, writes the `old` content back, if known.
Task<Filled> overwrite(Files& files, const NewFile& file, const std::optional<Bytes>& old, Source& source,
                       Progress& progress) {
  auto sink = CO_TRY(at(Step::create, co_await files.overwrite(file.path, file.size.value_or(0))));
  progress.is_in_place = true;
  co_await change_permissions(files, file.path, *sink, file.replaces->permissions);
  auto done = co_await pour(file, source, *sink, progress);
  // Writing clears some of them.
  if (done) co_await change_permissions(files, file.path, *sink, file.replaces->permissions);
  if (done)
    if (auto closed = at(Step::close, co_await sink->close()); !closed)
      done = std::unexpected(std::move(closed.error()));
  sink.reset();
  auto may_write_back = [](const PutError& error) {
    if (error.step == Step::check) return false;  // someone else may have saved the file meanwhile
    // A download that has lost its host can still write.
    return error.step == Step::read || error.cause.is_answer();
  };
  if (done || (old && may_write_back(done.error()) && co_await write_back(files, file.path, *old)))
    progress.is_in_place = false;
  else
    done.error().cause.reason += describe_damage(progress);
  co_return done;
}

Task<Filled> put_directly(Files& files, const NewFile& file, Progress& progress) {
  auto source = CO_TRY(at(Step::open, co_await file.content()));
  auto sink = CO_TRY(
      at(Step::create, co_await files.create(file.path, {.permissions = file.permissions}, file.size)));
  Unfinished unfinished(files, file.path);  // only after create(): before that, the file isn't ours
  auto content = CO_TRY(co_await pour(file, *source, *sink, progress));
  CO_TRY(at(Step::close, co_await sink->close()));
  unfinished.keep();
  co_return content;
}

/// Whether writing to the path directly, without a sibling, may still succeed.
bool may_go_directly(const NewFile& file, const PutError& error) {
  bool is_moving = error.step == Step::move_aside || error.step == Step::place;
  if (error.cause.is_refusal()) return is_moving || error.step == Step::create;
  // For a mount point, servers only report a "Failure".
  return file.replaces && is_moving && error.cause.kind == FileFailure::Kind::unexplained;
}

}  // namespace

Task<Filled> put_file(std::shared_ptr<Files> to, NewFile file, std::shared_ptr<Progress> progress) {
  auto done = co_await put_beside(*to, file, *progress);
  if (done || !may_go_directly(file, done.error())) co_return done;
  co_await rt::asio::this_coro::reset_cancellation_state();
  progress->may_be_there = true;
  if (!file.replaces) co_return co_await put_directly(*to, file, *progress);

  // Most users may write neither to a system file nor to its folder. Then the old file isn't worth reading.
  if (done.error().step == Step::create) CO_TRY(at(Step::permit, co_await to->check_writable(file.path)));
  auto old = co_await read_whole(*to, file.path, file.replaces->size);
  auto source = CO_TRY(at(Step::open, co_await file.content()));
  co_return co_await rt::with_grace(grace, overwrite(*to, file, old, *source, *progress));
}

std::optional<uint32_t> permissions_for_copy(const Attributes& source) {
  if (!source.permissions) return std::nullopt;
  return (*source.permissions & 0777) | (source.is_directory() ? 0700 : 0600);
}

std::string sibling_of(std::string_view path) { return hidden_name(path, unfinished); }

std::string_view describe_damage(const Progress& progress) {
  return progress.is_in_place ? ". The file may be damaged" : "";
}

bool is_sibling_of(std::string_view name, std::string_view path) {
  constexpr size_t ending = mark.size() + digits + unfinished.size();
  return is_sibling(name) && name.substr(1, name.size() - 1 - ending) ==
                                 cut_name(name_of(path), longest_hidden_name - 1 - ending);
}

bool is_sibling(std::string_view name) {
  if (!name.starts_with('.') || !name.ends_with(unfinished)) return false;
  name.remove_suffix(unfinished.size());
  size_t number = name.size() - std::min(name.size(), digits);
  return name.substr(0, number).ends_with(mark) &&
         std::ranges::all_of(name.substr(number), [](char c) { return std::isxdigit(uint8_t(c)); });
}

}  // namespace vostel::sessions
