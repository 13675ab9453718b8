#include "sessions/files/watched_copies.h"

#include "base/log.h"
#include "base/random.h"
#include "rt/file_threads.h"
#include "sessions/files/names.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr Log log{"vostel_lib::sftp::watcher"};

constexpr auto quiet = 300ms;        // a program may save in several steps
constexpr auto shortest_visit = 5s;  // a program that ends sooner has passed the file to another one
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

struct CopyKept : WatchChange {
  bool hasChanges;  ///< that the host lacks; otherwise, only the files beside the copy are new
};
BOOST_DESCRIBE_STRUCT(CopyKept, (WatchChange), (hasChanges))

/// Sent while a file is fetched for a program, unless that is done in a moment.
const bridge::EventOf<OpeningProgress> opening_progressed("sftp://opening-progress");
/// A copy's program has ended. The payload is the watch's id.
const bridge::EventOf<std::string> watching_ended("sftp://file-watcher-stopped");
/// Something has happened to a copy, which may have another state now. While that is `away`, pages reconnect
/// to the host.
const bridge::EventOf<WatchInfo> copy_updated("sftp://file-watcher-updated");
/// A program has saved a copy. The page decides whether to upload it.
const bridge::EventOf<WatchChange> copy_saved("sftp://file-watcher-changed");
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

}  // namespace

WatchedCopies::WatchedCopies(account::Scope& scope, const bridge::Events& events, TransferQueue& transfers,
                             FilesOf files_of, fs::path folder)
    : scope_(scope),
      events_(events),
      transfers_(transfers),
      files_of_(std::move(files_of)),
      folder_(std::move(folder)) {
  transfers.watch_uploads(std::bind_front(&WatchedCopies::note_upload, this));
  auto* user = scope_.user_id();
  scope_.spawn(look_through(user ? *user : ""));
}

// Opening

Task<SftpResult<WatchInfo>> WatchedCopies::open_with_external(Opened file, std::string program) {
  auto stop = opening_[file.session_id].try_emplace(file.path, scope_.back_end()).first->second;
  SharedCopy copy;
  for (auto& [id, each] : copies_) {
    // The user may have chosen to leave the host's version there, and wants to see that one now.
    bool is_apart = each->info.state == CopyState::left && each->upload == JobStatus::completed;
    if (each->info.sessionId == file.session_id && each->info.remotePath.bytes == file.path && !is_apart)
      copy = each;
  }
  bool is_new = !copy;
  if (copy) {
    log.debug("[SFTP] open_with_external: reopen — file already watched at {}", copy->info.localPath.bytes);
    CO_TRY(co_await refresh(copy, file, stop));
    if (stop.cancelled()) co_return opening_stopped();
  } else {
    auto fetched = CO_TRY(co_await fetch(file, stop));
    copy = std::make_shared<Copy>(WatchInfo{"", file.session_id, {file.path}, {fetched.path}, {program}},
                                  std::move(fetched), rt::Cancel(scope_.back_end()));
  }
  copy->file.as_root |= file.as_root;
  auto started = start_program(copy, program);
  if (!started && is_new)  // no program has it open, so it must not stay in clear text
    co_await rt::run_blocking([path = copy->file.path] { remove_edit_copy(path); });
  co_return started;
}

void WatchedCopies::stop_opening(const std::string& session_id, const std::string& remote_path) {
  if (auto opening = opening_[session_id].extract(remote_path)) opening.mapped().cancel();
}

/// Fetches a copy, and removes it again if it was stopped or the account has changed meanwhile.
Task<SftpResult<EditCopy>> WatchedCopies::fetch(const Opened& file, rt::Cancel stop) {
  auto& [remote, as_root, session_id, host_name, remote_path] = file;
  if (session_id.empty() || session_id.find_first_of("\\/.") != session_id.npos)
    co_return invalid_input("Invalid SFTP session id");  // it is used as a folder name
  auto* user = scope_.user_id();
  // Programs show the folder's name to tell files with the same name apart.
  std::string host(cut_name(make_local_file_name(host_name), longest_name / 2));
  auto folder = folder_ / session_id / random_hex(host + "-");
  auto progress = std::make_shared<Progress>();
  auto report = [&]() -> Task<> {
    for (;; events_.emit(opening_progressed(), {session_id, {remote_path}, progress->copied}))
      co_await rt::sleep_for(between_reports);
  };
  auto fetching = fetch_edit_copy(remote, remote_path, folder, user ? *user : "", progress);
  auto copy = (co_await stop.run(rt::unless(report(), rt::on(file_strand(), std::move(fetching)))))
                  .value_or(std::nullopt);
  if (copy && !*copy) co_return std::unexpected(std::move(copy->error()));
  auto open = scope_.require_open();
  if (copy && open) co_return std::move(**copy);
  co_await rt::run_blocking([folder] { clear_edit_copies({folder}); });
  if (!copy) co_return opening_stopped();
  co_return invalid_input(std::move(open.error().text));
}

