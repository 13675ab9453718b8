#pragma once

#include <deque>
#include <set>

#include "sessions/files/files.h"

namespace vostel::sessions {

/// Clears away what a program that was killed has left of its transfers: half a file under a hidden name,
/// beside where it should have gone. Used on the back end's thread.
class Leftovers {
 public:
  using Spawn = std::function<void(Task<>)>;  ///< starts a task that keeps this alive
  explicit Leftovers(Spawn spawn) : spawn_(std::move(spawn)) {}

  /// Looks through the folder of a file that has just arrived, in the background and only once. `side` tells
  /// whose folders these are.
  void look_beside(const std::string& arrived, const std::string& side, const std::shared_ptr<Files>& files);

 private:
  struct Place {
    std::string arrived;
    std::weak_ptr<Files> files;
  };
  Task<> look();

  Spawn spawn_;
  std::set<std::pair<std::string, std::string>> known_;  ///< sides and folders
  std::deque<Place> next_;
  bool looking_ = false;
};

}  // namespace vostel::sessions
