#include "base/clock.h"
#include "base/log.h"
#include "bridge/events.h"
#include "cache/cache.h"
#include "crypto/entry_binding.h"
#include "vault/command_groups.h"
#include "vault/folder.h"
#include "vault/host_manager.h"
#include "vault/host_update.h"
#include "vault/payload_text.h"
#include "vault/vault_manager.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::commands"};

/// An EntryKind under the name that its table has.
enum class EntryTable { keys, identity, host, folder, fingerprint };
constexpr std::array<std::string_view, 5> texts_of(EntryTable) {
  return {"keys", "identity", "host", "folder", "fingerprint"};
}

/// The columns of a row that aren't sealed.
constexpr std::string_view place_columns[] = {"folderId", "folder",    "parentId",
                                              "favorite", "sortOrder", "lastUsedAt"};
using Place = record::Unchecked<
    "{ folderId?: string | null; folder?: string | null; parentId?: string | null; favorite?: number; "
    "sortOrder?: number; lastUsedAt?: number | null }">;

/// What happens to an entry. Whatever isn't named stays as it is.
struct EntryChange {
  EntryTable kind;
  std::string id;
  std::optional<std::string> personalWorkspaceId;  ///< creates the entry there
  std::optional<crypto::SealedFields> seal;        ///< what the new entry begins with
  std::optional<SecureString> members;             ///< members of its payload, as JSON
  std::optional<Place> place;
  record::OrDefault<bool> untilLocked;  ///< changes the payload in memory only
  record::OrDefault<bool> isDeleted;    ///< the content of a deleted folder moves to the one around it
};
BOOST_DESCRIBE_STRUCT(EntryChange, (),
                      (kind, id, personalWorkspaceId, seal, members, place, untilLocked, isDeleted))

struct EntriesChanged {
  std::string by;  ///< the window that changed them, and knows it
};
BOOST_DESCRIBE_STRUCT(EntriesChanged, (), (by))
const bridge::EventOf<EntriesChanged> entries_changed("entries-changed");

/// An entry as the back end uses it. Only pages use folders.
using UsedEntry = std::variant<std::monostate, SshHost, HeldEntry>;

Result<UsedEntry> open_for_use(const EncryptedEntry& entry, EntryKind kind, const EntryCipher& cipher) {
  if (kind == EntryKind::host) return TRY(decrypt_host_entry(entry, cipher));
  if (kind != EntryKind::folder) return TRY(open_held_entry(entry, kind, cipher));
  TRY(decrypt_folder_entry(entry, cipher));
  return UsedEntry();
}

/// Changes the rows of the account whose keys `cipher` has.
class Rows {
 public:
  Rows(cache::Database& db, const EntryCipher& cipher) : db_(db), cipher_(cipher) {}

  Result<UsedEntry> apply(const EntryChange& change) {
    auto table = fmt::format("cache_encrypted_{}", texts_of(change.kind)[static_cast<size_t>(change.kind)]);
    if (change.isDeleted) {
      TRY(remove(table, change));
      return UsedEntry();
    }
    UsedEntry opened;
    if (change.members || change.seal) {
      auto entry = TRY(read(table, change));
      // Without changes, a backup's entry is stored even if it can't be opened.
      if (change.members) {
        auto kind = static_cast<EntryKind>(change.kind);
        entry = TRY(seal(std::move(entry), kind, *change.members));
        opened = TRY(open_for_use(entry, kind, cipher_));
      }
      if (!change.untilLocked) TRY(write(table, entry));
    }
    if (change.place) TRY(place(table, change));
    return opened;
  }

 private:
  /// Returns what the entry is before the change.
  Result<EncryptedEntry> read(std::string_view table, const EntryChange& change) {
    if (change.personalWorkspaceId)
      return EncryptedEntry{
          change.seal.value_or(crypto::SealedFields()), change.id, {}, change.personalWorkspaceId};
    auto stored = TRY(db_.first<EncryptedEntry>(
        "Failed to read an entry",
        fmt::format("SELECT encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, id, teamId, "
                    "personalWorkspaceId FROM {} WHERE cacheOwnerUserId = ?1 AND id = ?2",
                    table),
        *cipher_.user_id(), change.id));
    if (!stored) return fail("This item no longer exists.");
    return std::move(*stored);
  }

  Result<EncryptedEntry> seal(EncryptedEntry entry, EntryKind kind, std::string_view members) {
    if (entry.encryptedPayload.empty()) {
      entry.payloadAad = TRY(crypto::bind_personal_workspace(
          TRY(crypto::personal_binding(*cipher_.user_id(), entry.id, payload_type(members))),
          *entry.personalWorkspaceId));
      return TRY(cipher_.seal(std::move(entry), as_bytes(members)));
    }
    auto opened = TRY(cipher_.open(entry, kind));
    auto payload = TRY(merge_payload_updates(opened.payload, members));
    if (entry.is_personal()) return TRY(cipher_.seal_again(std::move(entry), as_bytes(payload)));
    return TRY(cipher_.seal(std::move(entry), as_bytes(payload)));
  }