/// Fetches the host's file again, unless the copy has changes that may still be uploaded.
Task<SftpResult<void>> WatchedCopies::refresh(SharedCopy copy, const Opened& file, rt::Cancel stop) {
  auto content = co_await content_of(copy->file.path);
  std::error_code error;
  bool has_changes = content ? *content != copy->file.content : fs::exists(copy->file.path, error);
  if (has_changes) co_return SftpResult<void>();
  auto fresh = CO_TRY(co_await fetch(file, std::move(stop)));
  fresh.remote_path = copy->file.remote_path;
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
  copy->here = fresh.content;
  copy->asked.reset();
  decide(*copy);
  co_return co_await rt::run_blocking([fresh] { return write_note(fresh); });
}

/// Opens a copy in a program. Starts watching the copy, under a new id, unless it is already being watched.
SftpResult<WatchInfo> WatchedCopies::start_program(SharedCopy copy, const std::string& program) {
  if (auto open = scope_.require_open(); !open) return invalid_input(std::move(open.error().text));
  auto folder = FolderWatch::begin(scope_.back_end(), copy->file.path.parent_path());
  if (!folder) return io_error("Failed to watch file: " + folder.error().text);
  auto started = Program::launch_external_program(program, copy->file.path);
  if (!started)
    return std::unexpected(
        SftpError(SftpError::Kind::io, std::move(started.error().text), started.error().kind));
  copy->programs += 1;
  // May outlast the account's scope.
  rt::spawn(scope_.back_end(), wait_for(*started, copy, copy->file.path.parent_path()));
  if (std::exchange(copy->watched, true)) return copy->info;
  copies_.erase(copy->info.watchId);
  copy->info.watchId = new_id();
  copy->info.programPath = {program};
  copies_.emplace(copy->info.watchId, copy);
  log.debug("[FileWatcher] start_watch: Watching {} (watch_id={})", copy->info.localPath.bytes,
            copy->info.watchId);
  scope_.spawn(follow(copy, std::move(*folder)));
  return copy->info;
}

Task<> WatchedCopies::wait_for(Program program, std::weak_ptr<Copy> weak, fs::path folder) {
  auto started = Clock::now();
  co_await program.ended();
  auto copy = weak.lock();
  // Its session has ended, which left the copy to the program.
  if (!copy) co_return co_await rt::run_blocking([folder] { clear_edit_copies({folder}); });
  if (Clock::now() - started < shortest_visit) co_return;
  copy->programs -= 1;
  copy->news.ring();
}

// What happens next

/// Finds a copy's state, see CopyState. Call this after each event.
void WatchedCopies::decide(Copy& copy) {
  using enum CopyState;
  auto state = [&] {
    if (copy.is_uploading()) return copy.upload == JobStatus::conflict ? conflict : uploading;
    if (copy.is_same()) return same;
    bool is_reachable = files_of_(copy.info.sessionId) != nullptr;
    // An upload that was cut off goes on after reconnecting.
    bool has_ended = copy.upload && (is_reachable || copy.upload != JobStatus::failed);
    if (has_ended && copy.here == copy.asked) return left;
    return is_reachable ? changed : away;
  };
  copy.info.state = state();
  events_.emit(copy_updated(), copy.info);
  copy.news.ring();
}

/// Watches a copy until its programs have ended and pages know of the last change.
Task<> WatchedCopies::follow(SharedCopy copy, FolderWatch folder) {
  auto keep_up = [&]() -> Task<> {
    for (bool is_open = true; is_open || copy->has_news();) {
      bool is_saved = co_await rt::unless(copy->news.wait(), folder.changed());
      is_open = copy->programs > 0;
      if (is_saved || !is_open) {
        while (co_await rt::within(quiet, folder.changed())) {
        }
        auto content = co_await content_of(copy->file.path);
        if (content && std::exchange(copy->here, *content) != *content) decide(*copy);
      }
      if (copy->has_news() && copy->info.state == CopyState::changed) co_await ask_for_upload(copy);
    }
  };
  if (!co_await copy->stop.run(keep_up())) co_return;
  copy->watched = false;
  log.info("[FileWatcher] stop_and_notify: auto-stopped watcher {} (program exited, temp file kept)",
           copy->info.watchId);
  events_.emit(watching_ended(), copy->info.watchId);
}

