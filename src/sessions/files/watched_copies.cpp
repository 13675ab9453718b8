#include "sessions/files/watched_copies.h"

#include "base/log.h"
#include "base/random.h"
#include "rt/file_threads.h"
#include "sessions/files/checksum.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr Log log{"vostel_lib::sftp::watcher"};

constexpr auto quiet = 300ms;        // a program may save in several steps
constexpr auto shortest_visit = 5s;  // a program that ends sooner has passed the file to another one
constexpr auto longest_look = 10s;
constexpr auto between_attempts = 1s;
constexpr auto between_reports = 100ms;

struct OpeningProgress {
  std::string sessionId;
  PagePath remotePath;
  uint64_t transferredBytes;
};
BOOST_DESCRIBE_STRUCT(OpeningProgress, (), (sessionId, remotePath, transferredBytes))

struct WatchChange {
  std::string watchId, sessionId;
  PagePath localPath, remotePath;
};
BOOST_DESCRIBE_STRUCT(WatchChange, (), (watchId, sessionId, localPath, remotePath))

struct CopySaved : WatchChange {
  PagePath realPath;  ///< the host's file; differs from `remotePath` if a part of that is a link
  bool hostChanged;   ///< by another program or user, as far as is known
};
BOOST_DESCRIBE_STRUCT(CopySaved, (WatchChange), (realPath, hostChanged))

struct CopyKept : WatchChange {
  bool hasChanges;  ///< that the host lacks; otherwise, only the files beside the copy are new
};
BOOST_DESCRIBE_STRUCT(CopyKept, (WatchChange), (hasChanges))

/// Sent while a file is fetched for a program, unless that is done in a moment.
const bridge::EventOf<OpeningProgress> opening_progressed("sftp://opening-progress");
/// A copy's program has ended. The payload is the watch's id.
const bridge::EventOf<std::string> watching_ended("sftp://file-watcher-stopped");
/// A program has saved a copy. The page decides whether to upload it.
const bridge::EventOf<CopySaved> copy_saved("sftp://file-watcher-changed");
/// A copy stays on this computer because its last change hasn't reached the host, or because the user has
/// saved other files beside it. Sent again after each unlock until the watch is stopped.
const bridge::EventOf<CopyKept> copy_kept("sftp://file-watcher-kept");

WatchChange change_of(const WatchInfo& info) {
  return {info.watchId, info.sessionId, info.localPath, info.remotePath};
}

std::unexpected<SftpError> opening_stopped() {
  return invalid_input("Opening stopped", ErrorKind::cancelled);
}

Task<std::optional<crypto::Digest>> content_of(fs::path file) {
  return rt::run_blocking([file = std::move(file)] { return checksum_of(file); });
}

/// Whether a copy with this content may have changes that its host's file lacks. Without a content, the copy
/// couldn't be read.
bool may_have_changes(const EditCopy& copy, const std::optional<crypto::Digest>& content) {
  std::error_code error;
  return content ? *content != copy.content : fs::exists(copy.path, error);
}

Task<FileResult<crypto::Digest>> content_on_host(Files& remote, std::string path,
                                                 std::optional<uint64_t> size) {
  auto file = CO_TRY(co_await remote.read(std::move(path), size));
  Checksum checksum;
  Bytes piece(128 * 1024);
  while (size_t count = CO_TRY(co_await file->read(piece))) checksum.add(ByteView(piece).first(count));
  co_return checksum.finish();
}

/// Whether a host's file has the same content as its local copy.
Task<bool> is_on_host(std::shared_ptr<Files> remote, std::string remote_path, EditCopy copy,
                      crypto::Digest content) {
  std::error_code error;
  auto found = co_await remote->stat(remote_path);
  if (!found || found->size != fs::file_size(copy.path, error)) co_return false;
  co_return co_await content_on_host(*remote, remote_path, found->size) == content;
}

/// Returns the attributes of the host's file if its size and time match `last`, or if it has one of these
/// contents. Otherwise someone else has changed it.
Task<FileResult<std::optional<Attributes>>> find_ours(std::shared_ptr<Files> remote, std::string path,
                                                      Attributes last, std::set<crypto::Digest> contents) {
  auto found = CO_TRY(co_await remote->stat(path));
  bool is_same =
      found.size == last.size && found.times && last.times && found.times->modified == last.times->modified;
  if (is_same || contents.contains(CO_TRY(co_await content_on_host(*remote, path, found.size))))
    co_return found;
  co_return std::nullopt;
}

}  // namespace

