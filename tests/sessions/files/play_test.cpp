// Copies, moves and deletes random parts of two trees while servers die, disks fill up and folders disappear.
// What is reported as done must be there, what isn't must be named, one retry must complete it, and nothing
// else may change.
//
// The seeds are always the same. SEEDS=1000 tries more of them, and --gtest_filter='*/57' repeats one.
#include <sys/stat.h>

#include <random>
#include <regex>

#include "file_test.h"
#include "sessions/files/changes.h"
#include "sessions/files/names.h"
#include "sessions/files/prepare_folder.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;

constexpr int steps = 16;  // per seed

int seeds() {
  auto* more = std::getenv("SEEDS");
  return more ? std::atoi(more) : 16;
}

/// Gives up root's rights while this exists: for root, no folder is unreadable or write-protected.
class OrdinaryUser {
 protected:
  OrdinaryUser() { become(user_ == 0 ? 65534 : user_); }
  ~OrdinaryUser() { become(user_); }

 private:
  void become(uid_t user) {
    if (setresuid(user, user, user_) != 0) throw std::runtime_error("can't change the test's user");
  }
  uid_t user_ = geteuid();
};

/// All entries on both sides, by path: the content of files, and the type of others.
using World = std::map<std::string, std::string>;

std::string content_of(const fs::path& path) {
  auto file = read_file(path);
  if (!file) return "unreadable";
  auto text = as_text(*file);
  return text.size() < 200 ? std::string(text)
                           : "hash " + std::to_string(std::hash<std::string_view>()(text));
}

bool is_in(std::string_view path, std::string_view tree) {
  return path.starts_with(tree) && (path.size() == tree.size() || path[tree.size()] == '/');
}

std::string folder_of(const std::string& path) { return fs::path(path).parent_path(); }

struct Copy {
  TransferDirection direction;
  std::string source, target;
  ConflictPolicy policy;
};

enum Obstacle { nothing, server_dies, user_stops, disk_is_full, folder_is_deleted };
constexpr std::string_view words[] = {"", ", the server dies", ", the user stops it", ", the disk is full",
                                      ", someone deletes the target folder"};

class PlayTest : OrdinaryUser, public TransferTest, public testing::WithParamInterface<int> {
 protected:
  PlayTest() {
    signal(SIGXFSZ, SIG_IGN);
    restart();  // the server inherits that
    for (auto& root : roots) plant(root);
  }
  void TearDown() override {
    for (auto& [root, name] : {std::pair(roots[0], "here"), {roots[1], "there"}})
      for (size_t at; (at = story.find(root)) != story.npos;) story.replace(at, root.size(), name);
    if (HasFailure()) std::cout << "The steps so far:" << story << std::endl;
    TransferTest::TearDown();
    for (auto& root : roots)
      for (auto& entry : fs::recursive_directory_iterator(root))
        if (!entry.is_symlink() && entry.is_directory()) fs::permissions(entry, fs::perms::all);
  }

  void restart() {
    start_server(openssh);
    if (caseless) remote = caseless;
    sessions["s"] = remote;
  }

  /// Returns the path at which something is stored.
  std::string stored(const std::string& path) const { return caseless ? caseless->stored(path) : path; }

  void plant(const std::string& root) {
    for (auto folder : {"/tree/Photos", "/tree/photos", "/tree/photos/deep", "/tree/protected",
                        "/tree/locked", "/outside"}) {
      fs::create_directories(stored(root + folder));
      for (std::string name : {"1.JPG", "1.jpg", "caf\xc3\xa9", "cafe\xcc\x81", "caf\xe9", "notes", "notes;1",
                               "line\nbreak", "back\\slash", " -rf "})
        write_text(stored(root + folder + "/" + name), root + folder + "/" + name);
    }
    write_text(root + "/tree/big", std::string(3'000'000, root.back()));
    fs::create_directory_symlink("../outside", root + "/tree/link");
    fs::create_symlink("../../outside/notes", root + "/tree/photos/link");
    mknod((root + "/tree/photos/socket").c_str(), S_IFSOCK | 0600, 0);
    fs::permissions(root + "/tree/photos/notes", fs::perms::none);
    fs::permissions(root + "/tree/protected", fs::perms(0555));
    fs::permissions(root + "/tree/locked", fs::perms::none);
  }

