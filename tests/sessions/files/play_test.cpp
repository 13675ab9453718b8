// Copies, moves and deletes random parts of two trees while servers die, disks fill up and folders disappear.
// What is reported as done must be there, what isn't must be named, one retry must complete it, and nothing
// else may change.
//
// The seeds are always the same. SEEDS=1000 tries more of them, and --gtest_filter='*/57' repeats one.
#include <sys/stat.h>

#include <random>

#include "file_test.h"
#include "sessions/files/changes.h"
#include "sessions/files/names.h"
#include "sessions/files/prepare_folder.h"
#include "support/terminal_page.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;

constexpr int steps = 16;  // per seed

// The default of 12 is the smallest number that pairs each of the three servers (seed % 3) with
// each of the four kinds of disk (seed % 4).
int seeds() {
  auto* more = std::getenv("SEEDS");
  return more ? std::atoi(more) : 12;
}

/// Gives up root's rights while this exists: for root, no folder is unreadable or write-protected.
class OrdinaryUser {
 public:
  // `user_` has its value by now, as member initializers run before this body. Only root becomes
  // someone else; other users stay who they are.
  OrdinaryUser() { become(user_ == 0 ? 65534 : user_); }
  ~OrdinaryUser() { become(user_); }

 private:
  void become(uid_t user) {
    // The third argument, the saved user, stays the first one, which is what allows the destructor
    // to switch back. The real user has to change as well, since access() goes by that one.
    if (setresuid(user, user, user_) != 0) throw std::runtime_error("can't change the test's user");
  }
  uid_t user_ = geteuid();
};

/// All entries on both sides, by path: the content of files, and the type of others.
using World = std::map<std::string, std::string>;

// Short texts are kept as they are, so that a failure shows which file's content it is. From 200
// bytes on, a hash stands for the content, which keeps the worlds small.
std::string content_of(const fs::path& path) {
  auto file = read_file(path);
  if (!file) return "unreadable";
  auto text = as_text(*file);
  return text.size() < 200 ? std::string(text)
                           : "hash " + std::to_string(std::hash<std::string_view>()(text));
}

// Whether a path is the tree itself or below it. The character after the prefix must be a slash:
// "/tree/photos/deep" is in "/tree/photos", but "/tree/photos2" isn't.
bool is_in(std::string_view path, std::string_view tree) {
  return path.starts_with(tree) && (path.size() == tree.size() || path[tree.size()] == '/');
}

std::string replaced(std::string text, std::string_view old, std::string_view now) {
  // Continues behind the inserted text, so that `now` may contain `old` without being replaced
  // again. `old` must not be empty, as that is found everywhere.
  for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += now.size())
    text.replace(at, old.size(), now);
  return text;
}

std::string folder_of(const std::string& path) { return fs::path(path).parent_path(); }

bool is_folder(const World& world, const std::string& path) {
  auto found = world.find(path);
  return found != world.end() && found->second == "folder";
}

/// This computer's disk. It forgets the content of files that weren't flushed when its power fails.
class ForgetfulDisk final : public LocalFiles {
 public:
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    // Returns here if renaming fails, so only a file that has really got its new name is
    // remembered.
    CO_TRY(co_await LocalFiles::rename(from, to));
    remember(to);
    co_return FileResult<void>();
  }
  Task<FileResult<void>> replace(std::string from, std::string to) override {
    remember(to);
    return LocalFiles::replace(from, to);
  }
  Task<FileResult<void>> flush(std::vector<std::string> paths) override {
    std::scoped_lock lock(mutex_);
    // Goes by the path at the time of the flush. Flushing a file under an earlier name doesn't
    // help the name that it gets later.
    for (auto& path : paths) unflushed_.erase(path);
    return LocalFiles::flush(paths);
  }
  void lose_power() {
    // Takes the whole set, so a file is emptied only once. Files that have been moved or deleted
    // since are passed over.
    for (auto& path : std::exchange(unflushed_, {}))
      if (fs::exists(path)) fs::resize_file(path, 0);
  }

 private:
  void remember(const std::string& path) {
    std::scoped_lock lock(mutex_);
    unflushed_.insert(path);
  }
  std::mutex mutex_;
  std::set<std::string> unflushed_;
};