/// Asks pages to upload a copy, unless the host has the same content. First looks whether someone else has
/// changed the host's file.
Task<> WatchedCopies::ask_for_upload(SharedCopy copy) {
  auto& file = copy->file;
  auto path = file.real_path;
  auto remote = files_of_(copy->info.sessionId);
  if (!remote) co_return decide(*copy);
  // Without a limit of its own: a large file takes long to compare, and a silent host may still respond.
  auto there = co_await rt::on(file_strand(), look_at_host(std::move(remote), file));
  bool is_answer = there || there.error().is_answer();
  if (!is_answer) co_await rt::sleep_for(between_attempts);
  if (!is_answer || path != file.real_path) co_return decide(*copy);  // the file was renamed meanwhile
  file.has_rival = !there || (there->content != file.content && there->content != copy->asked &&
                              there->content != copy->here);
  if (!file.has_rival) {
    file.on_host = there->attributes;
    file.content = there->content;
  }
  if (copy->has_news()) {
    copy->asked = copy->here;
    copy->upload.reset();
    copy->question = events_.emit_standing(copy_saved(), change_of(copy->info));
  }
  decide(*copy);
}

void WatchedCopies::note_upload(const TransferJob& job, const Copied* copied) {
  for (auto& [id, copy] : copies_) {
    auto& file = copy->file;
    bool begins = job.status == JobStatus::queued && copy->info.sessionId == job.sessionId &&
                  file.path == job.localPath.bytes && file.real_path == job.remotePath.bytes;
    if (begins) copy->job = job.jobId;
    if (copy->job != job.jobId) continue;
    copy->question.reset();
    copy->upload = job.status;
    if (copied) {
      // If the user has kept both versions, the copy is that of the new file from now on.
      if (copied->target != file.real_path) copy->info.remotePath.bytes = file.real_path = copied->target;
      file.has_rival = false;
      copy->asked = file.content = *copied->content;  // if a program saved meanwhile, perhaps half of that
      file.on_host = {};
      if (job.transferredBytes > small_file) scope_.spawn(look_after_upload(copy, job.transferredBytes));
      rt::spawn(scope_.back_end(), rt::run_blocking([file] { (void)write_note(file); }));
    }
    decide(*copy);
  }
}

/// Notes how a large file looks on the host, so that it needn't be read there before the next save is
/// uploaded. Small ones are: someone else may save one of the same size within the same second.
Task<> WatchedCopies::look_after_upload(SharedCopy copy, uint64_t size) {
  auto& file = copy->file;
  auto path = file.real_path;
  auto content = file.content;
  auto remote = files_of_(copy->info.sessionId);
  if (!remote) co_return;
  auto found = co_await rt::on(file_strand(), remote->stat(path));
  bool is_ours = found && found->size == size && file.real_path == path && file.content == content;
  if (is_ours) file.on_host = *found;
}

Task<Result<void>> WatchedCopies::follow_rename(std::vector<std::string> sessions, std::string from,
                                                std::string to, Task<Result<void>> rename) {
  std::vector<SharedCopy> moving;
  for (auto& [id, copy] : copies_)
    if (std::ranges::find(sessions, copy->info.sessionId) != sessions.end() &&
        (copy->info.remotePath.bytes + "/").starts_with(from + "/"))
      moving.push_back(copy);
  for (auto& copy : moving) copy->is_moving = true;
  // An upload that is under way would create the file again under its old name.
  for (auto& copy : moving) {
    if (copy->is_uploading()) (void)transfers_.cancel(copy->job);
    while (copy->is_uploading() && !copy->stop.cancelled()) co_await rt::sleep_for(between_reports);
  }
  auto renamed = co_await std::move(rename);
  for (auto& copy : moving) {
    if (renamed) {
      copy->former_path = copy->info.remotePath.bytes;
      auto path = copy->info.remotePath.bytes.replace(0, from.size(), to);
      if (auto remote = files_of_(copy->info.sessionId))
        (void)co_await rt::on(file_strand(), find_real_file(std::move(remote), path));
      copy->file.real_path = path;
    }
    copy->is_moving = false;
    copy->asked.reset();
    decide(*copy);
  }
  co_return renamed;
}