  /// Rows with the source "device" exist only on this device, and no server can restore them.
  Result<void> write(std::string_view table, const EncryptedEntry& entry) {
    TRY(db_.run("Failed to write an entry",
                fmt::format("INSERT INTO {} (id, cacheOwnerUserId, userId, source, personalWorkspaceId, "
                            "createdAt, updatedAt, encryptedCek, cekNonce, encryptedPayload, payloadNonce, "
                            "payloadAad) VALUES (?1, ?2, ?2, 'device', ?3, ?4, ?4, ?5, ?6, ?7, ?8, ?9) "
                            "ON CONFLICT (cacheOwnerUserId, id, source) DO UPDATE SET "
                            "updatedAt = excluded.updatedAt, encryptedCek = excluded.encryptedCek, "
                            "cekNonce = excluded.cekNonce, encryptedPayload = excluded.encryptedPayload, "
                            "payloadNonce = excluded.payloadNonce, payloadAad = excluded.payloadAad",
                            table),
                entry.id, *cipher_.user_id(), entry.personalWorkspaceId, now_, entry.encryptedCek,
                entry.cekNonce, entry.encryptedPayload, entry.payloadNonce, entry.payloadAad));
    return {};
  }

  Result<void> place(std::string_view table, const EntryChange& change) {
    for (auto column : place_columns) {
      auto* value = change.place->is_object() ? change.place->get_object().if_contains(column) : nullptr;
      if (!value) continue;
      cache::SqlValue stored;
      if (auto* text = value->if_string()) stored = std::string(*text);
      if (auto* number = value->if_int64()) stored = *number;
      TRY(db_.run("Failed to move an entry",
                  fmt::format("UPDATE {} SET {} = ?3 WHERE cacheOwnerUserId = ?1 AND id = ?2", table, column),
                  *cipher_.user_id(), change.id, stored));
    }
    return {};
  }

  Result<void> remove(std::string_view table, const EntryChange& change) {
    auto run = [&](std::string sql) {
      return db_.run("Failed to delete an entry", sql, *cipher_.user_id(), change.id);
    };
    if (change.kind == EntryTable::folder)
      for (auto [content, column] : {std::pair("host", "folderId"), std::pair("folder", "parentId")})
        TRY(
            run(fmt::format("UPDATE cache_encrypted_{0} SET {1} = (SELECT parentId FROM {2} WHERE "
                            "cacheOwnerUserId = ?1 AND id = ?2) WHERE cacheOwnerUserId = ?1 AND {1} = ?2",
                            content, column, table)));
    TRY(run(fmt::format("DELETE FROM {} WHERE cacheOwnerUserId = ?1 AND id = ?2", table)));
    return {};
  }

  cache::Database& db_;
  const EntryCipher& cipher_;
  int64_t now_ = now_ms();
};

/// Makes the back end use a changed entry.
void use_changed(VaultManagerState& vault, HostManagerState& hosts, const EntryChange& change,
                 UsedEntry opened) {
  if (change.isDeleted) {
    if (change.kind == EntryTable::host) hosts.unload_host(change.id);
    if (change.kind == EntryTable::keys || change.kind == EntryTable::identity) vault.unload_entry(change.id);
  } else if (auto* entry = std::get_if<HeldEntry>(&opened)) {
    (void)vault.load_entry(change.id, std::move(*entry));
  } else if (auto* host = std::get_if<SshHost>(&opened)) {
    auto known = hosts.find(change.id);
    if (!known) return (void)hosts.load_host(change.id, std::move(*host));
    // It may have a host key that isn't stored yet.
    auto changed = std::make_shared<SshHost>(*known);
    auto members = record::parse(*change.members, record::wiped_storage());
    apply_host_updates(*changed, members->get_object());
    hosts.replace(change.id, std::move(changed));
  }
}

/// Either all changes are written or none.
Result<std::vector<UsedEntry>> write_all(cache::Database& db, const EntryCipher& cipher,
                                         const std::vector<EntryChange>& changes) {
  auto transaction = TRY(cache::Transaction::begin(db));
  Rows rows(db, cipher);
  std::vector<UsedEntry> entries;
  for (auto& change : changes) entries.push_back(TRY(rows.apply(change)));
  TRY(transaction.commit());
  return entries;
}

/// Changes entries in the vault and in memory: all of them, or none if that fails.
Task<Result<void>> write_entries(bridge::Caller caller, bridge::Events& events, cache::Cache& cache,
                                 account::Scope& scope, const people::TeamKeyManagerState& teams,
                                 VaultManagerState& vault, HostManagerState& hosts, std::string userId,
                                 std::vector<EntryChange> changes) {
  auto cipher = CO_TRY(co_await EntryCipher::for_user(std::move(userId), scope, teams));
  auto given = std::make_shared<const std::vector<EntryChange>>(std::move(changes));
  // No other statement runs in between, so changes from several windows can't undo each other.
  auto write = [given, cipher = std::move(cipher)](
                   cache::Database& db) -> cache::CacheResult<Result<std::vector<UsedEntry>>> {
    auto written = write_all(db, cipher, *given);
    // Then the cache repairs the database and calls this again.
    if (!written && db.damaged()) return cache::refuse(cache::Kind::CorruptionDetected, written.error().text);
    return written;
  };
  auto entries = CO_TRY(CO_TRY(co_await cache.use(std::move(write))));
  for (size_t i = 0; i < entries.size(); ++i) use_changed(vault, hosts, (*given)[i], std::move(entries[i]));
  events.emit(entries_changed(), {caller.window});
  co_return Result<void>();
}

}  // namespace

void add_writing_commands(bridge::Commands& commands) {
  commands.add("vault.write_entries", bridge::all_windows, write_entries, {"userId", "changes"});
  commands.add_error_log(log, "[VaultManager] {command}: {error}", {"vault.write_entries"});
}

}  // namespace vostel::vault