// What one copy is asked to do, kept so that retry() can begin it again, settle() can answer its
// conflicts and expected() can judge it. `target` is the path of the copied entry itself, not of
// the folder it goes into.
struct Copy {
  TransferDirection direction;
  std::string source, target;
  ConflictPolicy policy;
};

// The order counts: `words` is indexed by it, and the test draws Obstacle(1 + below(5)), which is
// any but `nothing`. A new obstacle needs its words and a higher number there.
enum Obstacle { nothing, server_dies, user_stops, user_pauses, disk_is_full, folder_is_deleted };
constexpr std::string_view words[] = {"",
                                      ", the server dies",
                                      ", the user stops it",
                                      ", the user pauses it",
                                      ", the disk is full",
                                      ", someone deletes the target folder"};

// OrdinaryUser is the first base, so the rights are given up before TransferTest is constructed
// and come back only after it is destroyed.
class PlayTest : OrdinaryUser, public TransferTest, public testing::WithParamInterface<int> {
 protected:
  static void SetUpTestSuite() {
    // No PlayTest exists yet, so the suite has to give up root's rights by itself, here and when
    // it ends.
    OrdinaryUser user;
    // Each command on the host holds a shared lock on the file `limit` through descriptor 9 for as
    // long as it runs, and takes its largest file size from there. archive() writes that size, and
    // takes the lock exclusively to learn that all commands have ended. Without the trap, a write
    // beyond the limit would kill the command instead of failing like one on a full disk.
    page = std::make_unique<test::TerminalPage>(
        "Subsystem sftp /usr/lib/openssh/sftp-server\n"
        "ForceCommand exec 9<limit; flock -s 9; trap '' XFSZ; ulimit -f $(cat limit); "
        "eval \"$SSH_ORIGINAL_COMMAND\"");
    // Must exist before anyone signs in, since every command opens it first.
    write_text(page->server.home() / "limit", "unlimited");
    sign_in();
  }
  static void sign_in() {
    json::object input{{"hostEntryId", "box"}};
    signed_in = page->backend.call("sftp_open_session", {{"input", input}}).at("sessionId");
  }
  static void TearDownTestSuite() {
    OrdinaryUser user;
    page.reset();
  }
  PlayTest() {
    // A write beyond the limit that limit_files() sets then returns an error. Otherwise, the
    // signal would end the whole test.
    signal(SIGXFSZ, SIG_IGN);
    restart();  // the server inherits that
    for (auto& root : roots) plant(root);
  }
  void TearDown() override {
    if (HasFailure())
      std::cout << "The steps of seed " << GetParam() << ":"
                << replaced(replaced(story, roots[0], "here"), roots[1], "there") << std::endl;
    TransferTest::TearDown();
    // Locked and protected folders may have been copied or moved anywhere by now, so all folders
    // are opened, not just the planted ones.
    for (auto& root : roots) unlock(root);
  }
  /// Allows deleting a tree.
  static void unlock(const fs::path& root) {
    // The iterator enters a folder only after the loop's body, so a locked one is open by then.
    // Links are left out because changing their permissions would change what they lead to.
    for (auto& entry : fs::recursive_directory_iterator(root))
      if (!entry.is_symlink() && entry.is_directory()) fs::permissions(entry, fs::perms::all);
  }

  /// Connects again after the server has died. The transfers go on.
  void restart() {
    start_server(std::array{openssh, without_posix_rename, greenend}[size_t(GetParam()) % 3]);
    if (caseless) remote = caseless;
    // The new server is in place and the session no longer counts as lost before the queue hears
    // of it, because that lets its transfers go on.
    sessions[session] = remote;
    lost.clear();
    queue.reconnected(session, true);
  }

