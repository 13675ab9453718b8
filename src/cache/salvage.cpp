#include "cache/salvage.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "cache/files.h"
#include "cache/page_file.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

constexpr std::string_view repair_failure = "Failed to repair the database";

std::unexpected<CacheError> failed(std::string_view reason) {
  return refuse(Kind::OperationFailed, fmt::format("{}: {}", repair_failure, reason));
}

// The header of a table's page: its kind, the number of its cells, and the position of each cell.
constexpr uint8_t inner_page = 0x05, leaf_page = 0x0d, inner_of_index = 0x02, leaf_of_index = 0x0a;
constexpr size_t inner_header = 12, leaf_header = 8, last_child_at = 8;
constexpr size_t most_children = 256;  ///< fit on an inner page in any case

/// Reads numbers from a page. Returns zeros after its end.
struct PageReader {
  const Page& page;
  size_t at;

  uint8_t byte() { return at < page.size() ? page[at++] : 0; }
  size_t number(size_t bytes) {
    size_t value = 0;
    while (bytes--) value = value << 8 | byte();
    return value;
  }
  /// Reads seven bits per byte, the highest first. A ninth byte has eight.
  uint64_t varint() {
    uint64_t value = 0;
    for (int i = 0; i < 8; ++i) {
      uint8_t next = byte();
      value = value << 7 | (next & 0x7f);
      if (next < 0x80) return value;
    }
    return value << 8 | byte();
  }
};

void write_number(Page& page, size_t at, size_t bytes, uint64_t value) {
  for (; bytes--; value >>= 8) page[at + bytes] = static_cast<uint8_t>(value);
}

/// Always uses nine bytes.
void write_long_varint(Page& page, size_t at, uint64_t value) {
  page[at + 8] = static_cast<uint8_t>(value);
  value >>= 8;
  for (size_t i = 8; i--; value >>= 7) page[at + i] = static_cast<uint8_t>(0x80 | (value & 0x7f));
}

/// On the first page of the file, the header of the file comes before that of the page.
size_t header_at(const Page& page) { return as_text(page).starts_with("SQLite format 3") ? 100 : 0; }
uint8_t kind_of(const Page& page) { return page[header_at(page)]; }
size_t cells_of(const Page& page) { return PageReader{page, header_at(page) + 3}.number(2); }
PageReader cell(const Page& page, size_t index) {
  size_t header = kind_of(page) == inner_page ? inner_header : leaf_header;
  return {page, PageReader{page, header_at(page) + header + 2 * index}.number(2)};
}

/// The positions of the child page numbers on an inner page.
std::vector<size_t> child_places(const Page& page) {
  std::vector<size_t> places;
  for (size_t i = 0; i < cells_of(page); ++i) places.push_back(cell(page, i).at);
  places.push_back(header_at(page) + last_child_at);
  return places;
}

/// A page of a table's tree, with the range of the rows on it or below it.
struct Branch {
  size_t page;
  int64_t first, last;
};

Branch branch_of(size_t number, const Page& leaf) {
  auto row = [&](size_t index) {
    auto reader = cell(leaf, index);
    reader.varint();  // the row's size
    return static_cast<int64_t>(reader.varint());
  };
  return {number, row(0), row(cells_of(leaf) - 1)};
}

struct StoredColumn {
  std::string type;
  bool required;
};
BOOST_DESCRIBE_STRUCT(StoredColumn, (), (type, required))

struct Root {
  std::string table;
  size_t page;
};
BOOST_DESCRIBE_STRUCT(Root, (), (table, page))

struct Table {
  Root root;
  std::vector<StoredColumn> columns;
  std::vector<Branch> leaves = {};
  bool incomplete = false;  ///< a page of its tree is lost, with the pages below it
};

