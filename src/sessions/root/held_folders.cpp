#include "sessions/root/held_folders.h"

#include "base/log.h"
#include "rt/threads.h"
#include "sessions/files/names.h"
#include "sessions/files/side_by_side.h"
#include "sessions/root/root_scripts.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;

constexpr Log log{"vostel_lib::sftp::elevation"};

constexpr size_t most_at_once = 64;
constexpr size_t most_held = 256;  // servers can usually open 1,024 files, including those of transfers
constexpr auto rest = 10s;         // unused folders are closed after that
constexpr int most_looks = 20;
constexpr auto between_looks = 50ms;

}  // namespace

/// Folders that were opened together. It isn't known which file descriptor belongs to which of them, so they
/// are also closed together.
struct HeldFolders::Opened {
  std::vector<wire::sftp::FileReader> folders;
  Places places;
};

HeldFolders::HeldFolders(std::shared_ptr<wire::sftp::Client> client)
    : client_(std::move(client)), strand_(rt::new_wire_strand()), lists_ended_(strand_) {}

Task<FileResult<SureWay>> HeldFolders::open(std::string folder) {
  return rt::on(strand_, open_here(std::move(folder)));
}

Task<bool> HeldFolders::is_at(SureWay way, std::string folder) const {
  co_return co_await client_->read_link(*way) == folder;
}

Task<FileResult<std::vector<Entry>>> HeldFolders::list(Files& files, std::string folder) {
  return rt::on(strand_, list_here(files, std::move(folder)));
}

Task<FileResult<SureWay>> HeldFolders::open_here(std::string folder) {
  if (auto way = co_await find_held(folder)) co_return way;
  wanted_.insert(folder);
  auto turn = co_await turn_.lock();
  if (!has_ways_) CO_TRY(co_await look_for_ways());
  if (!*has_ways_) {
    wanted_.clear();
    co_return nullptr;
  }
  if (wanted_.contains(folder)) CO_TRY(co_await open_all(std::exchange(wanted_, {})));
  auto held = held_.find(folder);
  if (held != held_.end()) co_return held->second.way;
  auto failure = failures_.find(folder);
  co_return other_failure(failure == failures_.end() ? folder_moved : failure->second);
}

Task<SureWay> HeldFolders::find_held(std::string folder) {
  auto held = held_.find(folder);
  if (held == held_.end()) co_return nullptr;
  held->second.used = std::chrono::steady_clock::now();
  auto way = held->second.way;
  if (co_await is_at(way, folder)) co_return way;
  held = held_.find(folder);
  if (held != held_.end() && held->second.way == way) held_.erase(held);
  co_return nullptr;
}

Task<FileResult<std::vector<Entry>>> HeldFolders::list_here(Files& files, std::string folder) {
  {
    auto turn = co_await turn_.lock();
    ++lists_;
  }
  struct End {
    HeldFolders& folders;
    ~End() {
      if (--folders.lists_ == 0) folders.lists_ended_.notify_all();
    }
  } end{*this};
  co_return co_await files.list(std::move(folder));
}

/// Finds out whether the host supports this. Tests with the root folder, which can't be moved, so a failure
/// means that it doesn't.
Task<FileResult<void>> HeldFolders::look_for_ways() {
  auto process = co_await client_->real_path("/proc/self");
  if (!process && process.error().kind != wire::sftp::Failure::Kind::status)
    co_return other_failure(process.error().text());
  bool works = process && process->starts_with("/proc/") && *process != "/proc/self";
  if (works) {
    descriptors_ = *process + "/fd";
    works = co_await open_all({"/"}) && held_.contains("/");
  }
  has_ways_ = works;
  if (!works) log.warn("[SFTP] Root can't be kept from following links on this host in every moment");
  co_return FileResult<void>();
}

Task<FileResult<void>> HeldFolders::open_all(std::set<std::string> folders) {
  while (lists_ > 0) co_await lists_ended_.wait();
  if (held_.size() + folders.size() > most_held) held_.clear();
  failures_.clear();
  auto opened = std::make_shared<Opened>();
  auto open_one = [&](const std::string& folder) -> Task<SftpResult<void>> {
    // "/." makes the server fail for everything but folders: opening a pipe would block the whole server.
    auto file = co_await client_->open_reader(folder + "/.");
    if (file)
      opened->folders.push_back(std::move(*file));
    else
      failures_[folder] = file.error().text();
    co_return SftpResult<void>();
  };
  (void)co_await side_by_side(folders, most_at_once, open_one);
  opened->places = CO_TRY(co_await find_places(opened->folders.size()));
  opened_.push_back(opened);
  for (auto& [way, folder] : opened->places)
    if (folders.contains(folder)) keep(folder, SureWay(opened, &way));
  co_return FileResult<void>();
}

/// Finds the server's descriptors of the `count` folders that were just opened. Succeeds only if the server
/// has exactly that many unknown folders open; then these are the ones.
Task<FileResult<HeldFolders::Places>> HeldFolders::find_places(size_t count) {
  for (int looks = 0; looks < most_looks; ++looks) {
    if (looks > 0) co_await rt::sleep_for(between_looks);  // a cancelled listing may still be open
    auto places = co_await other_places();
    if (places.size() == count) co_return places;
  }
  co_return other_failure("The host is too busy to work in this folder safely as root. Try again.");
}

Task<HeldFolders::Places> HeldFolders::other_places() {
  std::vector<std::shared_ptr<const Opened>> known;  // keeps them open until their descriptors were compared
  for (auto& weak : opened_)
    if (auto opened = weak.lock()) known.push_back(std::move(opened));
  std::erase_if(opened_, [](auto& opened) { return opened.expired(); });

  Places places;
  bool complete = true;
  auto look = [&](const Entry& entry) -> Task<SftpResult<void>> {
    auto way = child_path(descriptors_, entry.name);
    if (std::ranges::any_of(known, [&](auto& opened) { return opened->places.contains(way); }))
      co_return SftpResult<void>();
    Result<Attributes, wire::sftp::Failure> found;
    Result<std::string, wire::sftp::Failure> folder;
    std::vector<Task<>> questions;
    questions.push_back(into(found, client_->stat(way)));
    questions.push_back(into(folder, client_->read_link(way)));
    co_await all_of(std::move(questions));
    if (!found && found.error().kind != wire::sftp::Failure::Kind::status) complete = false;
    if (found && found->is_directory()) places[way] = folder.value_or("");
    co_return SftpResult<void>();
  };
  if (auto entries = co_await client_->read_directory(descriptors_))
    (void)co_await side_by_side(*entries, most_at_once, look);
  co_return complete ? places : Places();
}

void HeldFolders::keep(std::string folder, SureWay way) {
  held_[std::move(folder)] = {std::move(way), std::chrono::steady_clock::now()};
  if (!std::exchange(closing_unused_, true)) rt::spawn(strand_, close_unused(weak_from_this()));
}

/// Closes folders that are no longer used, since a disk with an open folder can't be unmounted.
Task<> HeldFolders::close_unused(std::weak_ptr<HeldFolders> weak) {
  while (true) {
    co_await rt::sleep_for(rest);
    auto self = weak.lock();
    if (!self) co_return;
    auto long_ago = std::chrono::steady_clock::now() - rest;
    std::erase_if(self->held_, [&](auto& held) { return held.second.used < long_ago; });
    self->closing_unused_ = !self->held_.empty();
    if (!self->closing_unused_) co_return;
  }
}

}  // namespace vostel::sessions
