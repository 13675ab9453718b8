#pragma once

#include "base/file.h"
#include "crypto/device_keys.h"
#include "crypto/sealed_document.h"
#include "record/record.h"

namespace vostel::account {

/// A small document of one account, in a file of this device. It can't be opened on another device or for
/// another account.
///
/// A document that can't be read is an error, never an empty document. If its file is damaged, the next save
/// writes a new one and keeps the damaged one beside it. If the disk doesn't give it now, saves fail until it
/// has been loaded: what they would write lacks its contents. Blocks on the disk: use it on the blocking
/// pool, one call at a time.
class SealedFile {
 public:
  SealedFile(fs::path path, const crypto::DocumentKind& kind, const crypto::Key32& device_key,
             std::string bound_to)
      : path_(std::move(path)), document_(kind, device_key, std::move(bound_to)) {}

  /// Nothing when there is no file.
  template <class T>
  Result<std::optional<T>> load() {
    auto contents = TRY(read());
    if (!contents) return std::nullopt;
    auto value = record::from_json<T>(*contents);
    if (!value) {
      seen_ = Seen::broken;
      return std::unexpected(std::move(value.error()));
    }
    return std::move(*value);
  }

  /// Reads the files that were set aside. Some may be readable again: the credential store may have had
  /// another key.
  template <class T>
  std::vector<std::pair<fs::path, Result<T>>> load_set_aside() const {
    std::vector<std::pair<fs::path, Result<T>>> found;
    auto load = [this](auto& path) -> Result<T> { return record::from_json<T>(TRY(open(path))); };
    for (auto& path : files_set_aside(path_)) found.emplace_back(path, load(path));
    return found;
  }

  /// Whether the last load could open the file but not understand its contents. Trying again won't help then.
  bool is_broken() const { return seen_ == Seen::broken; }

  template <class T>
  Result<void> save(const T& contents) {
    return write(record::to_json(contents));
  }

 private:
  enum class Seen { nothing, readable, unreadable, broken };

  Result<std::optional<json::value>> read();
  Result<json::value> open(const fs::path& path) const;
  Result<void> write(const json::value& contents);

  fs::path path_;
  crypto::SealedDocument document_;
  Seen seen_ = Seen::nothing;
};

/// The path for a file of an account, in the folder that has such files of all accounts. `ending` begins with
/// a dot.
fs::path account_file(const fs::path& folder, std::string_view user_id, std::string_view ending);

/// Deletes what bears the account's name in any folder of the data folder: its sealed files, also those that
/// were set aside, and its backup settings.
Result<void> remove_account_files(const fs::path& data_folder, std::string_view user_id);

}  // namespace vostel::account
