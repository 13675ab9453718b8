#include "vault/backup/dated_files.h"

#include <fmt/format.h>

#include <array>
#include <charconv>
#include <map>
#include <optional>

#include "base/log.h"

namespace vostel::vault::backup {
namespace {

constexpr Log log{"vostel_lib::vault::backup_auto"};

constexpr std::string_view extension = ".vostel-vault";

std::string name_before_date(std::string_view user_id) { return fmt::format("vostel-auto-{}-", user_id); }

std::optional<Date> date_of(std::string_view name, std::string_view user_id) {
  auto before = name_before_date(user_id);
  if (!name.starts_with(before) || !name.ends_with(extension)) return {};
  name.remove_prefix(before.size());
  int year = 0;
  unsigned month = 0, day = 0;
  if (name.size() != 10 + extension.size()) return {};
  std::from_chars(name.data(), name.data() + 4, year);
  std::from_chars(name.data() + 5, name.data() + 7, month);
  std::from_chars(name.data() + 8, name.data() + 10, day);
  std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
  // Accepts only names that vostel itself would write.
  if (!date.ok() || !dated_file_name(user_id, date).ends_with(name)) return {};
  return Date(date);
}

bool is_file(const fs::path& path) {
  std::error_code error;
  auto kind = fs::symlink_status(path, error).type();
  return !error && kind != fs::file_type::not_found && kind != fs::file_type::directory &&
         kind != fs::file_type::symlink;
}

/// Whether this file was left by a process that was killed while it wrote a backup. A recent one may still be
/// being written, also by another computer.
bool is_left_over(const fs::path& path, std::string_view user_id) {
  auto backup = target_of_unfinished(path);
  if (!backup || !date_of(backup->filename().native(), user_id) || !is_file(path)) return false;
  std::error_code error;
  auto written = fs::last_write_time(path, error);
  return !error && fs::file_time_type::clock::now() - written > std::chrono::days(1);
}

}  // namespace

Date local_date() {
  std::time_t now = std::time(nullptr);
  std::tm local;
  localtime_r(&now, &local);
  using namespace std::chrono;
  return year_month_day{year(local.tm_year + 1900), month(static_cast<unsigned>(local.tm_mon + 1)),
                        day(static_cast<unsigned>(local.tm_mday))};
}

std::string dated_file_name(std::string_view user_id, Date date) {
  // fmt 9 would format the date as a moment in the local time zone, which is another day in America.
  std::chrono::year_month_day day(date);
  return fmt::format("{}{:04}-{:02}-{:02}{}", name_before_date(user_id), int(day.year()),
                     unsigned(day.month()), unsigned(day.day()), extension);
}

fs::path name_for_other(const fs::path& backup) {
  auto name = backup;
  name.replace_extension();
  name += "-other";
  return name += extension;
}

bool is_dated_file(const fs::path& folder, const std::string& name, std::string_view user_id) {
  return date_of(name, user_id) && is_file(folder / name);
}

size_t remove_old_files(const fs::path& folder, std::string_view user_id, Date today) {
  std::map<Date, fs::path> files;
  std::error_code error;
  for (auto& path : paths_in(folder)) {
    if (auto date = date_of(path.filename().native(), user_id); date && is_file(path))
      files.emplace(*date, path);
    else if (is_left_over(path, user_id))
      fs::remove(path, error);
  }
  std::set<Date> dates;
  for (auto& [date, path] : files) dates.insert(date);
  auto kept = dates_to_keep(dates, today);
  size_t removed = 0;
  for (auto& [date, path] : files) {
    if (kept.contains(date)) continue;
    fs::remove(name_for_other(path), error);
    if (fs::remove(path, error))
      ++removed;
    else
      log.warn("[VaultBackup] an old backup was not deleted: {}", error.message());
  }
  return removed;
}

std::set<Date> dates_to_keep(const std::set<Date>& dates, Date today) {
  constexpr int newest = 7, weeks = 4;
  std::set<Date> kept;
  std::array<std::set<Date>, weeks> of_week;
  int count = 0;
  for (auto date = dates.rbegin(); date != dates.rend(); ++date) {
    int age = static_cast<int>((today - *date).count());
    // The clock was wrong then, or is wrong now: this backup may be the newest, or the only one.
    if (age < 0 || count++ < newest) kept.insert(*date);
    if (age >= 0 && age < 7 * weeks) of_week[age / 7].insert(*date);
  }
  for (int week = 0; week < weeks; ++week) {
    auto& those = of_week[week];
    if (those.empty()) continue;
    kept.insert(*those.rbegin());
    // The oldest backup of a week is kept until it belongs to the next week. Otherwise no backup would ever
    // get older than a week.
    if (week + 1 < weeks && of_week[week + 1].empty()) kept.insert(*those.begin());
  }
  return kept;
}

}  // namespace vostel::vault::backup
