/*
 * Runs automatic backups against a temporary folder and checks when a file is written, which old
 * files remain and what happens on failure. Each test turns backups on, which stores the settings
 * in the account's file, then calls run with a chosen date and time and looks at the folder. State
 * is carried from run to run by that account file and the backup folder, so the order of the calls
 * within a test matters. Retention is also tested without running a backup, through
 * remove_old_files and dates_to_keep.
 */
#include "vault/backup/automatic.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <fstream>

#include "support/temp_folder.h"
#include "vault/vault.h"

namespace vostel::vault::backup {
namespace {

using crypto::Key32;
using std::chrono::days;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr Date first_day = std::chrono::year(2026) / 1 / 1;

class AutomaticBackups : public Vault {
 protected:
  AutomaticBackups() {
    std::array<uint8_t, 32> bytes;
    // Replaces the random key of the member initializer with the bytes 0 to 31, so that the tests
    // start from the same key each time.
    for (uint8_t at = 0; at < 32; ++at) bytes[at] = at;
    data_key = Key32(std::move(bytes));
    for (auto id : {"h1", "h2"})
      contents.entries.push_back({Vault::seal(id, {{"name", id}}, "unknown"), "host"});
  }

  // Opens the account file anew for each call, so a test sees what was stored and not what an
  // earlier object remembers.
  AccountFile account(std::string user_id = "u1") { return must(AccountFile::of(folder / "data", user_id)); }
  void turn_on(std::string where = "backups") {
    // A low cost keeps the tests fast, as the password's key is derived again whenever backups are
    // turned on or a file is opened.
    constexpr crypto::Argon2Cost cheap{8192, 1, 1};
    auto key = Key32::random();
    must(enable(account(), folder / where, must(create_backup_recipient("password", key, cheap)), key,
                data_key, 5));
  }
  // The date goes into the file name, while the time ends up in exportedAt and lastBackupAt. Tests
  // can therefore move one without the other.
  Result<AutoBackupRunResult> run_on(Date today, int64_t now = 100) {
    return backup::run(account(), VaultExport(EntryCipher(keys, teams()), teams()), data_key, contents,
                       {now, today});
  }
  /// The days with a remaining backup, counted from the first day.
  std::vector<int> days_left() {
    std::vector<int> left;
    // Names that are not in the map, such as those of another user or with an added suffix, are
    // passed over.
    for (auto& file : fs::directory_iterator(folder / "backups"))
      if (auto day = day_of_name.find(file.path().filename()); day != day_of_name.end())
        left.push_back(day->second);
    // A directory is listed in no particular order.
    std::ranges::sort(left);
    return left;
  }
  std::string text(const fs::path& path) { return std::string(as_text(must(read_file(path)))); }

