#include "sessions/files/transfer_leftovers.h"

#include "base/log.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

// The age in seconds from which a temporary file is deleted. Newer ones may belong to another running vostel
// of the same user.
constexpr uint32_t long_ago = 24 * 60 * 60;
// In seconds. Transfers end if they make no progress for this long.
constexpr int64_t longest_standstill = 60;

/// Whether this is an old temporary file of the same user. `arrived`, a file that was just transferred, shows
/// the user's id and the time on that side.
bool is_leftover(const Entry& entry, const Attributes& arrived) {
  auto& [size, owner, permissions, times] = entry.attributes;
  return is_sibling(entry.name) && entry.attributes.is_regular() && owner == arrived.owner && times &&
         times->modified + uint64_t{long_ago} < arrived.times->modified;
}

Task<> clear_away(std::shared_ptr<Files> files, std::string path) {
  std::string folder = path.substr(0, name_begins(path));
  auto entries = co_await files->list(folder);
  if (!entries) co_return;
  auto arrived = std::ranges::find(*entries, name_of(path), &Entry::name);
  if (arrived == entries->end() || !arrived->attributes.times) co_return;
  for (auto& entry : *entries) {
    if (!is_leftover(entry, arrived->attributes)) continue;
    log.info("[SFTP Queue] Removing what was left of a transfer in {}", folder);
    (void)co_await files->remove(child_path(folder, entry.name));
  }
}

/// Returns the temporary files of all transfers to a path.
Task<std::vector<Entry>> unfinished_files(Files& files, std::string path) {
  auto entries = co_await files.list(path.substr(0, name_begins(path)));
  if (!entries) co_return std::vector<Entry>();
  std::erase_if(*entries, [&](auto& entry) {
    return !is_sibling_of(entry.name, path) || !entry.attributes.is_regular() || !entry.attributes.times;
  });
  co_return std::move(*entries);
}

}  // namespace

Task<bool> make_room(Files& files, std::string path, Progress& progress) {
  std::string folder = path.substr(0, name_begins(path));
  auto found = co_await unfinished_files(files, path);
  auto changed = co_await files.stat(folder);  // just now, when the failed copy was removed
  if (found.empty() || !changed || !changed->times) co_return false;
  progress.copied = 0;  // of the next attempt
  bool has_room = false;
  int64_t now = changed->times->modified;
  for (auto& [name, attributes, owner] : found) {
    auto left = child_path(folder, name);
    now = std::max<int64_t>(now, attributes.times->modified);
    // Until someone writes or removes it.
    while (co_await files.lstat(left) == attributes) {
      if (now > attributes.times->modified + longest_standstill) {
        log.info("[SFTP Queue] Removing what was left of a transfer in {}", folder);
        has_room |= (co_await files.remove(left)).has_value();
        break;
      }
      co_await rt::sleep_for(std::chrono::seconds(1));
      ++now;
      ++progress.signs_of_life;
    }
  }
  co_return has_room;
}

void Leftovers::look_beside(const std::string& arrived, const std::string& side,
                            const std::shared_ptr<Files>& files) {
  if (!known_.emplace(side, arrived.substr(0, name_begins(arrived))).second) return;
  next_.push_back({arrived, files});
  if (!std::exchange(looking_, true)) spawn_(look());
}

Task<> Leftovers::look() {
  while (!next_.empty()) {
    auto [arrived, weak] = std::move(next_.front());
    next_.pop_front();
    if (auto files = weak.lock()) co_await rt::on(file_strand(), clear_away(std::move(files), arrived));
  }
  looking_ = false;
}

}  // namespace vostel::sessions