  /// Returns the path at which something is stored.
  std::string stored(const std::string& path) const { return caseless ? caseless->stored(path) : path; }

  void plant(const std::string& root) {
    // The names are those that are easily mixed up or mangled: they differ only in case or in how
    // an accent is composed, aren't valid UTF-8, or contain characters that are special to shells
    // and tools. Each file contains the path it was written for, so a mix-up shows as changed
    // content.
    for (auto folder : {"/tree/Photos", "/tree/photos", "/tree/photos/deep", "/tree/protected",
                        "/tree/locked", "/outside"}) {
      fs::create_directories(stored(root + folder));
      for (std::string name : {"1.JPG", "1.jpg", "caf\xc3\xa9", "cafe\xcc\x81", "caf\xe9", "notes", "notes;1",
                               "line\nbreak", "back\\slash", " -rf "})
        write_text(stored(root + folder + "/" + name), root + folder + "/" + name);
    }
    write_text(root + "/tree/photos/big", std::string(3'000'000, root.back()));
    fs::create_hard_link(root + "/tree/photos/big", elsewhere / name_of(root));  // is overwritten in place
    // Both links lead to /outside, which no step picks but look() includes. If something follows a
    // link and writes or deletes there, check() notices it.
    fs::create_directory_symlink("../outside", root + "/tree/link");
    fs::create_symlink("../../outside/notes", root + "/tree/photos/link");
    mknod((root + "/tree/photos/socket").c_str(), S_IFSOCK | 0600, 0);
    // Rights are taken away last, as nothing could be created in these folders afterwards.
    fs::permissions(root + "/tree/photos/notes", fs::perms::none);
    fs::permissions(root + "/tree/protected", fs::perms(0555));
    fs::permissions(root + "/tree/locked", fs::perms::none);
  }

  World look() const {
    World world;
    // Covers the whole roots, not only their trees. Entries below a folder that can't be read,
    // such as the locked one, aren't included, so changes to them go unnoticed until it is opened.
    for (auto& root : roots)
      for (auto& entry :
           fs::recursive_directory_iterator(root, fs::directory_options::skip_permission_denied))
        world[entry.path()] = entry.is_symlink()        ? "link"
                              : entry.is_directory()    ? "folder"
                              : entry.is_regular_file() ? content_of(entry)
                                                        : "socket";
    return world;
  }

  // Compares in both directions, so leftovers such as unfinished files are failures too. All
  // differences are listed instead of stopping at the first.
  void check(const World& expected) {
    auto found = look();
    for (auto& [path, content] : expected)
      if (!found.contains(path))
        ADD_FAILURE() << "missing: " << path;
      else if (found[path] != content)
        ADD_FAILURE() << "changed: " << path << "\n  from " << content << "\n  to " << found[path];
    for (auto& [path, content] : found)
      if (!expected.contains(path)) ADD_FAILURE() << "unexpected: " << path << ": " << content;
  }

  // Random choices

  size_t below(size_t count) { return random() % count; }
  // The tree itself is one of the choices, so entries can also go directly into it. It must exist
  // in `world`: with nothing to choose from, below(0) would divide by zero.
  std::string pick_folder(const World& world, const std::string& root) {
    std::vector<std::string> found;
    for (auto& [path, content] : world)
      if (is_in(path, root + "/tree") && content == "folder") found.push_back(path);
    return found[below(found.size())];
  }
  /// Returns a folder, but not the whole tree, or one of its entries.
  std::string pick(const World& world, const std::string& root) {
    // Choosing the folder first gives a small, deep folder the same chance as a large one. Links
    // aren't picked themselves, but come along with the folder they are in.
    auto folder = pick_folder(world, root);
    if (folder != root + "/tree" && below(2) == 0) return folder;
    std::vector<std::string> found;
    for (auto& [path, content] : world)
      if (folder_of(path) == folder && content != "link") found.push_back(path);
    // A folder without visible entries, such as the locked one, stands for itself.
    return found.empty() ? folder : found[below(found.size())];
  }
  void let_run_for_a_moment() {
    // The length is drawn in two stages, first a power of two up to 2^15 and then a number below
    // it. Very short moments are thus as likely as those of many milliseconds, up to about 33, and
    // obstacles also hit the very beginning.
    auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(below(size_t{1} << below(16)));
    while (std::chrono::steady_clock::now() < end) context.poll_one();
  }

