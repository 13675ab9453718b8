#pragma once

#include <fmt/format.h>

#include "cache/sql.h"
#include "crypto/device_keys.h"
#include "crypto/labels.h"
#include "crypto/row_seal.h"

/// The rows that decide what this device may do without a server. Each has a MAC under a key that only this
/// device has, so that rows which were edited or copied from elsewhere are detected before they are used.
///
/// The described members of a row are its columns, in their order, with `mac` last. The statements and the
/// contents of the MAC are derived from them.
namespace vostel::account {

struct LocalAccountRow {
  std::string userId, emailLookupHash;
  std::optional<std::string> displayNameCiphertext, displayNameNonce;
  int64_t lastUsedAt;
  std::optional<int64_t> offlineExpiresAt;
  bool remembered;
  std::string status, mac;

  static constexpr std::string_view table = "local_accounts", label = crypto::label::local_account_row;
  static constexpr auto key = &crypto::DeviceKeys::local_accounts;
};
BOOST_DESCRIBE_STRUCT(LocalAccountRow, (),
                      (userId, emailLookupHash, displayNameCiphertext, displayNameNonce, lastUsedAt,
                       offlineExpiresAt, remembered, status, mac))

struct OfflineSessionRow {
  std::string userId, emailLookupHash, snapshotCiphertext, snapshotNonce;
  int64_t expiresAt, lastRefreshedAt, createdAt;
  std::string mac;

  static constexpr std::string_view table = "offline_sessions", label = crypto::label::offline_session_row;
  static constexpr auto key = &crypto::DeviceKeys::offline_session_mac;
};
BOOST_DESCRIBE_STRUCT(OfflineSessionRow, (),
                      (userId, emailLookupHash, snapshotCiphertext, snapshotNonce, expiresAt, lastRefreshedAt,
                       createdAt, mac))

/// The data key of an account, sealed under the session key that the credential store keeps.
struct RememberedSessionRow {
  std::string userId, encryptedDekLocal, sekNonce;
  int32_t dekVersion;
  int64_t createdAt;
  std::string mac;

  static constexpr std::string_view table = "remembered_sessions",
                                    label = crypto::label::remembered_session_row;
  static constexpr auto key = &crypto::DeviceKeys::remembered_session_mac;
};
BOOST_DESCRIBE_STRUCT(RememberedSessionRow, (),
                      (userId, encryptedDekLocal, sekNonce, dekVersion, createdAt, mac))

struct AccountRegistryStoredRow {
  std::string userId, authOrigin, serverMode;
  std::optional<std::string> selfHostedUrl, profileCiphertext, profileNonce;
  int64_t updatedAt;
  std::string mac;

  static constexpr std::string_view table = "account_registry", label = crypto::label::account_registry_row;
  static constexpr auto key = &crypto::DeviceKeys::local_accounts;
};
BOOST_DESCRIBE_STRUCT(AccountRegistryStoredRow, (),
                      (userId, authOrigin, serverMode, selfHostedUrl, profileCiphertext, profileNonce,
                       updatedAt, mac))

struct LocalVaultRow {
  std::string userId;
  std::optional<std::string> displayNameCiphertext, displayNameNonce;
  std::string encryptedDek, dekNonce, kdfSalt;
  int64_t kdfMemoryKib, kdfIterations, kdfParallelism, dekVersion;
  std::string recoveryBlob, recoveryNonce;
  bool recoveryConfirmed;
  std::string signingPublicKey, encryptedSigningKey, signingKeyNonce;
  int64_t createdAt, updatedAt;
  std::string mac;

