#pragma once

#include <deque>
#include <set>

#include "sessions/files/files.h"

namespace vostel::sessions {

/// Deletes the temporary files that transfers leave in their target folders when vostel is killed. Used on
/// the back end's thread.
class Leftovers {
 public:
  using Spawn = std::function<void(Task<>)>;  ///< starts a task and keeps this alive until it has ended
  explicit Leftovers(Spawn spawn) : spawn_(std::move(spawn)) {}

  /// Cleans the folder of a file that was just transferred, in the background and only once per folder.
  /// `side` tells the folders of this computer and of different hosts apart.
  void look_beside(const std::string& arrived, const std::string& side, const std::shared_ptr<Files>& files);

 private:
  struct Arrival {
    std::string arrived;
    std::weak_ptr<Files> files;
  };
  Task<> look();

  Spawn spawn_;
  std::set<std::pair<std::string, std::string>> known_;  ///< the cleaned folders, with their sides
  std::deque<Arrival> next_;
  bool looking_ = false;
};

/// Deletes what interrupted transfers to this path have left on a full disk. Returns whether there was any.
/// Waits for up to a minute, until no other program can still be writing it.
Task<bool> make_room(Files& files, std::string path, Progress& progress);

}  // namespace vostel::sessions