  // Copying as the pages do it

  void begin(const Copy& copy) {
    bool uploads = copy.direction == TransferDirection::upload;
    auto &local = uploads ? copy.source : copy.target, &there = uploads ? copy.target : copy.source;
    refusal.reset();
    // The host's files are on this computer as well, so both kinds of source can be looked at
    // directly. A file goes straight into the queue, while a folder has to be listed first.
    if (!fs::is_directory(copy.source)) {
      queue.add(session, copy.direction, {.local_path = local, .remote_path = there, .local = disk});
    } else {
      // Counted before the coroutine starts, and until its files are in the queue. Otherwise,
      // settle() could find nothing being prepared and an idle queue in between, and return too
      // early.
      ++preparing;
      rt::spawn(context.get_executor(), copy_folder({session, copy.direction, local, there, true, disk}));
    }
  }
  Task<> copy_folder(FolderToCopy folder) {
    auto prepared = co_await rt::on(file_strand(), prepare_folder(remote, std::move(folder)));
    if (prepared)
      co_await queue.add(std::move(prepared->batch), std::move(prepared->files));
    else
      refusal = prepared.error().text();
    --preparing;
  }
  // Continues jobs that have failed or were stopped. A folder that was refused has no jobs, so its
  // copy begins anew, after its parent is created again in case that was the obstacle.
  void retry(const Copy& copy) {
    for (auto& job : queue.jobs(session))
      if (job.status != completed) must(queue.retry(job.jobId));
    if (!refusal) return;
    fs::create_directory(folder_of(copy.target));
    begin(copy);
  }
  /// Waits until all jobs are over, and answers all conflicts.
  void settle(const Copy& copy) {
    while (true) {
      // Read anew in each round, since any handler may change the jobs. Conflicts are answered
      // before waiting, because run_one() blocks and a job that asks doesn't go on by itself.
      auto jobs = queue.jobs(session);
      auto asks = std::ranges::find(jobs, conflict, &TransferJob::status);
      if (asks != jobs.end())
        must(queue.resolve_batch(asks->jobId, copy.policy));
      else if (preparing || queue.is_busy(session))
        context.run_one();
      else
        return;
    }
  }

  void obstruct(Obstacle obstacle, const Copy& copy) {
    // The process whose files are limited is the one that writes: the server for uploads,
    // otherwise this process, which is 0. The caseless disk belongs to this process as well.
    pid_t writer = copy.direction == TransferDirection::upload && !caseless ? server : 0;
    let_run_for_a_moment();
    if (obstacle == server_dies) {
      lost.insert(session);
      kill(server, SIGKILL);
    }
    if (obstacle == user_stops)
      for (auto& job : queue.jobs(session)) must(queue.cancel(job.jobId));
    if (obstacle == user_pauses) {
      for (auto& job : queue.jobs(session)) must(queue.pause(job.jobId));
      let_run_for_a_moment();
      // Some jobs may have ended before the pause reached them, so only those that are really
      // paused are resumed.
      for (auto& job : queue.jobs(session))
        if (job.status == paused) must(queue.resume(job.jobId));
    }
    // The limit is below 2^21 = 2097152 bytes, so the big file with its 3000000 never fits, while
    // the small ones usually do.
    if (obstacle == disk_is_full) limit_files(writer, below(size_t{1} << below(22)));
    // Moving it away takes it from the copy in a single step and keeps its content, so copy() can
    // put it back if the copy was already complete.
    if (obstacle == folder_is_deleted) fs::rename(folder_of(copy.target), deleted);
    // The jobs first come to rest with the obstacle in place. Only then is it lifted, and those
    // that go on by themselves are waited for again.
    settle(copy);
    if (obstacle == server_dies) restart();
    if (obstacle == disk_is_full) limit_files(writer, RLIM_INFINITY);
    settle(copy);
  }
  /// Whether the user could copy an entry to a target.
  static bool is_possible(const World& before, ConflictPolicy policy, const std::string& source,
                          std::string target) {
    if (before.at(source) == "link" || before.at(source) == "socket") return false;
    if (access(source.c_str(), R_OK) != 0) return false;
    if (before.contains(target) && is_folder(before, target) != is_folder(before, source)) return false;
    if (before.contains(target) && before.at(target) == "link") return false;
    // Under this policy, a file whose name is taken gets another one. What matters then is whether
    // its folder can be written to, not the existing file.
    bool is_new_file = policy == ConflictPolicy::rename && !is_folder(before, source);
    // Climbs to the nearest entry that exists: for "/tree/new 3/deep/notes" without "new 3", that
    // is "/tree". An existing file that is to be overwritten is checked itself, as new content
    // doesn't need a writable folder.
    while (!before.contains(target) || (is_new_file && !is_folder(before, target)))
      target = folder_of(target);
    return access(target.c_str(), W_OK | (is_folder(before, target) ? X_OK : 0)) == 0;
  }