  static constexpr std::string_view table = "local_vault", label = crypto::label::local_vault_row;
  static constexpr auto key = &crypto::DeviceKeys::local_accounts;
};
BOOST_DESCRIBE_STRUCT(LocalVaultRow, (),
                      (userId, displayNameCiphertext, displayNameNonce, encryptedDek, dekNonce, kdfSalt,
                       kdfMemoryKib, kdfIterations, kdfParallelism, dekVersion, recoveryBlob, recoveryNonce,
                       recoveryConfirmed, signingPublicKey, encryptedSigningKey, signingKeyNonce, createdAt,
                       updatedAt, mac))

/// Callers expect this kind of error from every failed check.
inline std::unexpected<cache::CacheError> refuse(crypto::Tampered tampered) {
  return refuse(cache::Kind::CorruptionDetected, std::move(tampered.detail));
}

/// Whether this device wrote the row, and it hasn't changed since.
template <class Row>
cache::CacheResult<void> verify_row(const Row& row, const crypto::DeviceKeys& keys) {
  auto verified =
      crypto::verify_row_mac(keys.*Row::key, Row::label, crypto::RowFields().add_members_of(row), row.mac);
  if (!verified) return refuse(std::move(verified.error()));
  return {};
}

namespace detail {
template <class Row, class Visit>
void each_column(Visit visit) {
  boost::mp11::mp_for_each<boost::describe::describe_members<Row, boost::describe::mod_public>>(
      [&](auto member) { visit(member); });
}
}  // namespace detail

/// "userId, emailLookupHash, …"
template <class Row>
const std::string& columns_of() {
  static const std::string columns = [] {
    std::string names;
    detail::each_column<Row>([&](auto member) { (names += names.empty() ? "" : ", ") += member.name; });
    return names;
  }();
  return columns;
}

/// All rows, without checking their MACs. `rest` is what follows the table's name.
template <class Row, class... Values>
cache::CacheResult<std::vector<Row>> unverified_rows(cache::Database& db, std::string_view failure,
                                                     std::string_view rest, const Values&... values) {
  auto sql = fmt::format("SELECT {} FROM {} {}", columns_of<Row>(), Row::table, rest);
  return db.rows<Row>(failure, sql, values...);
}

/// Returns the user's row after checking its MAC, or nothing if there is none.
template <class Row>
cache::CacheResult<std::optional<Row>> read_row(cache::Database& db, const crypto::DeviceKeys& keys,
                                                std::string_view failure, std::string_view user_id) {
  auto rows = TRY(unverified_rows<Row>(db, failure, "WHERE userId = ?1", user_id));
  if (rows.empty()) return std::nullopt;
  TRY(verify_row(rows.front(), keys));
  return std::move(rows.front());
}

enum class IfThere { replace, refuse };

/// Signs the row and writes all its columns.
template <class Row>
cache::CacheResult<void> write_row(cache::Database& db, const crypto::DeviceKeys& keys,
                                   std::string_view failure, Row row, IfThere if_there = IfThere::replace) {
  row.mac = crypto::row_mac(keys.*Row::key, Row::label, crypto::RowFields().add_members_of(row));
  static const std::string insert = [] {
    std::string places;
    int number = 0;
    detail::each_column<Row>([&](auto) {
      ++number;
      places += fmt::format("{}?{}", number > 1 ? ", " : "", number);
    });
    return fmt::format("INSERT INTO {} ({}) VALUES ({})", Row::table, columns_of<Row>(), places);
  }();
  static const std::string upsert = [] {
    std::string changes;
    detail::each_column<Row>([&](auto member) {
      if (std::string_view(member.name) != "userId")
        changes += fmt::format("{}{} = excluded.{}", changes.empty() ? "" : ", ", member.name, member.name);
    });
    return fmt::format("{} ON CONFLICT(userId) DO UPDATE SET {}", insert, changes);
  }();

  auto statement = db.prepare(if_there == IfThere::replace ? upsert : insert);
  if (!statement) return std::unexpected(statement.error().as(failure));
  int index = 0;
  detail::each_column<Row>([&](auto member) { statement->put(++index, row.*member.pointer); });
  if (auto written = statement->run(); !written) return std::unexpected(written.error().as(failure));
  return {};
}

}  // namespace vostel::account
