#include "sessions/files/transfer.h"

#include "base/log.h"
#include "base/random.h"
#include "sessions/files/checksum.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"
#include "sessions/files/side_by_side.h"
#include "sessions/files/transfer_leftovers.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

using Step = PutError::Step;

constexpr uint64_t most_compared_at_once = 128 * 1024;
constexpr int most_numbers = 10'000;  // then a name gets a random part instead of a number
constexpr std::chrono::milliseconds while_paused{100};
constexpr int most_surprises = 256;  // as many small files can be in transfer to one name
constexpr int most_changes = 4;      // of a file that is saved anew each time

std::optional<int64_t> modified(const Attributes& attributes) {
  if (!attributes.times) return std::nullopt;
  return attributes.times->modified;
}

/// A file that is read as a whole. Waits while the transfer is paused. Fails at the end if the file has
/// changed meanwhile, or is shorter than `size`. Logs may have grown: they still have what was read.
/// Databases and the disks of virtual machines may never rest, so a second `attempt` may have changes. The
/// size of files that the kernel generates is wrong, but doesn't change, so a third one may be shorter, too.
class WholeSource final : public Source {
 public:
  WholeSource(std::unique_ptr<Source> source, uint64_t size, int attempt, std::shared_ptr<Progress> progress)
      : source_(std::move(source)), size_(size), attempt_(attempt), progress_(std::move(progress)) {}

  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    // A file that is being overwritten in place would stay damaged for as long.
    for (; progress_->is_paused && !progress_->is_in_place; ++progress_->signs_of_life)
      co_await rt::sleep_for(while_paused);
    size_t count = CO_TRY(co_await source_->read(into));
    read_ += count;
    bool is_next = samples_.size() < most_samples && read_ >= size_ / most_samples * samples_.size();
    if (attempt_ == 0 && count > 0 && is_next) {
      auto last = into.first(count).last(std::min(count, sample_size));
      samples_.push_back({read_ - last.size(), Bytes(last.begin(), last.end())});
    }
    if (count > 0) co_return count;
    bool is_cut_off = read_ < size_ && (attempt_ < 2 || co_await source_->change() != Change::none);
    if (is_cut_off || (attempt_ == 0 && co_await is_mixture()))
      co_return std::unexpected(
          FileFailure{FileFailure::Kind::changed, "The file changed while it was being copied"});
    co_return 0;
  }

 private:
  /// A few of the bytes that were read.
  struct Sample {
    uint64_t offset;
    Bytes bytes;
  };
  static constexpr size_t most_samples = 64, sample_size = 512;

  /// Whether what was read may have parts of two versions.
  Task<bool> is_mixture() {
    auto change = co_await source_->change();
    if (change != Change::growth) co_return change == Change::other;
    bool has_all = true;
    auto look = [&](const Sample& sample) -> Task<> {
      if (!co_await source_->has(sample.offset, sample.bytes)) has_all = false;
    };
    std::vector<Task<>> looks;
    for (auto& sample : samples_) looks.push_back(look(sample));
    co_await sessions::all_of(std::move(looks));
    co_return !has_all;
  }

  std::unique_ptr<Source> source_;
  uint64_t size_, read_ = 0;
  int attempt_;
  std::shared_ptr<Progress> progress_;
  std::vector<Sample> samples_;  ///< from all over the file
};

ConflictFileInfo info(const std::string& path, const Attributes& attributes) {
  return {{std::string(name_of(path))},
          {path},
          attributes.size.value_or(0),
          modified(attributes),
          attributes.is_directory()};
}

/// The path of the copy, and the file there that it replaces.
struct Target {
  std::string path;
  std::optional<Attributes> replaces = {};
};
/// The target, or the outcome if there is nothing to copy.
using Decision = std::expected<Target, TransferOutcome>;

std::unexpected<TransferOutcome> instead(TransferOutcome outcome) {
  return std::unexpected(std::move(outcome));
}

SftpError refuse_link(const Transfer& transfer) {
  bool uploads = transfer.direction == TransferDirection::upload;
  return {SftpError::Kind::invalid_input, std::string("Refusing to ") + (uploads ? "upload" : "download") +
                                              " through a symbolic link: " + transfer.target};
}

Decision replace(const Transfer& transfer, const Attributes& old) {
  if (old.is_symlink()) return instead(refuse_link(transfer));
  if (old.permissions && !old.is_regular())
    return instead(SftpError(SftpError::Kind::invalid_input,
                             "The destination exists and is not a regular file: " + transfer.target));
  return Target{transfer.target, old};
}

/// Returns the checksum of the target's content if the source begins with the same bytes.
Task<std::optional<crypto::Digest>> find_beginning(const Transfer& transfer, uint64_t size,
                                                   Progress& progress) {
  auto copy = co_await transfer.to->read(transfer.target, size);
  auto source = co_await transfer.from->read(transfer.source, size);
  if (!copy || !source) co_return std::nullopt;
  Checksum checksum;
  Bytes there(std::min(size + 1, most_compared_at_once)), here(there.size());
  while (true) {
    auto count = co_await (*copy)->read(there);
    if (!count) co_return std::nullopt;
    if (*count == 0) co_return checksum.finish();
    checksum.add(ByteView(there).first(*count));
    for (auto rest = std::span(there).first(*count); !rest.empty();) {
      auto same = co_await (*source)->read(std::span(here).first(rest.size()));
      if (!same || *same == 0 || !std::ranges::equal(std::span(here).first(*same), rest.first(*same)))
        co_return std::nullopt;
      rest = rest.subspan(*same);
    }
    ++progress.signs_of_life;
  }
}