  /// Returns what there must be after a copy, according to what is reported. Whatever else it may have done,
  /// such as leaving a hidden file, is missing there.
  World expected(const World& before, const Copy& copy) {
    auto explain = [&](const std::string& source, const std::string& target, const std::string& reason) {
      // After the retry, a failure is only accepted if the rights or the types of the entries
      // explain it.
      if (is_possible(before, copy.policy, source, target))
        ADD_FAILURE() << source << " failed again: " << reason;
    };
    if (refusal) explain(copy.source, stored(copy.target), *refusal);
    // A refused folder has put nothing into the queue, so nothing may have changed.
    if (refusal) return before;

    World after = before;
    std::set<std::string> reported;
    std::map<std::string, std::string> sources;  // by target
    for (auto& job : queue.jobs(session)) {
      auto source = job.localPath.bytes, target = job.remotePath.bytes;
      if (copy.direction == TransferDirection::download) std::swap(source, target);
      // Must be the stored path, since `before` and `after` come from look(), which sees names as
      // they are on the disk.
      target = stored(target);
      if (job.status == completed && before.at(source) == "folder") continue;  // its files have jobs
      reported.insert(source);
      if (job.status != completed)
        explain(source, target, job.errorMessage.value_or("no reason"));
      else if (copy.policy != ConflictPolicy::skip || !before.contains(target)) {
        after[target] = content_of(source);
        // emplace() keeps the first source of a target. The same source again is fine, as a copy
        // may run twice at once, but two different ones, such as 1.JPG and 1.jpg on a caseless
        // disk, mean that one file was lost.
        auto& first = sources.emplace(target, source).first->second;
        if (first != source) ADD_FAILURE() << source << " has replaced " << first;
      }
    }
    for (auto& [path, content] : before) {
      if (!is_in(path, copy.source)) continue;
      // A failed folder's job also answers for everything below it, as is_in() covers the whole
      // tree.
      if (std::ranges::any_of(reported, [&](auto& source) { return is_in(path, source); })) continue;
      // Folders have no need to be named, but must exist, even if empty. With the source
      // "/tree/photos", the entry "/tree/photos/deep" is expected at the target plus "/deep".
      if (content == "folder")
        after[stored(copy.target + path.substr(copy.source.size()))] = content;
      else
        ADD_FAILURE() << "neither copied nor named: " << path;
    }
    return after;
  }

  // The user's steps