/// Whether the first row of a leaf could belong to this table. A row begins with the types of its values.
bool fits(const Page& leaf, const Table& table) {
  auto reader = cell(leaf, 0);
  reader.varint();  // the row's size
  reader.varint();  // the row's id
  size_t begin = reader.at, end = begin + reader.varint();
  for (auto& column : table.columns) {
    if (reader.at >= end) return false;
    uint64_t type = reader.varint();
    bool is_null = type == 0, is_text = type >= 12;
    if (is_null ? column.required : is_text != (column.type == "TEXT")) return false;
  }
  return reader.at == end;
}

CacheResult<std::vector<Table>> read_tables(Database& db) {
  std::vector<Table> tables;
  for (auto& root :
       TRY(db.rows<Root>(repair_failure, "SELECT name, rootpage FROM sqlite_master WHERE type = 'table'"))) {
    // An integer primary key is the row id, and is stored as NULL in the row. The columns of SQLite's own
    // table have no types.
    auto columns = TRY(db.rows<StoredColumn>(
        repair_failure,
        "SELECT type, required AND NOT (pk AND type = 'INTEGER') FROM (SELECT cid, pk, \"notnull\" AS "
        "required, "
        "CASE WHEN type <> '' THEN upper(type) WHEN name = 'seq' THEN 'INTEGER' ELSE 'TEXT' END AS type "
        "FROM pragma_table_info(?1)) ORDER BY cid",
        root.table));
    tables.push_back({std::move(root), std::move(columns)});
  }
  return tables;
}

/// Whether a page looks like one of a table or an index. A page decrypted with a wrong key almost never does.
bool looks_sound(const Page& page) {
  bool is_leaf = page.front() == leaf_page || page.front() == leaf_of_index;
  bool is_inner = page.front() == inner_page || page.front() == inner_of_index;
  size_t content = PageReader{page, 5}.number(2);
  size_t cells_end = (is_leaf ? leaf_header : inner_header) + 2 * cells_of(page);
  return (is_leaf || is_inner) && cells_end <= content && content <= usable_size;
}

/// Samples pages from the whole file. A single page with a valid seal proves that the key is right. If there
/// is none, the first page may have lost the salt of all seals, which must then be ignored.
std::optional<Seal> seals_of(PageFile file) {
  constexpr size_t tries = 64;
  size_t step = file.pages() / tries + 1, tried = 0, sound = 0;
  for (size_t number = 1; number <= file.pages(); number += step, ++tried) {
    if (file.read(number)) return Seal::required;
    auto unproven = file.read(number, Seal::ignored);
    sound += unproven && looks_sound(*unproven);
  }
  if (sound > tried / 4) return Seal::ignored;
  return std::nullopt;
}

/// Repairs a database file in place, just enough to read its tables.
class Mender {
 public:
  Mender(const fs::path& path, const crypto::DeviceKeys& keys)
      : path_(path), keys_(keys), file_(path, keys.cache) {}

  /// `blank` is a path for a temporary new database, which the caller deletes.
  CacheResult<Database> mend(Seal seals, const fs::path& blank) {
    if (seals == Seal::ignored) TRY(seal_again());
    TRY(mend_schema(blank));
    TRY(find_rows());
    std::vector<Root> roots;
    for (auto& table : tables_)
      if (table.incomplete) roots.push_back({table.root.table, TRY(plant(std::move(table.leaves)))});
    TRY(write_page_count());

    auto db = TRY(open_to_read_out(path_, keys_));
    if (roots.empty()) return db;
    TRY(db.run(repair_failure, "PRAGMA writable_schema = ON"));
    for (auto& [table, page] : roots)
      TRY(db.run(repair_failure, "UPDATE sqlite_master SET rootpage = ?2 WHERE type = 'table' AND name = ?1",
                 table, page));
    return open_to_read_out(path_, keys_);
  }

 private:
  /// Without the original salt no seal is valid, so this seals all pages again, with the bytes that are now
  /// in the salt's place.
  CacheResult<void> seal_again() {
    for (size_t number = 2; number <= file_.pages(); ++number)
      if (auto unproven = file_.read(number, Seal::ignored)) TRY(file_.write(number, *unproven));
    std::error_code ignored;
    fs::remove(beside(path_, "-wal"), ignored);  // its pages are still sealed with the old salt
    return {};
  }

