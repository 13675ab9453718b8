/*
 * Lets pages read and change the stores through commands that name their store in `file`. Lookups
 * are limited to the names in StoreFiles: an unknown one gets an error from find(), or null from
 * store_get_store. Reads answer at once from the members in memory, while the coroutines change,
 * clear or reload a store and finish when StoreFile has done so. add_commands() binds the
 * functions to their command names.
 */
#include "settings/commands.h"

#include "base/log.h"

namespace vostel::settings {
namespace {

Result<StoreFile*> find(StoreFiles& files, const std::string& name) {
  auto found = files.by_name.find(name);
  if (found == files.by_name.end()) return fail("There is no store with this name.");
  return &found->second;
}

// A missing key gives null, and so does a member whose value is null in the file; store_has tells
// the two apart.
Result<json::value> store_get(StoreFiles& files, std::string file, std::string key) {
  // The value is copied, since the pointer from StoreFile::find() is valid only until the next
  // change.
  auto* value = TRY(find(files, file))->find(key);
  return value ? *value : json::value();
}

Task<Result<void>> store_set(StoreFiles& files, std::string file, json::object values) {
  auto* store = CO_TRY(find(files, file));
  co_return co_await store->change(std::move(values));
}

/// Returns the file's name, by which the other operations find it, or null if there is no such store.
std::optional<std::string> store_get_store(StoreFiles& files, std::string file) {
  return files.by_name.contains(file) ? std::optional(file) : std::nullopt;
}

Result<bool> store_has(StoreFiles& files, std::string file, std::string key) {
  return TRY(find(files, file))->find(key) != nullptr;
}

Result<json::object> store_entries(StoreFiles& files, std::string file) {
  return TRY(find(files, file))->members();
}

// The order matches that of store_values as long as no change comes in between.
Result<std::vector<std::string>> store_keys(StoreFiles& files, std::string file) {
  std::vector<std::string> keys;
  for (auto& member : TRY(find(files, file))->members()) keys.emplace_back(member.key());
  return keys;
}

Result<json::array> store_values(StoreFiles& files, std::string file) {
  json::array values;
  for (auto& member : TRY(find(files, file))->members()) values.push_back(member.value());
  return values;
}

Result<size_t> store_length(StoreFiles& files, std::string file) {
  return TRY(find(files, file))->members().size();
}

/// Returns whether the key existed.
Task<Result<bool>> store_delete(StoreFiles& files, std::string file, std::string key) {
  auto* store = CO_TRY(find(files, file));
  // Looked up first, because the key is gone after the change.
  bool existed = store->find(key) != nullptr;
  // Null makes change() erase the key. If it didn't exist, the members stay the same but the file
  // is still written.
  CO_TRY(co_await store->change({{key, nullptr}}));
  co_return existed;
}

Task<Result<void>> store_clear(StoreFiles& files, std::string file) {
  co_return co_await CO_TRY(find(files, file))->clear();
}

Task<Result<void>> store_reload(StoreFiles& files, std::string file) {
  co_return co_await CO_TRY(find(files, file))->reload();
}

/// Each change is saved already when its call returns. This also waits for those that are still being saved.
Task<Result<void>> store_save(StoreFiles& files, std::string file) {
  // An empty change waits for its turn behind earlier ones, then writes the current members once
  // more.
  co_return co_await CO_TRY(find(files, file))->change({});
}

}  // namespace

// A missing settings file starts empty, which means the policy `password`. A damaged one gets the
// member below instead, so the policy becomes `always`.
StoreFiles::StoreFiles(const fs::path& folder) {
  // A user who had chosen to confirm new host keys must still be asked.
  by_name.try_emplace("settings.local.json", folder / "settings.local.json",
                      json::object{{"sshHostKeyPolicy", "always"}});
  // These have no replacement members: if damaged, they start empty.
  for (std::string name : {"shortcuts.local.json", "update-state.local.json", "file-associations.json"})
    by_name.try_emplace(name, folder / name);
}

void add_commands(bridge::Commands& commands) {
  // The last list names the arguments in the order of the function's parameters after `files`.
  commands.add("store.get", bridge::all_windows, store_get, {"file", "key"});
  commands.add("store.set", bridge::all_windows, store_set, {"file", "values"});
  commands.add("store.get_store", bridge::all_windows, store_get_store, {"file"});
  commands.add("store.has", bridge::all_windows, store_has, {"file", "key"});
  commands.add("store.entries", bridge::all_windows, store_entries, {"file"});
  commands.add("store.keys", bridge::all_windows, store_keys, {"file"});
  commands.add("store.values", bridge::all_windows, store_values, {"file"});
  commands.add("store.length", bridge::all_windows, store_length, {"file"});
  commands.add("store.delete", bridge::all_windows, store_delete, {"file", "key"});
  commands.add("store.clear", bridge::all_windows, store_clear, {"file"});
  commands.add("store.reset", bridge::all_windows, store_clear, {"file"});  // there are no default members
  commands.add("store.reload", bridge::all_windows, store_reload, {"file"});
  commands.add("store.save", bridge::all_windows, store_save, {"file"});

  commands.add_log(Log{"vostel_lib"}, {{"store.set", bridge::LogLine::fails, Log::Level::error,
                                        "[Setup] Store {file} not saved: {error}"}});
}

}  // namespace vostel::settings
