/*
 * Decides where the session logs of an account go and prepares that place. A choice of the user is
 * stored as a StoredLogFolder in a sealed file; without one, the logs go to a folder in vostel's
 * data. choose and reset change the setting and then answer through resolve_log_folder, so the
 * caller sees what is now stored. create_log_folder is the step before a log is opened.
 */
#include "sessions/terminal/log_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "platform/drives.h"
#include "sessions/terminal/log_file.h"

namespace vostel::sessions {

// The value of private_ is what the test file showed when the folder was chosen. If it is false,
// create_log_folder lets logs be written without protection. If it is true, a folder that later
// stops keeping permissions makes new logs fail.
struct StoredLogFolder {
  std::string folder;
  bool private_;
  std::optional<std::string> disk;  ///< its mount point; none for the system's disk
};
BOOST_DESCRIBE_STRUCT(StoredLogFolder, (), (folder, private_, disk))

namespace {

constexpr Log log{"vostel_lib::ssh::session_log::folder"};

/// Creates a folder that only its owner can use. Leaves an existing one as it is, since each log has its own
/// permissions.
Result<void> make_private_log_folder(const fs::path& path) {
  if (::mkdir(path.c_str(), 0700) != 0) {
    if (errno == EEXIST) return {};
    return fail("The folder for session logs could not be made: " + log_io_error(errno).text);
  }
  // mkdir can succeed on a file system that ignores the mode, so the result is read back. If
  // others have access, the new folder is removed again.
  struct stat status;
  if (::stat(path.c_str(), &status) == 0 && (status.st_mode & 077) == 0) return {};
  ::rmdir(path.c_str());
  return fail(
      "The folder for session logs could not be kept private: the file system does not support permissions");
}

/// Fails unless files can be created there. Returns whether they are private.
Result<bool> check_log_folder_writable(const fs::path& folder) {
  fs::path probe = folder / (".vostel-check-" + new_id() + ".tmp");
  // Unprotected files are allowed here, so that a file system without permissions gives the answer
  // false and not an error. The test uses the function that also creates the logs, so both meet
  // the same conditions.
  auto made = create_owner_only_file(probe, true);
  if (!made) return fail("vostel cannot write to that folder: " + Error(made.error()).text);
  std::error_code error;
  if (!fs::remove(probe, error)) log.warn("[SessionLog] The folder check's file stays: {}", error.message());
  return made->is_private;
}

fs::path default_folder(const fs::path& data_folder, const std::string& user_id) {
  // The name is the first 16 hex digits of the hash, which keeps the user id out of the path.
  // remove_session_logs finds the folder by the same rule, so a change here would leave existing
  // logs behind.
  return data_folder / "session-logs" / crypto::sha256_hex(as_bytes(user_id)).substr(0, 16);
}

}  // namespace

LogFolder::LogFolder(fs::path data_folder, const std::string& user_id, account::DeviceKeys keys)
    : data_(std::move(data_folder)), user_id_(user_id), keys_(std::move(keys)) {
  setting_path_ = account::account_file(data_ / "session-log-folder", user_id, ".bin");
  default_ = default_folder(data_, user_id);
}

account::SealedFile LogFolder::setting() const {
  return {setting_path_, crypto::session_log_folder_document, keys_->session_log_folder,
          fmt::format(crypto::label::session_log_folder_file, user_id_)};
}

Result<std::optional<StoredLogFolder>> LogFolder::read_log_folder_setting() const {
  auto file = setting();
  auto stored = file.load<StoredLogFolder>();
  if (!stored && file.is_broken())
    log.warn("[SessionLog] The folder setting does not open: {}", stored.error().text);
  else if (!stored)
    log.warn("[SessionLog] The folder setting cannot be read: {}", stored.error().text);
  // An empty optional passes, and callers take it to mean the default folder. A setting that fails
  // to load, or that has an empty path, is an error: falling back to the default would put logs
  // where the user doesn't expect them.
  if (stored && !(*stored && (*stored)->folder.empty())) return stored;
  return fail(
      "vostel could not read which folder session logs go to. Choose the folder again in Settings › "
      "Terminal.");
}

Result<SessionLogFolder> LogFolder::resolve_log_folder() const {
  auto stored = TRY(read_log_folder_setting());
  if (!stored) return SessionLogFolder{default_, false, true};
  return SessionLogFolder{std::move(stored->folder), true, stored->private_};
}

Result<LogFolder::Ready> LogFolder::create_log_folder() const {
  if (auto stored = TRY(read_log_folder_setting())) {
    // The mount point of a disconnected drive is an empty folder on the system's disk.
    if (stored->disk && platform::mount_point_of(stored->folder) != stored->disk)
      return fail(fmt::format(
          "The drive with the folder for session logs is not connected: {}. Connect it or choose another "
          "folder.",
          *stored->disk));
    TRY(validate_log_folder(stored->folder));
    return Ready{std::move(stored->folder), !stored->private_};
  }
  std::error_code error;
  fs::create_directories(data_, error);
  if (error)
    return fail("The folder for session logs could not be made: " + log_io_error(error.value()).text);
  // mkdir makes one level at a time, so the parent must come first.
  TRY(make_private_log_folder(default_.parent_path()));
  TRY(make_private_log_folder(default_));
  // An existing entry satisfies make_private_log_folder even if it is a file, so this checks that
  // it is a folder.
  TRY(validate_log_folder(default_));
  return Ready{default_, false};
}

Result<SessionLogFolder> LogFolder::choose(const fs::path& folder) const {
  // Names on Linux can hold arbitrary bytes, but the setting and the pages get the path as text.
  if (!is_utf8(as_bytes(folder.native())))
    return fail(
        "vostel cannot keep the name of that folder. Choose a folder whose path has no unusual characters.");
  // Nothing is saved until the folder has passed both checks, so a refused choice leaves the old
  // setting in force.
  TRY(validate_log_folder(folder));
  bool is_private = TRY(check_log_folder_writable(folder));
  if (auto saved = setting().save(StoredLogFolder{folder, is_private, platform::mount_point_of(folder)});
      !saved)
    return fail("The folder could not be kept: " + saved.error().text);
  return resolve_log_folder();
}

Result<SessionLogFolder> LogFolder::reset() const {
  std::error_code error;
  // Removing a file that doesn't exist is no error, so a second reset succeeds too. The setting
  // isn't read first, so this also gets rid of one that no longer opens.
  fs::remove(setting_path_, error);
  if (error) return fail("The setting could not be changed: " + error.message());
  return resolve_log_folder();
}

Task<Result<LogFolder>> LogFolders::log_folder_context(std::string user_id) const {
  auto device_keys = co_await device_keys_.get();
  if (!device_keys) co_return fail("This device's keys are not ready.");
  co_return LogFolder(data_folder_, user_id, std::move(*device_keys));
}

Result<void> remove_session_logs(const fs::path& data_folder, const std::string& user_id) {
  std::error_code error;
  fs::remove_all(default_folder(data_folder, user_id), error);
  if (error) return fail("Some session logs could not be deleted: " + error.message());
  return {};
}

Result<void> validate_log_folder(const fs::path& path) {
  auto refuse = [&](std::string_view why) {
    return fail("The folder for session logs " + std::string(why) + ": " + path.string());
  };
  // The first two checks look only at the text of the path and come before any access to the disk.
  // The status below follows links, so a link to a folder is accepted.
  if (path.native().starts_with("/dev/")) return refuse("cannot be a device path");
  if (!path.is_absolute()) return refuse("is not a full path");
  std::error_code error;
  auto status = fs::status(path, error);
  if (!fs::exists(status)) return refuse("is not there");
  if (!fs::is_directory(status)) return refuse("is not a folder");
  return {};
}

}  // namespace vostel::sessions
