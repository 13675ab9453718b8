#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/secret.h"
#include "crypto/key32.h"
#include "platform/secret_store.h"

namespace vostel::account {

/// The secrets of one account on this device.
struct UserVault {
  std::optional<SecureString> token;  ///< of its session with the server
  std::optional<SecureString> sek;    ///< session key, standard base64: opens its remembered session
  std::optional<SecureString> cache;
  std::optional<SecureString> permit_key;  ///< checks its server's offline permits, standard base64
};

/// The single record that this device has in the credential store.
struct UnifiedVault {
  using Users = std::map<std::string, UserVault>;  ///< by user id

  std::optional<SecureString> device_seed;  ///< standard base64
  std::map<std::string, Users> servers;     ///< by origin
  Users local;                              ///< accounts that belong to no server
  uint32_t version = 3;
  std::optional<int64_t> device_state_revision;  ///< the highest one that this device has written
};

/// Where an account's secrets are in the record.
struct AccountSlotOwner {
  enum class Kind { Server, Local, Unknown };
  Kind kind = Kind::Unknown;
  std::string origin;  ///< only if the kind is Server

  bool operator==(const AccountSlotOwner&) const = default;
};

/// Returns the account's entry. If the owner is Unknown, it is found only when exactly one server has one.
const UserVault* lookup_account_entry(const UnifiedVault& vault, const std::string& user_id,
                                      const AccountSlotOwner& owner);

/// The device's record in the credential store. Usable on any thread, but every call may block until the user
/// unlocks the store: call it with rt::run_abandonable(). Reading a known record doesn't wait for the store.
/// A store that can't be read is never treated as empty, and its contents are never overwritten.
class Keychain {
 public:
  template <class T>
  using StoreResult = platform::SecretStore::Result<T>;

  /// The store must outlive this object. `name` is the record's name in the store.
  Keychain(platform::SecretStore& store, std::string name) : store_(store), name_(std::move(name)) {}

  Result<std::shared_ptr<const UnifiedVault>> read_unified_vault();

  /// Reads the record again, calls `edit` to change it, and writes it back unless `edit` fails.
  Result<void> change(const std::function<Result<void>(UnifiedVault&)>& edit);

  /// The seed from which all keys of this device are derived. Empty on a new device, but also when the store
  /// has lost the record or doesn't show it yet: create a new seed only if no data needs the old one.
  StoreResult<std::optional<crypto::Key32>> load_device_seed();
  /// Creates the seed unless the store has one.
  StoreResult<void> make_device_seed();
  /// Makes room for a new record if the present one is damaged. Otherwise does nothing.
  StoreResult<void> set_damaged_record_aside();

  /// Whether a call has been waiting for the store for more than 2 seconds, perhaps because the user has to
  /// unlock it. Never blocks.
  bool is_awaited() const;

  Result<std::optional<int64_t>> read_revision_floor();
  Result<void> raise_revision_floor(int64_t revision);

  Result<void> store_sek(const std::string& user_id, const AccountSlotOwner& owner, const crypto::Key32& sek);
  Result<void> delete_sek(const std::string& user_id, const AccountSlotOwner& owner);  ///< absent is fine
  /// Moves the session key of a local account that now belongs to a server. Does nothing when there is none.
  Result<void> move_sek_to_server(const std::string& user_id, const std::string& origin);

  Result<std::vector<std::string>> list_session_servers(const std::string& user_id);  ///< sorted
  Result<void> remove_account_slots(const std::string& user_id);

 private:
  using TimePoint = std::chrono::steady_clock::time_point;

  template <class Call>
  std::invoke_result_t<Call> ask(Call call);
  StoreResult<UnifiedVault> load();
  StoreResult<void> write(UnifiedVault vault);
  void remember(std::shared_ptr<const UnifiedVault> vault);
  StoreResult<std::shared_ptr<const UnifiedVault>> read();
  StoreResult<void> edit(const std::function<Result<void>(UnifiedVault&)>& change);

  platform::SecretStore& store_;
  std::string name_;
  std::mutex mutex_;                                        ///< held during calls to the store
  std::atomic<std::shared_ptr<const UnifiedVault>> known_;  ///< the record as it was last read or written
  std::atomic<TimePoint> asked_at_ = TimePoint::max();      ///< when the pending call to the store began
};

}  // namespace vostel::account
