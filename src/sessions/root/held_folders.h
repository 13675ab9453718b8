#pragma once

#include <map>
#include <set>

#include "rt/mutex.h"
#include "rt/signal.h"
#include "sessions/files/files.h"
#include "wire/sftp/client.h"

namespace vostel::sessions {

/// A path that leads to the same folder for as long as this pointer is kept, even if the folder is moved or
/// replaced.
using SureWay = std::shared_ptr<const std::string>;

/// Provides such paths for the folders of a host:
///
///     auto way = CO_TRY(co_await folders->open("/home/alice/new"));
///     co_await client->rename(*way + "/a", *way + "/b");
///
/// The SFTP server itself keeps the folder open, and Linux has a link below /proc for each open file of a
/// process, which always leads to that file. So no other program has to run on the host. Folders stay open
/// for a few seconds after their last use, for the next file. All functions may be called from any thread.
class HeldFolders : public std::enable_shared_from_this<HeldFolders> {
 public:
  explicit HeldFolders(std::shared_ptr<wire::sftp::Client> client);

  /// `folder` must be a path without links. Fails if it leads elsewhere by now. Returns null if the host
  /// doesn't support this.
  Task<FileResult<SureWay>> open(std::string folder);
  /// Whether this is still the folder's path.
  Task<bool> is_at(SureWay way, std::string folder) const;

  /// List this server's folders only through this function. It never runs at the same time as open(), which
  /// couldn't distinguish the folders that it opens from those being listed.
  Task<FileResult<std::vector<Entry>>> list(Files& files, std::string folder);

 private:
  struct Held {
    SureWay way;
    std::chrono::steady_clock::time_point used;
  };
  struct Opened;
  using Places = std::map<std::string, std::string>;  ///< folders by their paths below /proc

  Task<FileResult<SureWay>> open_here(std::string folder);
  Task<SureWay> find_held(std::string folder);
  Task<FileResult<std::vector<Entry>>> list_here(Files& files, std::string folder);

  Task<FileResult<void>> look_for_ways();
  Task<FileResult<void>> open_all(std::set<std::string> folders);
  Task<FileResult<Places>> find_places(size_t count);
  Task<Places> other_places();
  void keep(std::string folder, SureWay way);
  static Task<> close_unused(std::weak_ptr<HeldFolders> folders);

  std::shared_ptr<wire::sftp::Client> client_;
  rt::Executor strand_;  ///< all members below are used on it

  std::optional<bool> has_ways_;  ///< whether the host supports this; unknown until the first use
  std::string descriptors_;       ///< "/proc/123/fd"
  std::map<std::string, Held> held_;
  std::vector<std::weak_ptr<const Opened>> opened_;
  std::set<std::string> wanted_;                 ///< folders that the next turn opens together
  std::map<std::string, std::string> failures_;  ///< errors of the last turn, by folder

  rt::Mutex turn_;
  size_t lists_ = 0;
  rt::Signal lists_ended_;
  bool closing_unused_ = false;
};

}  // namespace vostel::sessions