  void copy(Obstacle obstacle) {
    bool uploads = below(2) == 0;
    // The first root is this computer, the second the host, so an upload goes from roots[0] to
    // roots[1].
    auto &from = roots[!uploads], &to = roots[uploads];
    auto new_folder = to + "/tree/new " + std::to_string(step);
    // Created before look(), so that it's part of the world to compare with. It has no content
    // that its removal could take along.
    if (obstacle == folder_is_deleted) fs::create_directory(new_folder);
    auto before = look();
    Copy copy{uploads ? TransferDirection::upload : TransferDirection::download, pick(before, from)};
    // The counterpart of the source's folder on the other side. Half of the copies go there if it
    // exists, since that is where names collide and the policy matters.
    auto same_folder = stored(folder_of(to + copy.source.substr(from.size())));
    auto folder = obstacle == folder_is_deleted                     ? new_folder
                  : below(2) == 0 && is_folder(before, same_folder) ? same_folder
                                                                    : pick_folder(before, to);
    copy.target = child_path(folder, name_of(copy.source));
    copy.policy =
        std::array{ConflictPolicy::overwrite, ConflictPolicy::skip, ConflictPolicy::rename}[below(3)];
    bool is_repeated = below(4) == 0;
    story += fmt::format("copy {}{}\n  to {} ({}){}", copy.source, is_repeated ? ", twice at once" : "",
                         copy.target, boost::describe::enum_to_string(copy.policy, ""), words[obstacle]);
    // From here on, the queue lists this copy's jobs only, which expected() relies on.
    queue.clear_finished(session);
    begin(copy);
    if (is_repeated) begin(copy);
    if (obstacle != nothing) {
      obstruct(obstacle, copy);
      retry(copy);
    }
    settle(copy);
    (void)with_files(remote->stat(to));  // by then, the host has also removed unfinished files
    if (obstacle == folder_is_deleted && !fs::exists(folder))
      fs::rename(deleted, folder);  // nothing had failed
    // This folder is inside roots[0], so check() would report it as unexpected.
    fs::remove_all(deleted);
    // Comes before the check: a file that was reported as completed without having been flushed is
    // empty now.
    if (disk) disk->lose_power();
    check(expected(before, copy));
  }

  /// Makes a change on one side. Returns whether it's reported as done.
  bool change(auto make, Obstacle obstacle, bool is_remote) {
    std::optional<SftpResult<void>> done;
    // The coroutine uses this lambda's captures after it is suspended, so the function must not
    // return before `done` is set.
    auto keep = [&]() -> Task<> {
      done = co_await rt::on(file_strand(), make(is_remote ? remote : std::make_shared<LocalFiles>()));
    };
    rt::spawn(context.get_executor(), keep());
    let_run_for_a_moment();
    if (obstacle == server_dies) kill(server, SIGKILL);
    while (!done) context.run_one();
    if (obstacle == server_dies) restart();
    return done->has_value();
  }

  void move(Obstacle obstacle) {
    bool is_remote = below(2) == 0;
    auto before = look();
    auto from = pick(before, roots[is_remote]);
    // The name is taken from an entry that exists, so it's often in use in the new folder as well.
    // That folder may even be inside `from`.
    auto to = pick_folder(before, roots[is_remote]) + "/" + std::string(name_of(pick(before, roots[0])));
    story += fmt::format("move {}\n  to {}{}", from, to, words[obstacle]);
    World after;
    for (auto& [path, content] : before)
      after[is_in(path, from) ? stored(to + path.substr(from.size())) : path] = content;
    auto rename = [&](auto files) { return rename_entry(files, from, to); };
    bool is_done = change(rename, obstacle, is_remote);
    // OpenSSH's server gives a file its new name before it removes the old one, and may die in between, or
    // before it can report that it's done.
    std::error_code ignored;
    // The target is only removed if the source is still there and nothing had the target's name
    // before, so no entry of the user's is lost here.
    if (obstacle == server_dies && look().contains(from) && !before.contains(stored(to)))
      fs::remove(stored(to), ignored);
    // Accepts the complete move or none at all. If the server died, the disk decides which of them
    // it was; any state in between fails.
    check(is_done || (obstacle == server_dies && look() == after) ? after : before);
  }