WatchedCopies::WatchedCopies(account::Scope& scope, const bridge::Events& events, TransferQueue& transfers,
                             FilesOf files_of, fs::path folder)
    : scope_(scope), events_(events), files_of_(std::move(files_of)), folder_(std::move(folder)) {
  transfers.watch_uploads(std::bind_front(&WatchedCopies::note_upload, this));
  auto* user = scope_.user_id();
  scope_.spawn(look_through(user ? *user : ""));
}

// Opening

Task<SftpResult<WatchInfo>> WatchedCopies::open_with_external(std::shared_ptr<Files> remote, bool as_root,
                                                              std::string session_id, std::string remote_path,
                                                              std::string program) {
  auto stop = opening_.try_emplace({session_id, remote_path}, scope_.back_end()).first->second;
  auto copy = find(session_id, remote_path);
  bool is_new = !copy;
  if (copy) {
    log.debug("[SFTP] open_with_external: reopen — file already watched at {}", copy->info.localPath.bytes);
    CO_TRY(co_await refresh(copy, std::move(remote), stop));
    if (stop.cancelled()) co_return opening_stopped();
  } else {
    auto file = CO_TRY(co_await fetch(std::move(remote), session_id, remote_path, stop));
    WatchInfo info{new_id(), session_id, {remote_path}, {file.path}, {program}};
    copy = std::make_shared<Copy>(scope_.back_end(), std::move(info), std::move(file));
    copies_.emplace(copy->info.watchId, copy);
  }
  copy->as_root |= as_root;
  auto started = start_program(copy, program);
  if (!started && is_new) {  // no program has it open, so it must not stay in clear text
    copies_.erase(copy->info.watchId);
    co_await rt::run_blocking([path = copy->file.path] { remove_edit_copy(path); });
  }
  co_return started;
}

void WatchedCopies::stop_opening(const std::string& session_id, const std::string& remote_path) {
  if (auto opening = opening_.extract({session_id, remote_path})) opening.mapped().cancel();
}

/// Fetches a copy, and removes it again if it was stopped or the account has changed meanwhile.
Task<SftpResult<EditCopy>> WatchedCopies::fetch(std::shared_ptr<Files> remote, std::string session_id,
                                                std::string remote_path, rt::Cancel stop) {
  if (session_id.empty() || session_id.find_first_of("\\/.") != session_id.npos)
    co_return invalid_input("Invalid SFTP session id");  // it is used as a folder name
  auto* user = scope_.user_id();
  auto folder = folder_ / session_id / random_hex();
  auto progress = std::make_shared<Progress>();
  auto report = [&]() -> Task<> {
    for (;; events_.emit(opening_progressed(), {session_id, {remote_path}, progress->copied}))
      co_await rt::sleep_for(between_reports);
  };
  auto fetching = fetch_edit_copy(std::move(remote), remote_path, folder, user ? *user : "", progress);
  auto file = (co_await stop.run(rt::unless(report(), rt::on(file_strand(), std::move(fetching)))))
                  .value_or(std::nullopt);
  if (file && !*file) co_return std::unexpected(std::move(file->error()));
  auto open = scope_.require_open();
  if (file && open) co_return std::move(**file);
  co_await rt::run_blocking([folder] { clear_edit_copies({folder}); });
  if (!file) co_return opening_stopped();
  co_return invalid_input(std::move(open.error().text));
}

WatchedCopies::SharedCopy WatchedCopies::find(const std::string& session_id,
                                              const std::string& remote_path) const {
  for (auto& [id, copy] : copies_)
    if (copy->info.sessionId == session_id && copy->info.remotePath.bytes == remote_path) return copy;
  return nullptr;
}

