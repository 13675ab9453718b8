/*
 * Keeps a JSON object in memory and writes it whole to its file on each change. After the
 * constructor's first load, change(), clear() and reload() take the lock `saving_` and do their
 * file work on a blocking thread through load_again() and save(). The members in memory are
 * replaced only once that work has succeeded, so a failure leaves them as they were.
 */
#include "settings/store_file.h"

#include "base/log.h"
#include "rt/threads.h"

namespace vostel::settings {
namespace {

constexpr Log log{"vostel_lib"};
// 16 MiB, which is 16 * 1,048,576 = 16,777,216 bytes.
constexpr size_t largest_file = 16 << 20;

struct LoadError {
  bool is_damaged;  ///< otherwise the file may be readable later
  std::string reason;
};

Result<json::object, LoadError> load(const fs::path& path) {
  auto content = read_file(path, largest_file);
  if (!content) {
    auto& [kind, reason] = content.error();
    if (kind == FileError::Kind::absent) return json::object();
    // Too large counts as damaged; other read errors may pass.
    return std::unexpected(LoadError{kind == FileError::Kind::too_large, reason});
  }
  auto value = record::parse_strict(as_text(*content));
  if (!value) return std::unexpected(LoadError{true, value.error().text});
  if (!value->is_object()) return std::unexpected(LoadError{true, "it does not contain a JSON object"});
  return std::move(value->get_object());
}

}  // namespace

StoreFile::StoreFile(fs::path path, json::object instead_of_damaged) : path_(std::move(path)) {
  auto members = load(path_);
  if (members) {
    members_ = std::move(*members);
    return;
  }
  log.warn("[Setup] Store {} not loaded: {}", path_.filename().string(), members.error().reason);
  members_ = std::move(instead_of_damaged);
  // A damaged file counts as loaded, since its replacement is now the real content. After another
  // error this is false, so the next change loads the file before it writes and can't overwrite
  // members it never saw.
  is_loaded_ = members.error().is_damaged;
  if (!is_loaded_) return;
  if (auto aside = set_aside(path_)) log.warn("[Setup] Its file is kept as {}", aside->filename().string());
  if (members_.empty()) return;
  if (auto saved = write_file(path_, as_bytes(json::serialize(members_))); !saved)
    log.warn("[Setup] Its successor can't be written: {}", saved.error().reason);
}

Task<Result<void>> StoreFile::change(json::object changes) {
  // Held until the end, so that a second change starts from the members that the first one saved.
  auto turn = co_await saving_.lock();
  if (!is_loaded_) CO_TRY(co_await load_again());
  // Changes go to a copy, as `members_` must not run ahead of the file.
  auto changed = members_;
  for (auto& [key, value] : changes) {
    if (value.is_null())
      changed.erase(key);
    else
      changed.insert_or_assign(key, value);
  }
  co_return co_await save(std::move(changed));
}

Task<Result<void>> StoreFile::clear() {
  auto turn = co_await saving_.lock();
  if (!is_loaded_) CO_TRY(co_await load_again());
  co_return co_await save({});
}

Task<Result<void>> StoreFile::reload() {
  auto turn = co_await saving_.lock();
  co_return co_await load_again();
}

// The caller must hold `saving_`.
Task<Result<void>> StoreFile::load_again() {
  auto members = co_await rt::run_blocking([path = path_] { return load(path); });
  if (!members) co_return fail("The settings could not be loaded: " + members.error().reason);
  members_ = std::move(*members);
  is_loaded_ = true;
  co_return Result<void>();
}

Task<Result<void>> StoreFile::save(json::object members) {
  auto saved = co_await rt::run_blocking([path = path_, text = json::serialize(members)] {
    std::error_code ignored;
    fs::create_directories(path.parent_path(), ignored);
    return write_file(path, as_bytes(text));
  });
  if (!saved) co_return fail("The settings could not be saved: " + saved.error().reason);
  members_ = std::move(members);
  co_return Result<void>();
}

}  // namespace vostel::settings
