#pragma once

#include "base/file.h"
#include "record/json.h"
#include "rt/mutex.h"

namespace vostel::settings {

/// A JSON object in a file, whose members are set by pages. The object in memory is always the same as on
/// disk: a change applies only after it was saved.
class StoreFile {
 public:
  /// Loads the file, or starts empty if it doesn't exist. A damaged file is set aside with a warning and
  /// replaced by `instead_of_damaged`, since the next start can't tell that there was any damage. While a
  /// file can't be read, these members stand in for its own; the next change tries again first.
  explicit StoreFile(fs::path path, json::object instead_of_damaged = {});

  /// Returns null if the key doesn't exist. The pointer is valid until the next change.
  const json::value* find(std::string_view key) const { return members_.if_contains(key); }

  const json::object& members() const { return members_; }

  /// Sets the members in `changes`; null removes a key. Returns once the file is flushed to disk, or fails
  /// without changing anything.
  Task<Result<void>> change(json::object changes);
  /// Removes all members. Fails like change().
  Task<Result<void>> clear();
  /// Reads the file again, after another program has changed it. Fails without changing anything if the file
  /// is damaged.
  Task<Result<void>> reload();

 private:
  Task<Result<void>> load_again();
  Task<Result<void>> save(json::object members);

  fs::path path_;
  json::object members_;
  bool is_loaded_ = true;
  rt::Mutex saving_;
};

}  // namespace vostel::settings
