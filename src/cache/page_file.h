#pragma once

#include <fstream>

#include "base/file.h"
#include "cache/error.h"
#include "crypto/key32.h"

namespace vostel::cache {

inline constexpr size_t page_size = 4096;  ///< SQLCipher's default, which existing databases have
/// The rest of each page is its seal.
inline constexpr size_t usable_size = page_size - 80;

using Page = std::array<uint8_t, page_size>;

/// `ignored` is for a file whose salt is lost, so that no seal can be checked.
enum class Seal { required, ignored };

/// A database file as numbered pages, for files that SQLite can't read. Each page has its own seal, so a page
/// that opens is undamaged. The file must not be open elsewhere.
class PageFile {
 public:
  PageFile(const fs::path& path, const crypto::Key32& key);

  size_t pages() const { return pages_; }

  /// The first page has the number 1. Returns nothing when the page is damaged or missing.
  std::optional<Page> read(size_t number, Seal seal = Seal::required);

  /// The number may be one higher than the last page's.
  CacheResult<void> write(size_t number, Page page);

 private:
  /// The first page begins with the salt of the keys.
  static constexpr size_t salt_size = 16;
  static size_t sealed_from(size_t number) { return number == 1 ? salt_size : 0; }
  std::array<uint8_t, 64> seal_of(size_t number, const Page& page) const;

  std::fstream file_;
  crypto::Key32 key_, seal_key_;
  size_t pages_ = 0;
};

}  // namespace vostel::cache
