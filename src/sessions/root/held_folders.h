#pragma once

#include <map>
#include <set>

#include "rt/mutex.h"
#include "sessions/files/files.h"
#include "wire/sftp/client.h"

namespace vostel::sessions {

/// Another way into a folder: as long as somebody has it, it leads into that very folder, wherever this is
/// moved and whatever takes its place.
using SureWay = std::shared_ptr<const std::string>;

/// Sure ways into the folders of a host:
///
///     auto way = CO_TRY(co_await folders->open("/home/alice/new"));
///     co_await client->rename(*way + "/a", *way + "/b");
///
/// The SFTP server itself keeps the folder open, and Linux shows what a process has open as links below
/// /proc, which lead to nothing else. So no program has to run on the host. Folders stay open for a few
/// seconds after their last use, for the next file. Everything may be called from any thread.
class HeldFolders : public std::enable_shared_from_this<HeldFolders> {
 public:
  explicit HeldFolders(std::shared_ptr<wire::sftp::Client> client);

  /// Fails when the path, which has no link in it, leads elsewhere by now. Null where the host has no such
  /// ways.
  Task<FileResult<SureWay>> open(std::string folder);
  /// Whether that is still the folder's path.
  Task<bool> is_at(SureWay way, std::string folder) const;

  /// Whoever lists folders of this server does it here: what is opened meanwhile can't be told apart.
  Task<FileResult<std::vector<Entry>>> list(Files& files, std::string folder);

 private:
  struct Held {
    SureWay way;
    std::chrono::steady_clock::time_point used;
  };
  struct Opened;
  using Places = std::map<std::string, std::string>;  ///< the folders by the ways into them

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
  rt::Executor strand_;  ///< all else belongs to it

  std::optional<bool> has_ways_;  ///< unknown until the first one is needed
  std::string descriptors_;       ///< "/proc/123/fd"
  std::map<std::string, Held> held_;
  std::vector<std::weak_ptr<const Opened>> opened_;
  std::set<std::string> wanted_;                 ///< whoever has the next turn opens all of them
  std::map<std::string, std::string> failures_;  ///< why the server couldn't open folders the last time

  rt::Mutex turn_;
  size_t lists_ = 0;
  rt::Signal lists_ended_;
  bool closing_unused_ = false;
};

}  // namespace vostel::sessions