/// Decides about an existing target that an earlier run of this transfer may have written. Returns nothing if
/// it is another file.
Task<std::optional<Decision>> take_up(const Transfer& transfer, const Attributes& source,
                                      const Attributes& old, Progress& progress) {
  if (!progress.may_be_there || !old.is_regular()) co_return std::nullopt;
  if (!source.size || !old.size || *old.size > *source.size) co_return std::nullopt;
  auto beginning = co_await find_beginning(transfer, *old.size, progress);
  if (!beginning) co_return std::nullopt;
  if (old.size == source.size) co_return instead(Copied{transfer.target, beginning});
  co_return replace(transfer, old);
}

/// Finds a numbered name for the target that is free, or that an earlier run of this transfer has taken.
Task<Decision> under_another_name(Transfer transfer, const Attributes& source, Progress& progress) {
  auto folder = transfer.target.substr(0, name_begins(transfer.target));
  std::string name(name_of(transfer.target));
  for (int number = 1; number <= most_numbers; ++number) {
    transfer.target = folder + numbered_name(name, std::to_string(number));
    auto old = co_await transfer.to->lstat(transfer.target);
    if (!old) co_return Target{transfer.target};
    if (auto decision = co_await take_up(transfer, source, *old, progress)) co_return std::move(*decision);
  }
  co_return Target{folder + numbered_name(name, new_id())};
}

Task<Decision> decide(Transfer transfer, Progress& progress) {
  if (transfer.target_is_new) co_return Target{transfer.target};
  auto old = co_await transfer.to->lstat(transfer.target);
  if (!old) co_return Target{transfer.target};

  Attributes source;
  if (transfer.source_attributes)
    source = *transfer.source_attributes;
  else if (auto found = co_await transfer.from->stat(transfer.source))
    source = *found;
  if (auto decision = co_await take_up(transfer, source, *old, progress)) co_return std::move(*decision);
  // take_up() may have failed because the connection was lost. Then copying fails too, and no conflict is
  // reported.
  if (progress.may_be_there && !co_await transfer.to->lstat(transfer.target))
    co_return Target{transfer.target};
  switch (transfer.policy.value_or(ConflictPolicy::ask)) {
    case ConflictPolicy::overwrite:
      co_return replace(transfer, *old);
    case ConflictPolicy::overwriteIfNewer: {
      bool is_newer = modified(source) && modified(*old) && *modified(source) > *modified(*old);
      co_return is_newer ? replace(transfer, *old) : instead(Skipped());
    }
    case ConflictPolicy::skip:
      co_return instead(Skipped());
    case ConflictPolicy::rename:
      co_return co_await under_another_name(std::move(transfer), source, progress);
    case ConflictPolicy::ask:
      co_return instead(InTheWay{info(transfer.source, source), info(transfer.target, *old)});
  }
  std::unreachable();
}

/// Describes a failed copy, and logs it. Not every step is `told` to the user.
SftpError describe(TransferDirection direction, PutError error) {
  struct Words {
    Step step;
    std::string_view upload, download;
    bool told = false;
  };
  static constexpr Words words[] = {
      {Step::open, "Failed to open local file: ", "Failed to open remote file: "},
      {Step::read, "Failed to read local file: ", "Failed to read remote file: "},
      {Step::create, "Failed to create remote file: ", "Failed to create local file: "},
      {Step::write, "Write failed: ", "Write failed: "},
      {Step::flush, "Failed to flush: ", "Failed to flush: "},
      {Step::move_aside,
       "Failed to move the original file aside: ", "Failed to move the original file aside: ", true},
      {Step::place, "Failed to rename temp file to target: ", "Failed to rename temp file to target: ", true},
  };
  bool uploads = direction == TransferDirection::upload;
  std::string_view before;
  bool told = error.step == (uploads ? Step::create : Step::open);
  for (auto& row : words) {
    if (row.step != error.step) continue;
    before = uploads ? row.upload : row.download;
    told |= row.told;
  }
  auto& reason = error.cause.reason;
  log.error("[SFTP] execute_job_{}: {}{}", uploads ? "upload" : "download", before, reason);
  SftpError described(error.cause);
  if (told) described.message.insert(0, before);
  return described;
}

/// Returns an error for everything but regular files.
std::optional<SftpError> unsuitable(const Attributes& source) {
  if (source.is_directory())
    return SftpError(SftpError::Kind::invalid_input, "Directory transfer not supported yet.");
  if (source.permissions && !source.is_regular())
    return SftpError(SftpError::Kind::invalid_input, std::string(not_a_file), ErrorKind::notAFile);
  return std::nullopt;
}