  World look() const {
    World world;
    for (auto& root : roots)
      for (auto& entry :
           fs::recursive_directory_iterator(root, fs::directory_options::skip_permission_denied))
        world[entry.path()] = entry.is_symlink()        ? "link"
                              : entry.is_directory()    ? "folder"
                              : entry.is_regular_file() ? content_of(entry)
                                                        : "socket";
    return world;
  }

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
  std::string pick_folder(const World& world, const std::string& root) {
    std::vector<std::string> found;
    for (auto& [path, content] : world)
      if (is_in(path, root + "/tree") && content == "folder") found.push_back(path);
    return found[below(found.size())];
  }
  /// Returns a folder, but not the whole tree, or one of its entries.
  std::string pick(const World& world, const std::string& root) {
    auto folder = pick_folder(world, root);
    if (folder != root + "/tree" && below(2) == 0) return folder;
    std::vector<std::string> found;
    for (auto& [path, content] : world)
      if (folder_of(path) == folder && content != "link") found.push_back(path);
    return found.empty() ? folder : found[below(found.size())];
  }
  void let_run_for_a_moment() {
    auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(below(size_t{1} << below(16)));
    while (std::chrono::steady_clock::now() < end) context.poll_one();
  }

  // Copying as the pages do it

  void begin(const Copy& copy) {
    bool uploads = copy.direction == TransferDirection::upload;
    auto &local = uploads ? copy.source : copy.target, &there = uploads ? copy.target : copy.source;
    refusal.reset();
    if (!fs::is_directory(copy.source)) {
      queue.add("s", copy.direction, {local, there});
    } else {
      preparing = true;
      rt::spawn(context.get_executor(), copy_folder({"s", copy.direction, local, there, true}));
    }
  }
  Task<> copy_folder(FolderToCopy folder) {
    auto prepared = co_await rt::on(file_strand(), prepare_folder(remote, std::move(folder)));
    if (prepared)
      co_await queue.add(std::move(prepared->batch), std::move(prepared->files));
    else
      refusal = prepared.error().text();
    preparing = false;
  }
  void retry(const Copy& copy) {
    if (refusal) return begin(copy);
    for (auto& job : queue.jobs("s"))
      if (job.status != completed) must(queue.retry(job.jobId));
  }
  /// Waits until all jobs are over, and answers all conflicts.
  void settle(const Copy& copy) {
    while (true) {
      auto jobs = queue.jobs("s");
      auto asks = std::ranges::find(jobs, conflict, &TransferJob::status);
      if (asks != jobs.end())
        must(queue.resolve_batch(asks->jobId, copy.policy));
      else if (preparing || queue.is_busy("s"))
        context.run_one();
      else
        return;
    }
  }

