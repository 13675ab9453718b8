#pragma once

#include <chrono>
#include <set>

#include "base/file.h"

/// The files of automatic backups: one a day, named after its account and its date.
namespace vostel::vault::backup {

using Date = std::chrono::sys_days;

Date local_date();  ///< today, as the user's clock has it

std::string dated_file_name(std::string_view user_id, Date date);

/// Whether a folder holds this automatic backup of the account.
bool is_dated_file(const fs::path& folder, const std::string& name, std::string_view user_id);

/// Removes the old backups of the account that are no longer needed, and gives their number. What else lies
/// in the folder stays, but for what runs of the account left that were killed.
size_t remove_old_files(const fs::path& folder, std::string_view user_id, Date today);

/// Of backups with these dates, which are to stay: the seven newest, and one of each of the last four weeks.
std::set<Date> dates_to_keep(const std::set<Date>& dates, Date today);

}  // namespace vostel::vault::backup
