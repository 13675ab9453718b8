/*
 * Deletes one account's rows across the cache's tables, and decides how far a wipe may go. Both
 * functions walk the same two table lists, one keyed by cacheOwnerUserId and one by userId, so a
 * table missing from them is neither purged nor counted as holding an account's rows.
 */
#include "cache/account_rows.h"

#include <algorithm>

#include "cache/schema.h"

namespace vostel::cache {

// Metadata keys are compared after their first colon. For account "u1", the keys "a:u1" and
// "a:u1:b" go, but "a:u10" stays, because the text must end there or continue with a colon.
CacheResult<void> delete_account_rows(Database& db, std::string_view user_id) {
  auto transaction = TRY(Transaction::begin(db, "Failed to begin purge"));
  auto purge = [&](std::string_view table, std::string_view column,
                   std::string_view condition) -> CacheResult<void> {
    // Accounts are also purged from databases of an older schema, which may lack some of these tables.
    auto columns = TRY(read_table_columns(db, table));
    if (std::ranges::find(columns, column) == columns.end()) return {};
    auto sql = fmt::format("DELETE FROM {} WHERE {} {}", table, column, condition);
    TRY(db.run(fmt::format("Purge failed ({})", sql), sql, user_id));
    return {};
  };
  for (auto table : tables_by_owner) TRY(purge(table, "cacheOwnerUserId", "= ?1"));
  for (auto table : tables_by_user) TRY(purge(table, "userId", "= ?1"));
  // Their keys read "family:account" or "family:account:more".
  TRY(purge("cache_metadata", "key",
            "LIKE '%:%' AND (substr(key, instr(key, ':') + 1) = ?1 "
            "OR substr(key, instr(key, ':') + 1, length(?1) + 1) = ?1 || ':')"));
  return transaction.commit("Failed to commit purge");
}

CacheResult<WipeScope> decide_wipe_scope(Database& db, const std::optional<std::string>& user_id,
                                         bool copies_hold_rows) {
  std::string owners;
  auto add = [&](std::string_view column, std::string_view table) {
    owners +=
        fmt::format("{}SELECT {} AS account FROM {}", owners.empty() ? "" : " UNION ALL ", column, table);
  };
  for (auto table : tables_by_owner) add("cacheOwnerUserId", table);
  for (auto table : tables_by_user) add("userId", table);
  auto accounts = TRY(db.rows<std::string>(
      "Failed to list accounts with rows",
      fmt::format("SELECT DISTINCT account FROM ({}) WHERE account IS NOT NULL AND account <> '' ORDER BY "
                  "account",
                  owners)));
  // Without a user_id this removes nothing, so any account with rows then blocks a full wipe.
  std::erase_if(accounts, [&](auto& account) { return account == user_id; });
  // With rows of u1 and u2, naming u1 leaves u2 in the list and gives NamedAccountOnly. Copies
  // that hold rows prevent a full wipe too, even if the list is empty.
  if (accounts.empty() && !copies_hold_rows) return WipeScope::WholeCache;
  return user_id ? WipeScope::NamedAccountOnly : WipeScope::NothingNamed;
}

}  // namespace vostel::cache
