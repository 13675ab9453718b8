#pragma once

#include "base/file.h"
#include "record/json.h"
#include "rt/mutex.h"

namespace vostel::settings {

/// A JSON object in a file, whose members the pages keep. All of it is in memory, as it is on disk: a change
/// counts once it is saved.
class StoreFile {
 public:
  /// Loads the file, or begins empty where there is none. A file that can't be used is set aside, with a
  /// warning, and what replaces it begins with `instead_of_damaged`: the next start sees nothing of the
  /// damage.
  StoreFile(fs::path path, const rt::Executor& executor, json::object instead_of_damaged = {});

  /// Nothing for an absent key. The pointer is good until the next change.
  const json::value* find(std::string_view key) const { return members_.if_contains(key); }

  /// Sets the members of `changes`; a null removes its key. Answers when the file is safe on disk, or says
  /// why nothing has changed.
  Task<Result<void>> change(json::object changes);

 private:
  fs::path path_;
  json::object members_;
  rt::Mutex saving_;
};

}  // namespace vostel::settings
