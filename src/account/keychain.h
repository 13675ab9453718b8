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
  std::optional<SecureString> permit_key;  ///< with which its server signs offline permits, standard base64
};

/// The one record that this device keeps in the credential store.
struct UnifiedVault {
  using Users = std::map<std::string, UserVault>;  ///< by user id

  std::optional<SecureString> device_seed;  ///< standard base64
  std::map<std::string, Users> servers;     ///< by origin
  Users local;                              ///< accounts that belong to no server
  uint32_t version = 3;
  std::optional<int64_t> device_state_revision;  ///< the highest that this device wrote
};

/// Where in the record an account's secrets are.
struct AccountSlotOwner {
  enum class Kind { Server, Local, Unknown };
  Kind kind = Kind::Unknown;
  std::string origin;  ///< of a Server

  bool operator==(const AccountSlotOwner&) const = default;
};

/// The account's entry. An Unknown owner finds it when exactly one server has one.
const UserVault* lookup_account_entry(const UnifiedVault& vault, const std::string& user_id,
                                      const AccountSlotOwner& owner);

/// The device's record in the credential store. Any thread may use it, and every call may wait for a person
/// who unlocks the store: make them on the blocking pool. A store that can't be read now is never taken for
/// an empty one, and nothing is written over what it holds.
class Keychain {
 public:
  template <class T>
  using StoreResult = platform::SecretStore::Result<T>;

  /// The store must outlive it. `name` is the record's own in the store.
  Keychain(platform::SecretStore& store, std::string name) : store_(store), name_(std::move(name)) {}

  Result<std::shared_ptr<const UnifiedVault>> read_unified_vault();

  /// Reads the record anew, lets `edit` change it, and writes it back unless that gives an error.
  Result<void> change(const std::function<Result<void>(UnifiedVault&)>& edit);

  /// What all keys of this device follow from. Nothing on a new device, but also when the store lost it, or
  /// doesn't show it yet: make a new one only where no data needs the old one.
  StoreResult<std::optional<crypto::Key32>> load_device_seed();
  /// Makes the seed unless the store has one.
  StoreResult<void> make_device_seed();

  /// Whether a call has been waiting for the store for more than 2 seconds, perhaps for a person who unlocks
  /// it. Returns at once.
  bool is_awaited() const;

  Result<std::optional<int64_t>> read_revision_floor();
  Result<void> raise_revision_floor(int64_t revision);

  Result<void> store_sek(const std::string& user_id, const AccountSlotOwner& owner, const crypto::Key32& sek);
  Result<void> delete_sek(const std::string& user_id, const AccountSlotOwner& owner);  ///< absent is fine
  /// A local account now belongs to a server. Does nothing when it has no session key.
  Result<void> move_sek_to_server(const std::string& user_id, const std::string& origin);

  Result<std::vector<std::string>> list_session_servers(const std::string& user_id);  ///< sorted
  Result<void> remove_account_slots(const std::string& user_id);

 private:
  using TimePoint = std::chrono::steady_clock::time_point;

  template <class Call>
  std::invoke_result_t<Call> ask(Call call);
  StoreResult<UnifiedVault> load();
  StoreResult<void> write(UnifiedVault vault);
  StoreResult<std::shared_ptr<const UnifiedVault>> read();
  StoreResult<void> edit(const std::function<Result<void>(UnifiedVault&)>& change);

  platform::SecretStore& store_;
  std::string name_;
  std::mutex mutex_;
  std::shared_ptr<const UnifiedVault> known_;  ///< what the store held when it was last read or written
  std::atomic<TimePoint> asked_at_ = TimePoint::max();  ///< of the call that waits for the store now
};

}  // namespace vostel::account