  /// Makes the file readable for SQLite: restores its size and the names of its tables.
  CacheResult<void> mend_schema(const fs::path& blank_path) {
    {
      auto db = TRY(open_encrypted_connection(blank_path, keys_, Database::Mode::create));
      TRY(initialize_schema(db));
    }
    PageFile blank(blank_path, keys_.cache);
    auto first = blank.read(1);
    if (!first) return failed("the new database could not be read");
    if (!file_.read(1)) TRY(file_.write(1, *first));
    TRY(restore_length());
    TRY(write_page_count());
    // The journal may have undamaged versions of lost pages. Closing the database writes them back.
    (void)open_to_read_out(path_, keys_);
    file_ = PageFile(path_, keys_.cache);
    if (open_to_read_out(path_, keys_)) return {};

    for (size_t place : child_places(*first)) {
      auto names = blank.read(PageReader{*first, place}.number(4));
      if (!names) return failed("the new database could not be read");
      write_number(*first, place, 4, file_.pages() + 1);
      TRY(file_.write(file_.pages() + 1, *names));
    }
    TRY(file_.write(1, *first));
    return write_page_count();
  }

  /// Extends a truncated file to its original length. The missing pages then count as damaged.
  CacheResult<void> restore_length() {
    auto first = file_.read(1);
    if (!first) return failed("its first page could not be read");
    std::error_code error;
    size_t pages = std::max(file_.pages(), PageReader{*first, 28}.number(4));
    fs::resize_file(path_, pages * page_size, error);
    if (error) return failed(error.message());
    file_ = PageFile(path_, keys_.cache);
    return {};
  }

  /// Updates the first page: the number of pages, and the mark that this number is current. The list of free
  /// pages is cleared, as the pages that contain it may be lost.
  CacheResult<void> write_page_count() {
    auto first = file_.read(1);
    if (!first) return failed("its first page could not be read");
    write_number(*first, 28, 4, file_.pages());
    write_number(*first, 32, 8, 0);
    std::copy_n(first->begin() + 24, 4, first->begin() + 92);
    return file_.write(1, *first);
  }

  /// Follows each table's tree to its leaves. Leaves that no tree leads to are assigned to the table that
  /// they fit.
  CacheResult<void> find_rows() {
    auto db = TRY(open_to_read_out(path_, keys_));
    tables_ = TRY(read_tables(db));
    reached_.assign(file_.pages() + 1, false);
    for (auto& table : tables_) follow(table);
    size_t lost = 0;
    for (size_t number = 1; number <= file_.pages(); ++number) {
      if (reached_[number]) continue;
      auto page = file_.read(number);
      lost += !page;
      if (!page || kind_of(*page) != leaf_page || cells_of(*page) == 0) continue;
      auto branch = branch_of(number, *page);
      if (auto* table = home_of(*page, branch, db)) table->leaves.push_back(branch);
    }
    log.warn("[CacheConnection] {} of {} pages of the database are damaged", lost, file_.pages());
    return {};
  }

  void follow(Table& table) {
    std::vector<size_t> ahead{table.root.page};
    while (!ahead.empty()) {
      size_t number = ahead.back();
      ahead.pop_back();
      auto page = number < reached_.size() && !reached_[number] ? file_.read(number) : std::nullopt;
      bool is_inner = page && kind_of(*page) == inner_page;
      bool is_leaf = page && kind_of(*page) == leaf_page && (cells_of(*page) == 0 || fits(*page, table));
      if (!is_inner && !is_leaf) {
        table.incomplete = true;
        continue;
      }
      reached_[number] = true;
      if (is_inner)
        for (size_t place : child_places(*page)) ahead.push_back(PageReader{*page, place}.number(4));
      else if (cells_of(*page) > 0)
        table.leaves.push_back(branch_of(number, *page));
    }
  }

