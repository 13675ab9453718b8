#pragma once

#include <chrono>
#include <set>

#include "base/file.h"

/// The files of automatic backups: one a day, named after the account and the date.
namespace vostel::vault::backup {

using Date = std::chrono::sys_days;

Date local_date();  ///< today, in the user's time zone

std::string dated_file_name(std::string_view user_id, Date date);

/// The name under which another computer's backup of the same day is kept, and deleted with that day's.
fs::path name_for_other(const fs::path& backup);

/// Whether a folder holds this automatic backup of the account.
bool is_dated_file(const fs::path& folder, const std::string& name, std::string_view user_id);

/// Deletes the account's old backups and returns their number. Other files in the folder stay, except for
/// partial backups that killed processes left.
size_t remove_old_files(const fs::path& folder, std::string_view user_id, Date today);

/// Returns which backups to keep: the seven newest, and one of each of the last four weeks.
std::set<Date> dates_to_keep(const std::set<Date>& dates, Date today);

}  // namespace vostel::vault::backup