/// Fetches the host's file again, unless the copy has changes that may still be uploaded. Those that the user
/// has skipped go to another copy.
Task<SftpResult<void>> WatchedCopies::refresh(SharedCopy copy, std::shared_ptr<Files> remote,
                                              rt::Cancel stop) {
  auto content = co_await content_of(copy->file.path);
  if (content && content == copy->skipped) {
    auto aside = CO_TRY(co_await rt::run_blocking([file = copy->file] { return duplicate_edit_copy(file); }));
    copy->file.content = *content;
    tell_of_unsaved({new_id(), copy->info.sessionId, copy->info.remotePath, {aside.path}, {}}, true);
  }
  if (may_have_changes(copy->file, content)) co_return SftpResult<void>();
  auto fresh = CO_TRY(
      co_await fetch(std::move(remote), copy->info.sessionId, copy->info.remotePath.bytes, std::move(stop)));
  auto from = std::exchange(fresh.path, copy->file.path);
  // The user may have saved meanwhile.
  auto replaced = co_await rt::run_blocking([from, fresh, content]() -> SftpResult<bool> {
    std::error_code error;
    bool same = checksum_of(fresh.path) == content;
    if (same && content != fresh.content) fs::rename(from, fresh.path, error);  // else programs would warn
    remove_edit_copy(from);
    if (error) return io_error(error.message());
    return same;
  });
  if (!CO_TRY(std::move(replaced))) co_return SftpResult<void>();
  copy->file = fresh;
  copy->known = fresh.content;
  copy->ours = {fresh.content};
  co_return co_await rt::run_blocking([fresh] { return write_note(fresh); });
}

/// Opens a copy in a program. Starts watching the copy, under a new id, unless it is already being watched.
SftpResult<WatchInfo> WatchedCopies::start_program(SharedCopy copy, const std::string& program) {
  if (copy->watched) {
    TRY(launch(copy, program));
    return copy->info;
  }
  if (auto open = scope_.require_open(); !open) return invalid_input(std::move(open.error().text));
  auto folder = FolderWatch::begin(scope_.back_end(), copy->file.path.parent_path());
  if (!folder) return io_error("Failed to watch file: " + folder.error().text);
  auto watched = std::make_shared<Copy>(scope_.back_end(), copy->info, copy->file);
  watched->info.watchId = new_id();
  watched->info.programPath = {program};
  watched->as_root = copy->as_root;
  TRY(launch(watched, program));
  log.debug("[FileWatcher] start_watch: Watching {} (watch_id={})", watched->info.localPath.bytes,
            watched->info.watchId);
  watched->watched = true;
  copies_.erase(copy->info.watchId);
  copies_.emplace(watched->info.watchId, watched);
  scope_.spawn(follow(watched, std::move(*folder)));
  return watched->info;
}

SftpResult<void> WatchedCopies::launch(const SharedCopy& copy, const std::string& program) {
  auto started = Program::launch_external_program(program, copy->file.path);
  if (!started)
    return std::unexpected(
        SftpError(SftpError::Kind::io, std::move(started.error().text), started.error().kind));
  copy->programs += 1;
  // May outlast the account's scope.
  rt::spawn(scope_.back_end(), wait_for(*started, copy, copy->file.path.parent_path()));
  return {};
}

Task<> WatchedCopies::wait_for(Program program, std::weak_ptr<Copy> weak, fs::path folder) {
  auto started = Clock::now();
  co_await program.ended();
  auto copy = weak.lock();
  // Its session has ended, which left the copy to the program. What it has saved stays: see
  // report_late_save().
  if (!copy) co_return co_await rt::run_blocking([folder] { clear_edit_copies({folder}); });
  if (Clock::now() - started < shortest_visit) co_return;
  copy->programs -= 1;
  copy->program_ended.notify_all();
}

// Watching

Task<> WatchedCopies::follow(SharedCopy copy, FolderWatch folder) {
  if (!co_await copy->stop.run(report_changes(copy, folder))) co_return;
  copy->watched = false;
  log.info("[FileWatcher] stop_and_notify: auto-stopped watcher {} (program exited, temp file kept)",
           copy->info.watchId);
  events_.emit(watching_ended(), copy->info.watchId);
}

/// Reports saved changes until the programs have ended, and then checks once more.
Task<> WatchedCopies::report_changes(SharedCopy copy, FolderWatch& folder) {
  auto closed = [](Copy& copy) -> Task<> {
    while (copy.programs > 0) co_await copy.program_ended.wait();
  };
  for (bool is_open = true; is_open || copy->programs > 0;) {
    is_open = co_await rt::unless(closed(*copy), folder.changed());
    while (co_await rt::within(quiet, folder.changed())) {
    }
    auto content = co_await content_of(copy->file.path);
    if (!content || *content == copy->known) continue;
    copy->known = *content;
    bool is_ours = co_await is_ours_on_host(copy);
    copy->ours.insert(*content);
    events_.emit(copy_saved(), {change_of(copy->info), {copy->file.real_path}, !is_ours});
  }
}