  Table* home_of(const Page& leaf, const Branch& branch, Database& db) {
    std::vector<Table*> homes;
    for (auto& table : tables_)
      if (table.incomplete && fits(leaf, table)) homes.push_back(&table);
    // Rows of keys and of identities look alike. The index of their ids is on other pages and shows which
    // table a row belongs to.
    if (homes.size() > 1) {
      std::erase_if(homes, [&](Table* table) {
        auto sql = fmt::format("SELECT id FROM {0} INDEXED BY sqlite_autoindex_{0}_1 WHERE +_rowid_ = ?1",
                               table->root.table);
        auto id = db.first<std::string>(repair_failure, sql, branch.first);
        return !id || !*id || !as_text(leaf).contains(**id);
      });
    }
    return homes.empty() ? nullptr : homes.front();
  }

  /// Builds a tree with these leaves, with as many levels as necessary, and returns its root.
  CacheResult<size_t> plant(std::vector<Branch> branches) {
    std::ranges::sort(branches, {}, &Branch::first);
    auto overlap = [](const Branch& a, const Branch& b) { return b.first <= a.last; };
    branches.erase(std::ranges::unique(branches, overlap).begin(), branches.end());
    if (branches.empty()) return append(empty_leaf());
    while (branches.size() > 1) {
      std::vector<Branch> above;
      size_t parts = (branches.size() + most_children - 1) / most_children;
      for (size_t i = 0; i < parts; ++i) {
        size_t begin = branches.size() * i / parts, end = branches.size() * (i + 1) / parts;
        auto children = std::span(branches).subspan(begin, end - begin);
        above.push_back({TRY(append(page_above(children))), children.front().first, children.back().last});
      }
      branches = std::move(above);
    }
    return branches.front().page;
  }

  CacheResult<size_t> append(const Page& page) {
    size_t number = file_.pages() + 1;
    TRY(file_.write(number, page));
    return number;
  }

  static Page empty_leaf() {
    Page page{leaf_page};
    write_number(page, 5, 2, usable_size);
    return page;
  }

  static Page page_above(std::span<const Branch> children) {
    Page page{inner_page};
    size_t content = usable_size, cells = children.size() - 1;
    for (size_t i = 0; i < cells; ++i) {
      content -= 4 + 9;
      write_number(page, content, 4, children[i].page);
      write_long_varint(page, content + 4, static_cast<uint64_t>(children[i].last));
      write_number(page, inner_header + 2 * i, 2, content);
    }
    write_number(page, 3, 2, cells);
    write_number(page, 5, 2, content);
    write_number(page, last_child_at, 4, children.back().page);
    return page;
  }

  fs::path path_;
  const crypto::DeviceKeys& keys_;
  PageFile file_;
  std::vector<Table> tables_;
  std::vector<bool> reached_;  ///< by page: whether it belongs to a table's tree
};

}  // namespace

MendedCopy::MendedCopy(const fs::path& db)
    : db_(db), copy_(beside(db, mended_suffix)), blank_(beside(db, blank_suffix)) {
  remove_database_files(copy_);
  remove_database_files(blank_);
}
MendedCopy::~MendedCopy() {
  remove_database_files(copy_);
  remove_database_files(blank_);
}

CacheResult<Database> MendedCopy::open(const crypto::DeviceKeys& keys) {
  auto seals = seals_of(PageFile(db_, keys.cache));
  if (!seals) return refuse(Kind::CorruptionDetected, "Unreadable with this key");
  std::error_code error;
  fs::copy_file(db_, copy_, error);
  if (!error && there(beside(db_, "-wal"))) fs::copy_file(beside(db_, "-wal"), beside(copy_, "-wal"), error);
  if (error) return failed(error.message());
  return Mender(copy_, keys).mend(*seals, blank_);
}

}  // namespace vostel::cache
