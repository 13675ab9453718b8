#pragma once

#include <fstream>

#include "base/file.h"
#include "cache/error.h"
#include "crypto/key32.h"

namespace vostel::cache {

inline constexpr size_t page_size = 4096;
/// The end of each page belongs to its seal.
inline constexpr size_t usable_size = page_size - 80;

using Page = std::array<uint8_t, page_size>;

/// `ignored` is for a file that has lost the salt of its seals.
enum class Seal { required, ignored };

/// A database file as numbered pages, for when SQLite can't make sense of it. Each page is sealed by itself,
/// so one that opens is as it was written. Nobody else has the file open meanwhile.
class PageFile {
 public:
  PageFile(const fs::path& path, const crypto::Key32& key);

  size_t pages() const { return pages_; }

  /// The first page is 1. Nothing when it is damaged, or isn't there.
  std::optional<Page> read(size_t number, Seal seal = Seal::required);

  /// The number may be the next one behind the last.
  CacheResult<void> write(size_t number, Page page);

 private:
  /// The first page begins with what the keys are salted with.
  static constexpr size_t salt_size = 16;
  static size_t sealed_from(size_t number) { return number == 1 ? salt_size : 0; }
  std::array<uint8_t, 64> seal_of(size_t number, const Page& page) const;

  std::fstream file_;
  crypto::Key32 key_, seal_key_;
  size_t pages_ = 0;
};

}  // namespace vostel::cache