/// Whether the host's file is still the one that was fetched, or that a page has uploaded since. Waits until
/// the host can be reached, perhaps in another session: see take_over().
Task<bool> WatchedCopies::is_ours_on_host(SharedCopy copy) {
  for (;; co_await rt::sleep_for(between_attempts)) {
    auto remote = files_of_(copy->info.sessionId);
    if (!remote) continue;
    auto look = find_ours(remote, copy->file.real_path, copy->file.on_host, copy->ours);
    // Without a limit of its own: a large file takes long to compare, and a silent host may still respond.
    auto found = co_await rt::on(file_strand(), std::move(look));
    if (found && *found) copy->file.on_host = **found;
    if (found) co_return found->has_value();
    if (found.error().is_answer()) co_return false;  // it is gone or can't be read
  }
}

std::vector<WatchInfo> WatchedCopies::of_session(const std::string& session_id) const {
  std::vector<WatchInfo> found;
  for (auto& [id, copy] : copies_)
    if (copy->watched && copy->info.sessionId == session_id) found.push_back(copy->info);
  return found;
}

std::string WatchedCopies::session_of(const std::string& watch_id) const {
  auto found = copies_.find(watch_id);
  return found == copies_.end() ? "" : found->second->info.sessionId;
}

bool WatchedCopies::is_roots(const std::string& session_id, const std::string& local_path) const {
  return std::ranges::any_of(copies_, [&](auto& entry) {
    auto& copy = *entry.second;
    return copy.as_root && copy.info.sessionId == session_id && copy.file.path == local_path;
  });
}

size_t WatchedCopies::count() const {
  return size_t(std::ranges::count_if(copies_, [](auto& entry) { return entry.second->watched; }));
}

Task<SftpResult<void>> WatchedCopies::write(std::string watch_id, std::string content) {
  auto found = copies_.find(watch_id);
  if (found == copies_.end()) {
    log.warn("[FileWatcher] write_and_suppress: Unknown watcher {}", watch_id);
    co_return SftpResult<void>();
  }
  auto copy = found->second;
  copy->known = copy->file.content = crypto::sha256(as_bytes(content));
  copy->ours.insert(copy->known);
  CO_TRY(co_await rt::run_blocking([file = copy->file, content = std::move(content)]() -> SftpResult<void> {
    if (auto written = write_file(file.path, as_bytes(content)); !written)
      return io_error(written.error().reason);
    return write_note(file);
  }));
  log.debug("[FileWatcher] write_and_suppress: Updated {} (watcher={})", copy->info.localPath.bytes,
            watch_id);
  co_return SftpResult<void>();
}

/// Notes that the host has a copy's content: then the copy can be deleted, even without a connection. If the
/// user has kept both versions, the copy is that of the new file from now on.
void WatchedCopies::note_upload(const TransferJob& job, const Copied* copied) {
  for (auto& [id, copy] : copies_) {
    auto& file = copy->file;
    if (copy->info.sessionId != job.sessionId || file.path != job.localPath.bytes ||
        file.real_path != job.remotePath.bytes)
      continue;
    if (!copied) {
      copy->skipped = copy->known;
      continue;
    }
    file.real_path = copied->target;
    file.content = *copied->content;
    rt::spawn(scope_.back_end(), rt::run_blocking([file] { (void)write_note(file); }));
  }
}

// Ending

Task<> WatchedCopies::stop(std::string watch_id, std::shared_ptr<Files> remote) {
  if (auto unsaved = unsaved_.extract(watch_id))
    co_return co_await rt::run_blocking([path = unsaved.mapped().path] { remove_note(path); });
  auto taken = copies_.extract(watch_id);
  if (!taken) co_return;
  log.info("[FileWatcher] stop_watch: Stopped watcher {}", watch_id);
  co_await clear_up(taken.mapped(), std::move(remote));
}

