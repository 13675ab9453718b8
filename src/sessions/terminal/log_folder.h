#pragma once

#include "account/device_keys.h"
#include "account/sealed_file.h"

namespace vostel::sessions {

/// The folder for session logs, for pages.
struct SessionLogFolder {
  std::string path;
  bool custom;    ///< whether the user has chosen it
  bool private_;  ///< whether its file system keeps logs private
};
BOOST_DESCRIBE_STRUCT(SessionLogFolder, (), (path, custom, private_))

struct StoredLogFolder;

/// The folder for the session logs of one account: its own folder in vostel's data, until the user chooses
/// another. The choice is encrypted for this account and device. If it can't be read, that is an error until
/// the user chooses again. Blocks: use it on the blocking pool. Errors are sentences for the user.
class LogFolder {
 public:
  LogFolder(fs::path data_folder, const std::string& user_id, account::DeviceKeys keys);

  Result<SessionLogFolder> resolve_log_folder() const;

  struct Ready {
    fs::path path;
    bool allow_unprotected;  ///< the user has chosen a folder on a file system without permissions
  };
  /// Prepares the folder for logs. Creates it only if it is vostel's own.
  Result<Ready> create_log_folder() const;

  /// Changes to another folder. Fails if files can't be created there.
  Result<SessionLogFolder> choose(const fs::path& folder) const;
  /// Changes back to vostel's own folder.
  Result<SessionLogFolder> reset() const;

 private:
  account::SealedFile setting() const;
  Result<std::optional<StoredLogFolder>> read_log_folder_setting() const;

  fs::path data_, setting_path_, default_;
  std::string user_id_;
  account::DeviceKeys keys_;
};

/// The folders of all accounts. Used on the back end's thread.
class LogFolders {
 public:
  LogFolders(fs::path data_folder, account::CachedDeviceKeys& device_keys)
      : data_folder_(std::move(data_folder)), device_keys_(device_keys) {}

  Task<Result<LogFolder>> log_folder_context(std::string user_id) const;

 private:
  fs::path data_folder_;
  account::CachedDeviceKeys& device_keys_;
};

/// Deletes the account's session logs, except from a folder that the user has chosen.
Result<void> remove_session_logs(const fs::path& data_folder, const std::string& user_id);

/// Fails unless `path` is the full path of an existing folder.
Result<void> validate_log_folder(const fs::path& path);

}  // namespace vostel::sessions