  void remove(Obstacle obstacle) {
    bool is_remote = below(2) == 0;
    auto before = look();
    auto path = pick(before, roots[is_remote]);
    story += fmt::format("delete {}{}", path, words[obstacle]);
    auto remove = [&](auto files) { return delete_entry(files, path); };
    // The second attempt is only made if the first has failed, and nothing gets in its way.
    bool is_done = change(remove, obstacle, is_remote) || change(remove, nothing, is_remote);
    auto after = look();
    // Deleting a folder may stop halfway, so without success, whatever is gone below `path` is
    // accepted. What remains there, and everything outside it, must be unchanged.
    std::erase_if(before, [&](auto& entry) {
      return is_in(entry.first, path) && (is_done || !after.contains(entry.first));
    });
    check(before);
  }

  /// Runs a page's archive command, which creates `result` on the host or on this computer, and once more if
  /// an obstacle prevents that. Returns whether it's done.
  bool archive(bool is_remote, const std::string& command, json::object arguments, const std::string& result,
               Obstacle obstacle) {
    auto before = look();
    auto limit = page->server.home() / "limit";
    uint64_t room = obstacle == disk_is_full ? below(size_t{1} << below(22)) : RLIM_INFINITY;
    // Set on each attempt, because a retry comes with the arguments of a session that may have
    // ended.
    if (is_remote) arguments["sessionId"] = signed_in;
    if (is_remote && room != RLIM_INFINITY) write_text(limit, std::to_string(room / 1024));
    if (!is_remote) limit_files(0, room);
    auto call = page->backend.begin((is_remote ? "sftp_" : "local_") + command, arguments);
    if (is_remote && obstacle == server_dies) {
      std::this_thread::sleep_for(std::chrono::milliseconds(below(80)));
      page->server.drop_connections();
      // The exclusive lock is granted once no command holds its shared one, so whether the result
      // exists is settled before anyone looks.
      test::run_program({"flock", limit, "true"});  // the command goes on there
    }
    // The answer is lost with the connection, although the command may have succeeded. The
    // result's existence then counts as success, and its content is checked by the caller.
    bool is_done = page->backend.wait(call) || (obstacle == server_dies && fs::exists(result));
    if (is_remote && obstacle == server_dies) sign_in();
    write_text(limit, "unlimited");
    limit_files(0, RLIM_INFINITY);
    if (!is_done) check(before);
    // Calls itself with `nothing` as the obstacle, so there is one retry at most.
    return is_done || (obstacle != nothing && archive(is_remote, command, arguments, result, nothing));
  }

