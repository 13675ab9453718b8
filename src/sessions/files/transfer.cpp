#include "sessions/files/transfer.h"

#include "base/log.h"
#include "base/random.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

using Step = PutError::Step;

constexpr int most_numbers = 10'000;
constexpr int most_surprises = 256;  // so many small files may be on their way to one name

/// A file that fails at its end when it has been cut off since: what was read of it never belonged together.
class WholeSource final : public Source {
 public:
  WholeSource(std::unique_ptr<Source> source, std::shared_ptr<Files> files, std::string path, uint64_t size)
      : source_(std::move(source)), files_(std::move(files)), path_(std::move(path)), size_(size) {}

  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    size_t count = CO_TRY(co_await source_->read(into));
    read_ += count;
    if (count > 0 || read_ >= size_) co_return count;
    auto now = co_await files_->stat(path_);
    if (now && now->size && *now->size < read_)
      co_return std::unexpected(
          FileFailure{FileFailure::Kind::other, "The file was cut off while it was copied"});
    co_return count;
  }

 private:
  std::unique_ptr<Source> source_;
  std::shared_ptr<Files> files_;
  std::string path_;
  uint64_t size_, read_ = 0;
};

std::optional<int64_t> modified(const Attributes& attributes) {
  if (!attributes.times) return std::nullopt;
  return attributes.times->modified;
}

ConflictFileInfo info(const std::string& path, const Attributes& attributes) {
  return {{std::string(name_of(path))}, {path}, attributes.size.value_or(0), modified(attributes)};
}

/// Where the copy goes, and the file there that it takes the place of.
struct Target {
  std::string path;
  std::optional<Attributes> replaces = {};
};
/// Or why nothing is copied.
using Decision = std::expected<Target, TransferOutcome>;

std::unexpected<TransferOutcome> instead(TransferOutcome outcome) {
  return std::unexpected(std::move(outcome));
}

Task<std::string> free_name(Files& files, std::string path) {
  auto folder = path.substr(0, name_begins(path));
  auto numbered = [&](std::string_view number) { return folder + numbered_name(name_of(path), number); };
  for (int number = 1; number <= most_numbers; ++number) {
    auto candidate = numbered(std::to_string(number));
    if (!co_await files.lstat(candidate)) co_return candidate;
  }
  co_return numbered(new_id());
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
                             "Something that is not a regular file is in the way: " + transfer.target));
  return Target{transfer.target, old};
}

/// What a small file holds; nothing when it can't be read.
Task<std::optional<Bytes>> read_small(Files& files, std::string path) {
  auto file = co_await files.read(std::move(path), std::nullopt);
  if (!file) co_return std::nullopt;
  Bytes content(small_file + 1);
  size_t size = 0;
  while (size < content.size()) {
    auto count = co_await (*file)->read(std::span(content).subspan(size));
    if (!count) co_return std::nullopt;
    if (*count == 0) break;
    size += *count;
  }
  content.resize(size);
  co_return content;
}

/// Whether a run before this one has put the file there, and was ended before it heard of that.
Task<bool> has_arrived_before(const Transfer& transfer, const Attributes& source, const Attributes& old) {
  bool asks = transfer.policy.value_or(ConflictPolicy::ask) == ConflictPolicy::ask;
  if (transfer.leftovers.empty() || !asks || !old.is_regular()) co_return false;
  if (!source.size || source.size != old.size || *source.size > small_file) co_return false;
  auto content = co_await read_small(*transfer.from, transfer.source);
  co_return content&& content == co_await read_small(*transfer.to, transfer.target);
}

Task<Decision> decide(Transfer transfer) {
  if (transfer.target_is_new) co_return Target{transfer.target};
  auto old = co_await transfer.to->lstat(transfer.target);
  if (!old) co_return Target{transfer.target};

  Attributes source;
  if (transfer.source_attributes)
    source = *transfer.source_attributes;
  else if (auto found = co_await transfer.from->stat(transfer.source))
    source = *found;
  if (co_await has_arrived_before(transfer, source, *old)) co_return instead(Copied{transfer.target});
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
      co_return Target{co_await free_name(*transfer.to, transfer.target)};
    case ConflictPolicy::ask:
      co_return instead(InTheWay{info(transfer.source, source), info(transfer.target, *old)});
  }
  std::unreachable();
}

/// The words for a copy that failed. Without some, the reason stands alone.
SftpError describe(TransferDirection direction, PutError error) {
  struct Words {
    std::optional<TransferDirection> direction;
    Step step;
    std::string_view before;
  };
  static constexpr Words words[] = {
      {TransferDirection::upload, Step::create, "Failed to create remote file: "},
      {TransferDirection::download, Step::open, "Failed to open remote file: "},
      {{}, Step::move_aside, "Failed to move the original file aside: "},
      {{}, Step::place, "Failed to rename temp file to target: "},
  };
  std::string reason = std::move(error.cause.reason);
  for (auto& [only, step, before] : words)
    if (step == error.step && (!only || only == direction)) reason.insert(0, before);
  log.error("[SFTP] execute_job_{}: {}", boost::describe::enum_to_string(direction, ""), reason);
  return {SftpError::Kind::io, std::move(reason)};
}

/// What can't be copied as one file.
std::optional<SftpError> unsuitable(const Attributes& source) {
  if (source.is_directory())
    return SftpError(SftpError::Kind::invalid_input, "Directory transfer not supported yet.");
  if (source.permissions && !source.is_regular())
    return SftpError(SftpError::Kind::invalid_input, std::string(not_a_file));
  return std::nullopt;
}

}  // namespace

Task<TransferOutcome> run_transfer(Transfer transfer, std::shared_ptr<Progress> progress) {
  for (auto& leftover : transfer.leftovers) transfer.to->discard(leftover);
  if (!transfer.source_attributes) {
    // When it can't be looked at, opening it tells why.
    if (auto found = co_await transfer.from->stat(transfer.source)) transfer.source_attributes = *found;
  }
  if (transfer.source_attributes)
    if (auto error = unsuitable(*transfer.source_attributes)) co_return *error;

  std::optional<uint64_t> size;
  if (transfer.source_attributes) size = transfer.source_attributes->size;
  auto open = [&]() -> Task<FileResult<std::unique_ptr<Source>>> {
    auto source = CO_TRY(co_await transfer.from->read(transfer.source, size));
    co_return std::make_unique<WholeSource>(std::move(source), transfer.from, transfer.source,
                                            size.value_or(0));
  };
  for (int surprises = 0;; ++surprises) {
    auto target = co_await decide(transfer);
    if (!target) {
      if (std::holds_alternative<Copied>(target.error())) progress->copied = size.value_or(0);
      co_return std::move(target.error());
    }
    bool is_small = size && *size <= small_file;
    auto done =
        co_await put_file(transfer.to,
                          {.content = open,
                           .size = size,
                           .path = target->path,
                           .sibling = transfer.sibling,
                           .replaces = target->replaces,
                           .wait_for_disk = transfer.direction == TransferDirection::upload && !is_small},
                          progress);
    if (done) co_return Copied{target->path};

    // Whoever was quicker is asked about like anybody who was there before.
    bool somebody_was_quicker = !target->replaces && done.error().step == Step::place &&
                                (co_await transfer.to->lstat(target->path)).has_value();
    if (!somebody_was_quicker || surprises == most_surprises)
      co_return describe(transfer.direction, std::move(done.error()));
    transfer.target_is_new = false;
  }
}

}  // namespace vostel::sessions