  test::TempFolder folder;
  Key32 data_key = Key32::random();
  BackupContents contents;
  // Turns file names back into days without parsing them. The range must cover the largest day in
  // use, which is 1201 while the clock is wrong.
  const std::map<std::string, int> day_of_name = [] {
    std::map<std::string, int> days_by_name;
    for (int day = 0; day < 1500; ++day) days_by_name[dated_file_name("u1", first_day + days(day))] = day;
    return days_by_name;
  }();
};

TEST_F(AutomaticBackups, AreWrittenOnlyWhenSomethingChanged) {
  EXPECT_EQ(run_on(first_day).error().text, "Automatic backup is off");
  turn_on();
  auto first = must(run_on(first_day, 100));
  EXPECT_EQ(first.fileName, "vostel-auto-u1-2026-01-01.vostel-vault");
  auto file = folder / "backups" / *first.fileName;
  EXPECT_THAT(std::string(as_text(must(open_backup_file(as_bytes(text(file)), "password")))),
              HasSubstr(R"({"exportedAt":100,"entries":[{"id":"h1")"));

  // The order of entries is no change, so no file is written. The run still succeeds and moves
  // lastBackupAt from 100 to 200.
  std::swap(contents.entries[0], contents.entries[1]);
  auto same = must(run_on(first_day + days(1), 200));
  EXPECT_FALSE(same.written || same.fileName);
  EXPECT_EQ(must(account().read()).lastBackupAt, 200);
  contents.entries[0].favorite = {true};
  EXPECT_TRUE(must(run_on(first_day + days(1))).written);
  // Unchanged contents are not enough to skip a run: the last file must also still be there, and
  // below, still be intact.
  fs::remove(folder / "backups/vostel-auto-u1-2026-01-02.vostel-vault");
  EXPECT_TRUE(must(run_on(first_day + days(1))).written);
  EXPECT_FALSE(must(run_on(first_day + days(1))).written);
  fs::resize_file(folder / "backups/vostel-auto-u1-2026-01-02.vostel-vault", 500);
  EXPECT_TRUE(must(run_on(first_day + days(1))).written);
  // All writes of the second day share one name, so they add a single day to the first.
  EXPECT_EQ(days_left().size(), 2u);
  EXPECT_FALSE(must(run_on(first_day + days(1))).written);

  // The settings were stored under the previous key, so a run must fail instead of going on with a
  // key that does not belong to them.
  data_key = Key32::random();
  EXPECT_EQ(run_on(first_day).error().text,
            "The automatic backup was turned on under another vault key: turn it off and on again");
}

TEST_F(AutomaticBackups, KeepThoseOfAnotherComputerWithTheSameVault) {
  turn_on();
  // The copied settings name the same backup folder and user, so both computers want the same file
  // name on the same day.
  fs::copy(folder / "data", folder / "other data", fs::copy_options::recursive);
  auto run_there = [&] {
    return must(backup::run(must(AccountFile::of(folder / "other data", "u1")),
                            VaultExport(EntryCipher(keys, teams()), teams()), data_key, contents,
                            {100, first_day}));
  };
  auto ours = folder / "backups" / *must(run_on(first_day)).fileName;
  auto theirs = folder / "backups/vostel-auto-u1-2026-01-01-other.vostel-vault";
  auto before = text(ours);
  EXPECT_TRUE(run_there().written);
  // The run over there found a file that it had not written and moved it aside before taking the
  // name.
  EXPECT_EQ(text(theirs), before);
  auto there = text(ours);
  // Now the roles are reversed: the other computer's file is moved aside and replaces the earlier
  // copy under that name.
  EXPECT_TRUE(must(run_on(first_day)).written);
  EXPECT_EQ(text(theirs), there);

  for (int day = 1; day < 60; ++day) {
    // Flipping the flag changes the contents from each day to the next, so that new backups keep
    // pushing out older ones, including the file that was set aside.
    contents.entries[0].favorite = {day % 2 == 0};
    must(run_on(first_day + days(day)));
  }
  EXPECT_FALSE(fs::exists(theirs));
}

// The clock is wrong for two days: it is years ahead.
TEST_F(AutomaticBackups, KeepTheNewestAndOneOfEachWeekForAYear) {
  fs::create_directory(folder / "backups");
  // These three must survive all deletions: a file of another user, a date without its leading
  // zero, and a folder that merely has the name of a backup.
  std::ofstream(folder / "backups/vostel-auto-u2-2026-01-01.vostel-vault");
  std::ofstream(folder / "backups/vostel-auto-u1-2026-1-01.vostel-vault");
  fs::create_directory(folder / "backups/vostel-auto-u1-2025-12-31.vostel-vault");
  size_t most = 0;
  for (int day = 0; day < 365; ++day) {
    bool wrong = day == 200 || day == 201;
    Date today = first_day + days(wrong ? 1000 + day : day);
    std::ofstream(folder / "backups" / dated_file_name("u1", today));
    remove_old_files(folder / "backups", "u1", today);
    auto left = days_left();
    // Leaves out days 1200 and 1201, which stay in the folder after the clock is right again.
    std::erase_if(left, [&](int each) { return each > day; });
    most = std::max(most, left.size());
    // On every day there is a backup that is more than two weeks old, except shortly after the clock was
    // wrong.
    bool has_old = std::ranges::any_of(left, [&](int each) { return day - each > 14 && day - each < 28; });
    // Before day 15 no backup can be old enough. On day 210 the condition needs one from day 195
    // or earlier, as 210 - 195 = 15, so ten days are allowed for recovery.
    EXPECT_TRUE(has_old || day < 15 || (day >= 200 && day < 210)) << "on day " << day;
  }
  EXPECT_EQ(most, 10u);
  // Seven newest days, 358 to 364, then those aged 7, 13 and 26 days. They differ from 7, 14 and
  // 21 below because each daily run can choose only among files that earlier runs left.
  EXPECT_THAT(days_left(), ElementsAre(338, 351, 357, 358, 359, 360, 361, 362, 363, 364, 1200, 1201));
  for (auto name : {"u2-2026-01-01", "u1-2026-1-01", "u1-2025-12-31"})
    EXPECT_TRUE(fs::exists(folder / "backups" / fmt::format("vostel-auto-{}.vostel-vault", name)));
}

TEST_F(AutomaticBackups, DeletePartialFilesOfAKilledRun) {
  // A partial file has to look abandoned; one written just now might belong to a run that is still
  // going on.
  auto old = fs::file_time_type::clock::now() - days(2);
  auto add = [&](std::string name, bool is_old) {
    std::ofstream(folder / name);
    if (is_old) fs::last_write_time(folder / name, old);
  };
  add("vostel-auto-u1-2026-01-01.vostel-vault.new-0123456789ab", true);
  std::set<std::string> others{"vostel-auto-u1-2026-01-02.vostel-vault.new-0123456789ab",
                               "vostel-auto-u2-2026-01-01.vostel-vault.new-0123456789ab",
                               "vostel-auto-u1-2026-01-01.vostel-vault.old", "mine.new-1"};
  // Only the partial file of January 2 is recent. The others are old as well, so it must be their
  // names that keep them.
  for (auto& name : others) add(name, !name.contains("u1-2026-01-02"));
  remove_old_files(folder.path(), "u1", first_day);
  std::set<std::string> left;
  for (auto& file : fs::directory_iterator(folder.path())) left.insert(file.path().filename());
  EXPECT_EQ(left, others);
}

TEST(BackupDates, KeepsTheSevenNewestAndOneOfEachWeek) {
  std::set<Date> dates;
  for (int age = 0; age < 40; ++age) dates.insert(first_day - days(age));
  std::vector<int> ages;
  for (auto date : dates_to_keep(dates, first_day))
    ages.push_back(static_cast<int>((first_day - date).count()));
  // Of 40 days in a row, ten remain: ages 0 to 6, then 7, 14 and 21. Age 28 is already too old.
  EXPECT_THAT(ages, ElementsAre(21, 14, 7, 6, 5, 4, 3, 2, 1, 0));
}

// Only a missing or damaged file counts as an empty configuration.
TEST_F(AutomaticBackups, StayOnWhenTheirConfigurationCannotBeRead) {
  turn_on();
  auto path = folder / "data/backups/u1.json";
  auto before = text(path);
  EXPECT_THAT(before, testing::StartsWith(
                          "{\n  \"version\": 1,\n  \"lastBackupAt\": null,\n  \"auto\": {\n    \"folder\""));
  must(account().record_backup(50));
  // An earlier time must not replace a later one, so 50 stays. Recording a time must also leave
  // the automatic settings in place.
  must(account().record_backup(40));
  EXPECT_EQ(must(account().read()).lastBackupAt, 50);
  EXPECT_TRUE(must(account().read()).auto_);

  fs::rename(path, folder / "kept");
  fs::create_directory(path);  // exists, but can't be read as a file
  // If this counted as an empty configuration, the next record_backup would store one without the
  // settings and so turn backups off unnoticed.
  EXPECT_THAT(account().read().error().text, HasSubstr("Is a directory"));
  EXPECT_THAT(account().record_backup(60).error().text, HasSubstr("Is a directory"));
  fs::remove(path);

  std::ofstream(path) << "{}";
  EXPECT_FALSE(must(account().read()).auto_);
  // Writing over a damaged file first moves it to a .broken name, so its contents are not lost.
  must(account().record_backup(60));
  EXPECT_EQ(text(folder / "data/backups/u1.json.broken-1"), "{}");

  // The user id becomes part of a file name, so it must not lead out of the folder.
  EXPECT_EQ(AccountFile::of(folder.path(), "../u1").error().text,
            "This account cannot be backed up automatically");
}

TEST_F(AutomaticBackups, FailWhileTheirDiskIsDisconnected) {
  // The test gets its own mount namespace, and private propagation keeps its mounts from reaching
  // the rest of the system.
  if (geteuid() != 0 || unshare(CLONE_NEWNS) || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr))
    GTEST_SKIP() << "only root can mount a disk";
  auto disk = folder / "disk";
  fs::create_directory(disk);
  auto connect = [&] { ASSERT_EQ(mount("tmpfs", disk.c_str(), "tmpfs", 0, nullptr), 0); };
  // The backup folder is once inside the mounted disk and once the mount point itself.
  for (std::string where : {"disk/backups", "disk"}) {
    connect();
    turn_on(where);
    EXPECT_TRUE(must(run_on(first_day)).written);
    // Unmounting a tmpfs discards its files, so the disk comes back empty.
    umount(disk.c_str());
    EXPECT_THAT(run_on(first_day).error().text,
                testing::StartsWith("The drive with the backup folder is not connected: " + disk.string()));
    // The mount point still exists as a plain folder. A run that wrote there would fill the wrong
    // drive and hide the missing disk.
    EXPECT_TRUE(fs::is_empty(disk));
    connect();
    EXPECT_TRUE(must(run_on(first_day)).written) << "on an empty disk";
    umount(disk.c_str());
  }
}

TEST_F(AutomaticBackups, LeaveNoPartialFilesWhenTheyFail) {
  turn_on();
  // A folder that is not empty cannot be replaced by renaming a file over it, so the run fails at
  // its last step.
  fs::create_directories(folder / "backups" / dated_file_name("u1", first_day) / "in the way");
  EXPECT_THAT(run_on(first_day).error().text, testing::StartsWith("The backup could not be written: "));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder / "backups"), {}), 1);
  std::ofstream(folder / "file");
  turn_on("later");
  fs::remove(folder / "later");
  // The link leads to a regular file, so no folder can be created or used at this path.
  fs::create_symlink(folder / "file", folder / "later");
  EXPECT_THAT(run_on(first_day).error().text,
              testing::StartsWith("The backup folder could not be created: "));
  EXPECT_EQ(enable(account(), "relative", {}, data_key, data_key, 5).error().text,
            "Choose a folder for the backups");
}

}  // namespace
}  // namespace vostel::vault::backup
