#include "settings/commands.h"

#include "base/log.h"

namespace vostel::settings {
namespace {

Result<StoreFile*> find(StoreFiles& files, const std::string& name) {
  auto found = files.by_name.find(name);
  if (found == files.by_name.end()) return fail("There is no store with this name.");
  return &found->second;
}

Result<json::value> store_get(StoreFiles& files, std::string file, std::string key) {
  auto* value = TRY(find(files, file))->find(key);
  return value ? *value : json::value();
}

Task<Result<void>> store_set(StoreFiles& files, std::string file, json::object values) {
  auto* store = CO_TRY(find(files, file));
  co_return co_await store->change(std::move(values));
}

}  // namespace

StoreFiles::StoreFiles(const fs::path& folder, const rt::Executor& executor) {
  // A user who had chosen to confirm new host keys must still be asked.
  by_name.try_emplace("settings.local.json", folder / "settings.local.json", executor,
                      json::object{{"sshHostKeyPolicy", "always"}});
  for (std::string name : {"shortcuts.local.json", "update-state.local.json", "file-associations.json"})
    by_name.try_emplace(name, folder / name, executor);
}

void add_commands(desk::Commands& commands) {
  commands.add("store.get", desk::all_windows, store_get, {"file", "key"});
  commands.add("store.set", desk::all_windows, store_set, {"file", "values"});

  commands.add_log(Log{"vostel_lib"}, {{"store.set", desk::LogLine::fails, Log::Level::error,
                                        "[Setup] Store {file} not saved: {error}"}});
}

}  // namespace vostel::settings
