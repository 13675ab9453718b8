/*
 * Reads and writes an account's three sealed files: access, grants and activity.
 * load_unless_broken() tells apart a missing file, one that can't be read now, and a damaged one.
 * For a damaged access or grants file, load() saves a replacement and switches agents off. The
 * public save() overloads choose the file by the type of the document, and share one template that
 * takes the lock.
 */
#include "agents/access/store.h"

#include "base/log.h"
#include "crypto/labels.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents::store"};

/// Returns the document in a file, an empty one if there is no file, or nothing if the file is damaged and
/// can never be opened.
template <class T>
Result<std::optional<T>> load_unless_broken(account::SealedFile& file, std::string_view kind) {
  auto loaded = file.load<T>();
  // The outer Result says whether reading worked, the inner optional whether there was a file. A
  // missing file becomes a default T.
  if (loaded) return std::move(*loaded).value_or(T());
  auto& reason = loaded.error().text;
  if (!file.is_broken())
    return fail(fmt::format("vostel could not read its settings for AI agents: {}", reason));
  log.warn("[Agents] Setting an unreadable {} file aside: {}", kind, reason);
  // Nothing is written here; the caller decides what replaces the damaged file.
  return std::nullopt;
}

account::SealedFile sealed_file(const fs::path& data_folder, std::string_view user_id,
                                const crypto::DeviceKeys& keys, std::string_view kind,
                                std::string_view ending) {
  // The three files use the same key. They differ in their ending and in the label, which contains
  // the kind and the user.
  return {account::account_file(data_folder / "agent-access", user_id, ending), crypto::agent_access_document,
          keys.agent_access, fmt::format(crypto::label::agent_access_file, kind, user_id)};
}

}  // namespace

AgentStore::AgentStore(const fs::path& data_folder, std::string_view user_id, const crypto::DeviceKeys& keys)
    : access_(sealed_file(data_folder, user_id, keys, "access", ".bin")),
      grants_(sealed_file(data_folder, user_id, keys, "grants", ".grants.bin")),
      activity_(sealed_file(data_folder, user_id, keys, "activity", ".activity.bin")) {}

Result<Documents> AgentStore::load() {
  std::lock_guard lock(mutex_);
  auto access = TRY(load_unless_broken<AgentAccess>(access_, "access"));
  auto grants = TRY(load_unless_broken<AgentGrants>(grants_, "grants"));
  // If only the grants are damaged, the access document keeps its keys and other settings, and
  // only the two fields below change.
  Documents documents{access.value_or(AgentAccess()), grants.value_or(AgentGrants())};
  if (access && grants) return documents;
  // Turned off first, in case the program ends before the new grants are saved.
  documents.access.enabled = {false};
  documents.access.settingsLost = true;
  // If the program ends after this save, the grants file is still damaged, so the next load()
  // takes these steps again. This calls the file directly, because the class's own save() would
  // lock mutex_ a second time.
  TRY(access_.save(documents.access));
  if (grants) return documents;
  if (auto saved = grants_.save(documents.grants); !saved) {
    log.warn("[Agents] Could not set the grants file aside: {}", saved.error().text);
    return std::unexpected(std::move(saved.error()));
  }
  return documents;
}

Result<ActivityList> AgentStore::load_activity() {
  std::lock_guard lock(mutex_);
  // A damaged activity file only gives an empty list and doesn't switch agents off.
  return TRY(load_unless_broken<ActivityList>(activity_, "activity")).value_or(ActivityList());
}

template <class T>
Result<void> AgentStore::save(account::SealedFile& file, const T& contents) {
  std::lock_guard lock(mutex_);
  return file.save(contents);
}
Result<void> AgentStore::save(const AgentAccess& access) { return save(access_, access); }
Result<void> AgentStore::save(const AgentGrants& grants) { return save(grants_, grants); }
Result<void> AgentStore::save(const ActivityList& activity) { return save(activity_, activity); }

}  // namespace vostel::agents
