#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "account/device_keys.h"
#include "account/key_manager.h"
#include "account/sealed_file.h"

namespace vostel::connect {

/// The key with which a server was seen last.
struct Pin {
  std::string fingerprint;
  bool confirmed = false;  ///< the user has said on this device that it is the right one

  static Result<Pin> from_json(const json::value& value);
  json::value to_json() const;
  bool operator==(const Pin&) const = default;
};

/// The user's word that an identity's credentials may go to a host, as long as address and key stay.
struct Approval {
  std::string endpoint, fingerprint;
  bool operator==(const Approval&) const = default;
};
BOOST_DESCRIBE_STRUCT(Approval, (), (endpoint, fingerprint))

/// Whether an approval still stands, or why the user must be asked.
enum class HostKeyCheck { approved, notYetApproved, addressChanged, hostKeyChanged };
BOOST_DESCRIBE_ENUM(HostKeyCheck, approved, notYetApproved, addressChanged, hostKeyChanged)

/// What this device knows of the host keys of one account. A host is meant by its address and port, however
/// they are written. The functions that change something tell whether they did.
struct KnownHosts {
  std::map<std::string, Pin> pins;
  std::map<std::string, Approval> approvals;

  const Pin* pin(std::string_view host, uint16_t port) const;
  bool pin_is_confirmed(std::string_view host, uint16_t port, std::string_view fingerprint) const;
  bool pin_confirmed(std::string_view host, uint16_t port, std::string fingerprint);
  bool pin_seen(std::string_view host, uint16_t port, std::string fingerprint);

  HostKeyCheck check_approval(const std::string& host_id, const std::string& identity_id,
                              std::string_view host, uint16_t port, std::string_view fingerprint) const;
  bool record_approval(const std::string& host_id, const std::string& identity_id, std::string_view host,
                       uint16_t port, std::string fingerprint);

  /// Drops the pin and the approvals of an address.
  bool forget_endpoint(std::string_view host, uint16_t port);
};
BOOST_DESCRIBE_STRUCT(KnownHosts, (), (pins, approvals))

/// The known-hosts file of one account, sealed for this device. Good for as long as that account is signed
/// in.
class KnownHostsStore {
 public:
  KnownHostsStore(const account::KeyManagerState& accounts, uint64_t epoch, account::SealedFile file)
      : accounts_(accounts), epoch_(epoch), file_(std::make_shared<File>(std::move(file))) {}

  /// What is known. A file that can't be read counts as what it held when it last could be. Fails only when
  /// the account has changed.
  Task<Result<KnownHosts>> load() const;

  /// Changes the file as a whole: no other change gets in between. `change` runs on another thread and says
  /// whether it changed anything. Fails when the account has changed or the file couldn't be saved.
  struct ChangeError {
    enum class Kind { account_changed, not_saved };
    Kind kind;
    std::string text;
    operator Error() const { return {text, {}}; }
  };
  Task<Result<void, ChangeError>> change(std::move_only_function<bool(KnownHosts&)> change) const;

 private:
  struct File {
    explicit File(account::SealedFile file) : sealed(std::move(file)) {}
    KnownHosts load();

    std::mutex mutex;  ///< held while the file is worked on, by threads that may wait for it
    account::SealedFile sealed;
    KnownHosts last_read;
  };
  Result<void> ensure_same_account() const;

  const account::KeyManagerState& accounts_;
  uint64_t epoch_;
  std::shared_ptr<File> file_;
};

/// Opens the stores of the accounts. Used on the back end's thread.
class KnownHostsStores {
 public:
  KnownHostsStores(fs::path data_folder, account::CachedDeviceKeys& device_keys,
                   const account::KeyManagerState& accounts)
      : folder_(std::move(data_folder) / "known-hosts"), device_keys_(device_keys), accounts_(accounts) {}

  /// The store of the account of `epoch`; null when nobody is signed in or this device's key can't be had.
  /// Fails when the account has changed.
  Task<Result<std::shared_ptr<const KnownHostsStore>>> open(uint64_t epoch);

  /// Forgets an address for good: for HostManagerState::on_forget_host_key.
  Task<Result<void>> forget(uint64_t epoch, std::string hostname, uint16_t port);

  /// Lets go of the former account's pins.
  void clear(uint64_t) { open_.reset(); }

 private:
  fs::path folder_;
  account::CachedDeviceKeys& device_keys_;
  const account::KeyManagerState& accounts_;
  uint64_t open_epoch_ = 0;
  std::shared_ptr<const KnownHostsStore> open_;  ///< the last one opened; its account has but one
};

}  // namespace vostel::connect