std::vector<WatchInfo> WatchedCopies::of_session(const std::string& session_id) const {
  std::vector<WatchInfo> found;
  for (auto& [id, copy] : copies_)
    if (copy->watched && copy->info.sessionId == session_id) found.push_back(copy->info);
  return found;
}

Task<std::optional<EditCopy>> WatchedCopies::find_edited(std::string session, std::string here,
                                                         std::string there) const {
  auto is_edited = [&](auto& entry) {
    auto& copy = *entry.second;
    return copy.info.sessionId == session && copy.file.path == here &&
           (copy.info.remotePath.bytes == there || copy.former_path == there);
  };
  auto found = std::ranges::find_if(copies_, is_edited);
  if (found == copies_.end()) co_return std::nullopt;
  auto copy = found->second;
  while (copy->is_moving && !copy->stop.cancelled()) co_await rt::sleep_for(between_reports);
  co_return copy->file;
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
  copy->here = copy->file.content = crypto::sha256(as_bytes(content));
  CO_TRY(co_await rt::run_blocking([file = copy->file, content = std::move(content)]() -> SftpResult<void> {
    if (auto written = write_file(file.path, as_bytes(content)); !written)
      return io_error(written.error().reason);
    return write_note(file);
  }));
  log.debug("[FileWatcher] write_and_suppress: Updated {} (watcher={})", copy->info.localPath.bytes,
            watch_id);
  co_return SftpResult<void>();
}

// Ending

Task<> WatchedCopies::stop(std::string watch_id) {
  if (auto unsaved = unsaved_.extract(watch_id))
    co_return co_await rt::run_blocking([path = unsaved.mapped().path] { remove_note(path); });
  auto taken = copies_.extract(watch_id);
  if (!taken) co_return;
  log.info("[FileWatcher] stop_watch: Stopped watcher {}", watch_id);
  co_await clear_up(taken.mapped());
}

Task<> WatchedCopies::end_session(std::string session_id) {
  for (auto& [path, stop] : opening_[session_id]) stop.cancel();
  opening_.erase(session_id);
  for (auto& [id, copy] : std::map(copies_)) {
    if (copy->info.sessionId != session_id || !copies_.erase(id)) continue;
    log.info("[FileWatcher] stop_all_for_session: Stopping watcher {} for session {}", id, session_id);
    co_await clear_up(copy);
  }
}

Task<> WatchedCopies::clear_up(SharedCopy copy) {
  copy->stop.cancel();
  co_await rt::run_blocking([file = copy->file] { (void)write_note(file); });
  if (!co_await remove(copy->info)) scope_.spawn(wait_for_late_save(copy->info));
}

/// Deletes a copy, or reports it if the host lacks something that was saved. Returns false if neither was
/// possible because a program has it open.
Task<bool> WatchedCopies::remove(WatchInfo info) {
  fs::path path = info.localPath.bytes;
  auto unsaved = co_await rt::run_blocking([path] { return clear_edit_copies({path.parent_path()}); });
  if (!unsaved.empty()) tell_of_unsaved(info, unsaved.front().has_changes);
  std::error_code error;
  co_return !unsaved.empty() || !fs::exists(path, error);
}

Task<> WatchedCopies::wait_for_late_save(WatchInfo info) {
  auto folder = FolderWatch::begin(scope_.back_end(), fs::path(info.localPath.bytes).parent_path());
  while (folder && !co_await remove(info) && co_await closed_.run(folder->changed())) {
  }
}

/// Cleans up the copies of earlier sessions: of other accounts, and of a run of vostel that was killed.
Task<> WatchedCopies::look_through(std::string user_id) {
  // Never returns if the home folder is on a network drive whose server is gone.
  auto copy_folders = co_await rt::run_abandonable([folder = folder_] { return find_copy_folders(folder); });
  std::erase_if(copy_folders, [this](auto& folder) {  // opened meanwhile
    return opening_.contains(folder.parent_path().filename());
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

void WatchedCopies::reconnected(const std::string& session_id) {
  for (auto& [id, copy] : copies_) {
    if (copy->info.sessionId != session_id) continue;
    if (!copy->upload) copy->asked.reset();  // for an upload before the connection was lost
    decide(*copy);
  }
}

void WatchedCopies::close() {
  closed_.cancel();
  unsaved_.clear();
  if (!copies_.empty())
    log.info("[FileWatcher] stop_all: Stopping {} watcher(s) of the previous account", copies_.size());
  for (auto& [id, copy] : std::exchange(copies_, {})) scope_.spawn(clear_up(copy));
}

}  // namespace vostel::sessions
