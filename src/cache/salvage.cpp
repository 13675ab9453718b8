#include "cache/salvage.h"

#include <charconv>
#include <fstream>

#include "base/encoding.h"
#include "base/log.h"
#include "cache/files.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

constexpr size_t page_size = 4096, salt_size = 16;
constexpr std::string_view failure = "Failed to mend the database";

std::unexpected<CacheError> failed(std::string_view reason) {
  return refuse(Kind::OperationFailed, fmt::format("{}: {}", failure, reason));
}

CacheResult<void> apply_key(Database& db, const crypto::Key32& key, ByteView salt = {}) {
  SecureString digits(to_hex(key));
  std::string statement;
  statement.reserve(128);  // a buffer that grows leaves the key behind
  statement.append("PRAGMA key = \"x'").append(digits.view()).append(to_hex(salt)).append("'\";");
  SecureString secret(std::move(statement));
  if (auto applied = db.batch(secret.view().data()); !applied)
    return std::unexpected(applied.error().as(failure));
  return {};
}

CacheResult<Database> open_raw(const fs::path& path, Database::Mode mode, const crypto::Key32& key,
                               ByteView salt = {}) {
  auto db = Database::open(path, mode);
  if (!db) return std::unexpected(db.error().as(failure));
  TRY(apply_key(*db, key, salt));
  return std::move(*db);
}

/// The pages whose check sum is wrong, counted from 1.
CacheResult<std::vector<size_t>> damaged_pages(const fs::path& path, const crypto::Key32& key) {
  auto db = TRY(open_raw(path, Database::Mode::existing, key));
  std::vector<size_t> pages;
  for (auto& complaint : TRY(db.rows<std::string>(failure, "PRAGMA cipher_integrity_check"))) {
    size_t number = 0, at = complaint.find_last_not_of("0123456789") + 1;
    std::from_chars(complaint.data() + at, complaint.data() + complaint.size(), number);
    if (number != 0) pages.push_back(number);
  }
  return pages;
}

/// Makes an empty database with this salt that calls itself as large as the damaged one, and gives the number
/// of the pages that its tables take.
CacheResult<size_t> make_blank(const fs::path& path, const crypto::Key32& key, ByteView salt, size_t pages) {
  auto db = TRY(open_raw(path, Database::Mode::create, key, salt));
  TRY(initialize_schema(db));
  auto used = TRY(db.first<size_t>(failure, "PRAGMA page_count")).value_or(0);
  TRY(db.run(failure, "INSERT INTO cache_metadata (key, value) VALUES ('blank', zeroblob(?1))",
             pages * page_size));
  TRY(db.run(failure, "DELETE FROM cache_metadata WHERE key = 'blank'"));
  return used;
}

CacheResult<void> copy_page(const fs::path& from, const fs::path& to, size_t number) {
  std::array<char, page_size> page;
  auto place = static_cast<std::streamoff>((number - 1) * page_size);
  std::ifstream in(from, std::ios::binary);
  std::fstream out(to, std::ios::binary | std::ios::in | std::ios::out);
  if (!in.seekg(place).read(page.data(), page.size()) || !out.seekp(place).write(page.data(), page.size()) ||
      !out.flush())
    return failed("a page can't be copied");
  return {};
}

}  // namespace

CacheResult<Database> open_mended(const fs::path& db, const fs::path& copy, const crypto::DeviceKeys& keys) {
  remove_database_files(copy);
  std::error_code error;
  fs::copy_file(db, copy, error);
  if (!error && there(beside(db, "-wal"))) fs::copy_file(beside(db, "-wal"), beside(copy, "-wal"), error);
  if (error) return failed(error.message());

  size_t pages = fs::file_size(copy, error) / page_size;
  auto damaged = TRY(damaged_pages(copy, keys.cache));
  if (pages == 0 || damaged.size() > pages / 2)
    return refuse(Kind::CorruptionDetected, "Unreadable with this key");
  log.warn("[CacheConnection] {} of {} pages of the database are damaged", damaged.size(), pages);

  std::array<uint8_t, salt_size> salt;
  std::ifstream(copy, std::ios::binary).read(reinterpret_cast<char*>(salt.data()), salt.size());
  fs::path blank = beside(copy, ".blank");
  remove_database_files(blank);
  auto tables = make_blank(blank, keys.cache, salt, pages);
  for (size_t page : damaged)
    if (tables && page <= *tables) TRY(copy_page(blank, copy, page));
  // The first page says how many there are.
  fs::resize_file(copy, std::max(fs::file_size(copy, error), fs::file_size(blank, error)), error);
  remove_database_files(blank);
  return open_to_read_out(copy, keys);
}

}  // namespace vostel::cache
