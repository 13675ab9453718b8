#pragma once

#include "account/device_keys.h"
#include "account/sealed_file.h"

namespace vostel::sessions {

/// The folder that session logs go to, as the pages see it.
struct SessionLogFolder {
  std::string path;
  bool custom;    ///< the user has chosen it
  bool private_;  ///< its file system keeps logs private
};
BOOST_DESCRIBE_STRUCT(SessionLogFolder, (), (path, custom, private_))

struct StoredLogFolder;

/// Where the session logs of one account go: a folder of its own in our data, until the user chooses another.
/// The choice is sealed for this account and this device; one that can't be read is an error until the user
/// chooses again. Waits for the disk: use it on the blocking pool. Errors are sentences for the user.
class LogFolder {
 public:
  LogFolder(fs::path data_folder, const std::string& user_id, account::DeviceKeys keys);

  Result<SessionLogFolder> resolve_log_folder() const;

  struct Ready {
    fs::path path;
    bool allow_unprotected;  ///< the user has chosen a folder that keeps no permissions
  };
  /// Sees to it that logs can be written. Only our own folder is made when it's missing.
  Result<Ready> create_log_folder() const;

  /// Takes another folder after a try at writing there.
  Result<SessionLogFolder> choose(const fs::path& folder) const;
  /// Goes back to our own.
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

/// Whether logs can go to a folder at all: a full path to a folder that is there.
Result<void> validate_log_folder(const fs::path& path);

}  // namespace vostel::sessions