/// Copies the source to the target that was decided on.
Task<Result<crypto::Digest, PutError>> copy_to(const Transfer& transfer, const Target& target, int attempt,
                                               std::shared_ptr<Progress> progress) {
  auto source = transfer.source_attributes.value_or(Attributes());
  auto open = [&, progress]() -> Task<FileResult<std::unique_ptr<Source>>> {
    auto file = CO_TRY(co_await transfer.from->read(transfer.source, source.size));
    co_return std::make_unique<WholeSource>(std::move(file), source.size.value_or(0), attempt, progress);
  };
  bool is_large = source.size.value_or(UINT64_MAX) > small_file;
  // This computer's disk is only waited for once the file has its name: see TransferQueue.
  bool waits = transfer.direction == TransferDirection::upload && (transfer.is_alone || is_large);
  co_return co_await put_file(transfer.to,
                              {.content = open,
                               .size = source.size,
                               .path = target.path,
                               .sibling = transfer.sibling,
                               .replaces = target.replaces,
                               .permissions = permissions_for_copy(source),
                               .wait_for_disk = waits,
                               .wait_for_name = waits && transfer.is_alone},
                              std::move(progress));
}

/// Removes what made a copy fail, if that's possible. Returns whether to try again.
Task<bool> clear_the_way(const Transfer& transfer, const PutError& error, Progress& progress) {
  using Kind = FileFailure::Kind;
  auto kind = error.cause.kind;
  bool was_writing =
      error.step == Step::create || error.step == Step::move_aside || error.step == Step::place;
  if (kind == Kind::absent && was_writing) {  // the folder was deleted, or another copy has the same target
    if (transfer.may_restore_folder)
      progress.restored =
          co_await restore_folder(*transfer.from, transfer.source, *transfer.to, transfer.target);
    co_return true;
  }
  // A disk isn't full because of a few small files, and thousands may fail at once.
  bool is_large = transfer.source_attributes && transfer.source_attributes->size.value_or(0) > small_file;
  bool may_be_full = kind == Kind::no_space || kind == Kind::unexplained;  // or a quota is exceeded
  if (!is_large || !may_be_full) co_return false;
  co_return co_await make_room(*transfer.to, transfer.target, progress);
}

}  // namespace

Task<size_t> restore_folder(Files& from, std::string source, Files& to, std::string target) {
  source = without_slashes(source.substr(0, name_begins(source)));
  target = without_slashes(target.substr(0, name_begins(target)));
  if (target.empty() || target == "/" || co_await to.stat(target)) co_return 0;
  Attributes attributes;
  if (name_of(source) == name_of(target))  // it was copied, too
    if (auto found = co_await from.stat(source)) attributes.permissions = permissions_for_copy(*found);
  auto made = co_await to.make_folder(target, attributes);
  if (made) co_return target.size();
  if (made.error().kind != FileFailure::Kind::absent) co_return 0;
  auto topmost = co_await restore_folder(from, source, to, target);
  (void)co_await to.make_folder(target, attributes);
  co_return topmost;
}

Task<TransferOutcome> run_transfer(Transfer transfer, std::shared_ptr<Progress> progress) {
  for (auto& leftover : transfer.leftovers) transfer.to->discard(leftover);
  if (!transfer.source_attributes) {
    // If this fails, opening the file will fail with the reason.
    if (auto found = co_await transfer.from->stat(transfer.source)) transfer.source_attributes = *found;
  }
  if (transfer.source_attributes)
    if (auto error = unsuitable(*transfer.source_attributes)) co_return *error;

  bool is_first_failure = true;
  for (int surprises = 0, changes = 0;; ++surprises) {
    auto target = co_await decide(transfer, *progress);
    if (!target && std::holds_alternative<Copied>(target.error()))  // by an earlier run
      progress->copied = transfer.source_attributes.value_or(Attributes()).size.value_or(0);
    if (!target) co_return std::move(target.error());
    bool was_perhaps_there = progress->may_be_there;
    auto done = co_await copy_to(transfer, *target, changes, progress);
    if (done) co_return Copied{target->path, *done};
    if (done.error().cause.kind == FileFailure::Kind::timed_out) co_return Stalled();
    bool has_changed = done.error().cause.kind == FileFailure::Kind::changed;
    if (has_changed && !progress->is_in_place && changes < most_changes) {
      ++changes;
      if (auto found = co_await transfer.from->stat(transfer.source)) transfer.source_attributes = *found;
      progress->may_be_there = was_perhaps_there;
      continue;
    }

    if (!progress->is_in_place && std::exchange(is_first_failure, false) &&
        co_await clear_the_way(transfer, done.error(), *progress)) {
      progress->may_be_there = was_perhaps_there;
      continue;
    }

    // If another program has created the target meanwhile, decide again: it is a conflict like any other.
    bool was_created_meanwhile = !target->replaces && done.error().step == Step::place &&
                                 (co_await transfer.to->lstat(target->path)).has_value();
    if (!was_created_meanwhile || surprises == most_surprises)
      co_return describe(transfer.direction, std::move(done.error()));
    transfer.target_is_new = false;
    progress->may_be_there = was_perhaps_there;
  }
}

}  // namespace vostel::sessions