  void obstruct(Obstacle obstacle, const Copy& copy) {
    pid_t writer = copy.direction == TransferDirection::upload && !caseless ? server : 0;
    let_run_for_a_moment();
    if (obstacle == server_dies) kill(server, SIGKILL);
    if (obstacle == user_stops)
      for (auto& job : queue.jobs("s")) must(queue.cancel(job.jobId));
    if (obstacle == disk_is_full) limit_files(writer, below(100'000));
    if (obstacle == folder_is_deleted) fs::rename(folder_of(copy.target), deleted);
    settle(copy);
    if (obstacle == server_dies) restart();
    if (obstacle == disk_is_full) limit_files(writer, RLIM_INFINITY);
  }
  /// Puts back what had arrived before its folder was deleted.
  void put_back(const fs::path& folder) {
    fs::create_directory(folder);
    for (auto& entry : fs::recursive_directory_iterator(deleted)) {
      auto path = folder / entry.path().lexically_relative(deleted);
      bool is_unfinished = path.filename().native().starts_with('.');
      if (!is_unfinished && !fs::exists(path)) fs::copy(entry, path);
    }
    fs::remove_all(deleted);
  }

  /// Returns what there must be after a copy, according to what is reported. Whatever else it may have done,
  /// such as leaving a hidden file, is missing there.
  World expected(const World& before, const Copy& copy) {
    static const std::regex permanent(
        "Permission denied|ymbolic link|links to files|ot a regular file|is a file on|File exists");
    auto explain = [&](const std::string& reason) {
      if (!std::regex_search(reason, permanent)) ADD_FAILURE() << "fails again: " << reason;
    };
    if (refusal) explain(*refusal);
    if (refusal) return before;

    World after = before;
    std::set<std::string> reported;
    for (auto& job : queue.jobs("s")) {
      auto source = job.localPath.bytes, target = job.remotePath.bytes;
      if (copy.direction == TransferDirection::download) std::swap(source, target);
      target = stored(target);
      if (job.status == completed && before.at(source) == "folder") continue;  // its files have jobs
      reported.insert(source);
      if (job.status != completed)
        explain(job.errorMessage.value_or("no reason"));
      else if (copy.policy != ConflictPolicy::skip || !before.contains(target))
        after[target] = content_of(source);
    }
    for (auto& [path, content] : before) {
      if (!is_in(path, copy.source)) continue;
      if (std::ranges::any_of(reported, [&](auto& source) { return is_in(path, source); })) continue;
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
    auto &from = roots[!uploads], &to = roots[uploads];
    auto new_folder = to + "/tree/new " + std::to_string(step);
    if (obstacle == folder_is_deleted) fs::create_directory(new_folder);
    auto before = look();
    Copy copy{uploads ? TransferDirection::upload : TransferDirection::download, pick(before, from)};
    auto same_folder = stored(folder_of(to + copy.source.substr(from.size())));
    auto folder = obstacle == folder_is_deleted                   ? new_folder
                  : below(2) == 0 && before.contains(same_folder) ? same_folder
                                                                  : pick_folder(before, to);
    copy.target = child_path(folder, name_of(copy.source));
    copy.policy =
        std::array{ConflictPolicy::overwrite, ConflictPolicy::skip, ConflictPolicy::rename}[below(3)];
    story += fmt::format("copy {}\n  to {} ({}){}", copy.source, copy.target,
                         boost::describe::enum_to_string(copy.policy, ""), words[obstacle]);
    queue.clear_finished("s");
    begin(copy);
    if (obstacle != nothing) {
      obstruct(obstacle, copy);
      retry(copy);
    }
    settle(copy);
    if (obstacle == folder_is_deleted) put_back(folder);
    check(expected(before, copy));
  }

  /// Makes a change on one side. Returns whether it's reported as done.
  bool change(auto make, Obstacle obstacle, bool is_remote) {
    std::optional<SftpResult<void>> done;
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
    auto to = pick_folder(before, roots[is_remote]) + "/" + std::string(name_of(pick(before, roots[0])));
    story += fmt::format("move {}\n  to {}{}", from, to, words[obstacle]);
    World after;
    for (auto& [path, content] : before)
      after[is_in(path, from) ? stored(to + path.substr(from.size())) : path] = content;
    auto rename = [&](auto files) { return rename_entry(files, from, to); };
    bool is_done = change(rename, obstacle, is_remote);
    // A server may die before it can report that it has moved it.
    check(is_done || (obstacle == server_dies && look() == after) ? after : before);
  }

  void remove(Obstacle obstacle) {
    bool is_remote = below(2) == 0;
    auto before = look();
    auto path = pick(before, roots[is_remote]);
    story += fmt::format("delete {}{}", path, words[obstacle]);
    auto remove = [&](auto files) { return delete_entry(files, path); };
    bool is_done = change(remove, obstacle, is_remote);
    auto after = look();
    std::erase_if(before, [&](auto& entry) {
      return is_in(entry.first, path) && (is_done || !after.contains(entry.first));
    });
    check(before);
  }

  std::minstd_rand random{unsigned(GetParam()) + 1};
  std::array<std::string, 2> roots{local_folder.path(), remote_folder.path()};
  std::shared_ptr<CaselessDisk> caseless =  ///< in place of every fourth host
      GetParam() % 4 == 3 ? std::make_shared<CaselessDisk>(roots[1]) : nullptr;
  std::string deleted = roots[0] + "/deleted";  // a folder that is on its way
  std::string story;
  int step = 0;
  bool preparing = false;
  std::optional<std::string> refusal;  ///< why a folder isn't even in the queue
};
INSTANTIATE_TEST_SUITE_P(, PlayTest, testing::Range(0, seeds()));

TEST_P(PlayTest, ReportsWhatItHasDoneAndDoesNothingElse) {
  for (; step < steps && !HasFailure(); ++step) {
    story += fmt::format("\n{}. ", step + 1);
    bool is_obstructed = step % 2 == 1;
    size_t kind = look().size() > 300 ? 9 : below(10);
    if (kind < 6)
      copy(is_obstructed ? Obstacle(1 + below(4)) : nothing);
    else if (kind < 8)
      move(is_obstructed ? server_dies : nothing);
    else
      remove(is_obstructed ? server_dies : nothing);
  }
}

}  // namespace
}  // namespace vostel::sessions