  /// Compresses something on one side. Extracting it on either side must restore the same, also with plain
  /// tools.
  void compress(Obstacle obstacle) {
    bool is_remote = below(2) == 0, is_zip = below(2) == 0;
    auto before = look();
    auto source = pick(before, roots[is_remote]), folder = folder_of(source);
    auto format = is_zip ? "zip" : "tar.gz";
    auto path = fmt::format("{}/archive {}.{}", folder, step, format), extracted = folder + "/extracted";
    story += fmt::format("compress {} as {}{}", source, format, words[obstacle]);
    auto is_closed = [&](auto& entry) {
      bool needs_all = is_folder(before, entry.first);
      return is_in(entry.first, source) && access(entry.first.c_str(), R_OK | (needs_all ? X_OK : 0)) != 0;
    };
    // A single unreadable entry anywhere in the source makes the whole archive impossible, and so
    // does a folder that can't take the new file. Sockets inside a folder don't; they are just
    // left out.
    bool is_possible = before[source] != "socket" && std::ranges::none_of(before, is_closed) &&
                       access(folder.c_str(), W_OK) == 0;
    auto text = [](std::string_view path) { return json::string(to_page(path)); };
    json::object creation{{"baseDir", text(folder)},
                          {"sourceNames", json::array{text(name_of(source))}},
                          {"outputName", text(name_of(path))},
                          {"format", format}};
    // Works both ways: what is possible must succeed, and what isn't must not be reported as done.
    EXPECT_EQ(archive(is_remote, "create_archive", creation, path, obstacle), is_possible);
    if (!fs::exists(path)) return;

    auto expected = before;
    // The archive's own bytes can't be foretold, so they are taken as they are. Extracting it
    // shows whether they are right.
    expected[path] = content_of(path);
    expected[extracted] = "folder";
    for (auto& [path, content] : before) {
      if (!is_in(path, source) || content == "socket") continue;
      auto name = path.substr(folder.size());
      // This finds only the lone byte of "caf\xe9", which becomes four characters. The composed
      // accent is the bytes c3 a9 and isn't touched.
      if (is_zip) name = replaced(name, "\xe9", "\\xe9");  // it has only UTF-8
      expected[extracted + name] = content;
    }
    size_t way = below(4);
    if (is_zip && way == 0) way = 1;  // here, the library would change how accents are stored
    json::object extraction{{"archivePath", text(path)}, {"destinationDir", text(extracted)}};
    story += std::array{", extract it here", ", extract it there", "", ""}[way];
    if (way < 2)
      EXPECT_TRUE(archive(way == 1, "extract_archive", extraction, extracted, obstacle));
    else if (is_zip)  // keeps ";1" and line breaks
      test::run_program({"env", "LC_ALL=C.UTF-8", "unzip", "-q^V", path, "-d", extracted});
    else
      test::run_program({"tar", "-xf", path, "--one-top-level=" + extracted});
    check(expected);
    // Extracted folders keep their rights, so they may have to be opened before they can be
    // deleted. The archive stays, as material for later steps, but the folder must go, since the
    // next extraction here uses the same name.
    unlock(extracted);
    fs::remove_all(extracted);
  }

  static inline json::value signed_in;                     ///< the page's file session
  static inline std::unique_ptr<test::TerminalPage> page;  ///< compresses and extracts, here and on the host
  // One is added because this generator treats a seed of 0 like 1, which would make the first two
  // seeds the same.
  std::minstd_rand random{unsigned(GetParam()) + 1};
  // Declared before `caseless` and `deleted`, which are initialized from it.
  std::array<std::string, 2> roots{local_folder.path(), remote_folder.path()};
  std::shared_ptr<CaselessDisk> caseless =  ///< in place of every fourth host
      GetParam() % 4 == 3 ? std::make_shared<CaselessDisk>(roots[1]) : nullptr;
  std::shared_ptr<ForgetfulDisk> disk = GetParam() % 4 == 1 ? std::make_shared<ForgetfulDisk>() : nullptr;
  std::string deleted = roots[0] + "/deleted";  // a folder that is on its way
  test::TempFolder elsewhere;                   // has further names of some files
  std::string session = "s", story;
  // Also part of the names of new folders and archives, which keeps them distinct within a seed.
  int step = 0;
  int preparing = 0;                   ///< folders
  std::optional<std::string> refusal;  ///< why a folder isn't even in the queue
};
INSTANTIATE_TEST_SUITE_P(, PlayTest, testing::Range(0, seeds()));

TEST_P(PlayTest, ReportsWhatItHasDoneAndDoesNothingElse) {
  // Ends at the first failure, so the story that TearDown() prints ends with the step that failed.
  for (; step < steps && !HasFailure(); ++step) {
    story += fmt::format("\n{}. ", step + 1);
    bool is_obstructed = step % 2 == 1;
    // Copies and extracted archives make the trees grow, so beyond 300 entries, the step is always
    // a deletion. Otherwise, of ten steps, about two compress, four copy, two move and two delete.
    size_t kind = look().size() > 300 ? 9 : below(10);
    if (kind < 2)
      compress(!is_obstructed ? nothing : below(2) == 0 ? disk_is_full : server_dies);
    else if (kind < 6)
      copy(is_obstructed ? Obstacle(1 + below(5)) : nothing);
    else if (kind < 8)
      move(is_obstructed ? server_dies : nothing);
    else
      remove(is_obstructed ? server_dies : nothing);
  }
}

}  // namespace
}  // namespace vostel::sessions