Task<> WatchedCopies::end_session(std::string session_id, std::shared_ptr<Files> remote) {
  for (auto& [file, stop] : opening_)
    if (file.first == session_id) stop.cancel();
  std::erase_if(opening_, [&](auto& opening) { return opening.first.first == session_id; });
  std::vector<SharedCopy> ending;
  std::erase_if(copies_, [&](auto& entry) {
    bool ends = entry.second->info.sessionId == session_id;
    if (ends) ending.push_back(entry.second);
    return ends;
  });
  for (auto& copy : ending) {
    log.info("[FileWatcher] stop_all_for_session: Stopping watcher {} for session {}", copy->info.watchId,
             session_id);
    co_await clear_up(copy, remote);
  }
}

Task<> WatchedCopies::clear_up(SharedCopy copy, std::shared_ptr<Files> remote) {
  copy->stop.cancel();
  auto content = co_await content_of(copy->file.path);
  bool has_changes = may_have_changes(copy->file, content);
  if (has_changes && content && remote) {
    auto same = co_await rt::within(
        longest_look, rt::on(file_strand(), is_on_host(std::move(remote), copy->info.remotePath.bytes,
                                                       copy->file, *content)));
    has_changes = !same || !*same;
  }
  if (has_changes || co_await rt::run_blocking([path = copy->file.path] { return has_company(path); }))
    tell_of_unsaved(copy->info, has_changes);
  else if (co_await rt::run_blocking([path = copy->file.path] {
             bool stays = is_in_use(path);
             if (!stays) remove_edit_copy(path);
             return stays;
           }))
    scope_.spawn(report_late_save(copy->info, copy->file));
}

/// Waits until a program saves a copy whose session has ended, or until the copy is deleted with the
/// program's end.
Task<> WatchedCopies::report_late_save(WatchInfo info, EditCopy file) {
  auto folder = FolderWatch::begin(scope_.back_end(), file.path.parent_path());
  if (!folder) co_return;  // reported at the next unlock
  std::error_code error;
  while (fs::exists(file.path, error)) {
    if (may_have_changes(file, co_await content_of(file.path))) co_return tell_of_unsaved(info, true);
    if (!co_await closed_.run(folder->changed())) co_return;
  }
}

/// Cleans up the copies of earlier sessions: of other accounts, and of a run of vostel that was killed.
Task<> WatchedCopies::look_through(std::string user_id) {
  // Never returns if the home folder is on a network drive whose server is gone.
  auto copy_folders = co_await rt::run_abandonable([folder = folder_] { return find_copy_folders(folder); });
  std::erase_if(copy_folders, [this](auto& folder) {  // opened meanwhile
    auto session_id = folder.parent_path().filename().native();
    return std::ranges::any_of(opening_, [&](auto& file) { return file.first.first == session_id; });
  });
  if (copy_folders.empty()) co_return;
  auto unsaved = co_await rt::run_blocking(
      [copy_folders = std::move(copy_folders)] { return clear_edit_copies(copy_folders); });
  for (auto& copy : unsaved) {
    std::string session_id = copy.path.parent_path().parent_path().filename();
    if (copy.user_id == user_id)
      tell_of_unsaved({new_id(), std::move(session_id), {copy.remote_path}, {copy.path}, {}},
                      copy.has_changes);
  }
}

Task<std::vector<PagePath>> WatchedCopies::unsaved_of(std::string user_id) const {
  return rt::run_blocking([folder = folder_, user_id = std::move(user_id)] {
    std::vector<PagePath> files;
    for (auto& copy : find_unsaved_copies(folder, user_id)) files.push_back({copy.remote_path});
    return files;
  });
}

void WatchedCopies::tell_of_unsaved(const WatchInfo& info, bool has_changes) {
  if (!scope_.is_open()) return;  // reported when the vault is next unlocked
  unsaved_[info.watchId] = {info.localPath.bytes,
                            events_.emit_standing(copy_kept(), {change_of(info), has_changes})};
}

void WatchedCopies::take_over(const std::string& lost_session, const std::string& session_id) {
  for (auto& [id, copy] : copies_)
    if (copy->info.sessionId == lost_session) copy->info.sessionId = session_id;
}

void WatchedCopies::close() {
  closed_.cancel();
  unsaved_.clear();
  if (!copies_.empty())
    log.info("[FileWatcher] stop_all: Stopping {} watcher(s) of the previous account", copies_.size());
  for (auto& [id, copy] : std::exchange(copies_, {})) scope_.spawn(clear_up(copy, nullptr));
}

}  // namespace vostel::sessions
