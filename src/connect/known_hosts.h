#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "account/device_keys.h"
#include "account/scope.h"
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
  /// The fingerprint of the pin, or else the one that the host's entry holds.
  std::optional<std::string> expected_key(std::string_view host, uint16_t port,
                                          std::optional<std::string> stored) const;
  bool pin_is_confirmed(std::string_view host, uint16_t port, std::string_view fingerprint) const;
  bool pin_confirmed(std::string_view host, uint16_t port, std::string fingerprint);
  bool pin_seen(std::string_view host, uint16_t port, std::string fingerprint);

  HostKeyCheck check_approval(const std::string& host_id, const std::string& identity_id,
                              std::string_view host, uint16_t port, std::string_view fingerprint) const;
  bool record_approval(const std::string& host_id, const std::string& identity_id, std::string_view host,
                       uint16_t port, std::string fingerprint);

  /// Drops the pin and the approvals of an address.
  bool forget_endpoint(std::string_view host, uint16_t port);

  /// Takes over what isn't known yet.
  void learn(KnownHosts others);
};
BOOST_DESCRIBE_STRUCT(KnownHosts, (), (pins, approvals))

/// The known-hosts file of the account, sealed for this device. Where nobody is signed in, or this device's
/// key can't be had, nothing is known and nothing is kept. Goes with the account.
class KnownHostsStore {
 public:
  KnownHostsStore(const account::Scope& scope, const fs::path& data_folder,
                  account::CachedDeviceKeys& device_keys)
      : scope_(scope), folder_(data_folder / "known-hosts"), device_keys_(device_keys) {}

  /// What is known. A file that can't be read counts as what it held when it last could be; once it can be
  /// read again, what it held is known again. Fails only when the account has changed.
  Task<Result<KnownHosts>> load();

  /// Changes the file as a whole: no other change gets in between. `change` runs on another thread and says
  /// whether it changed anything. Fails when the account has changed or the file couldn't be saved.
  struct ChangeError {
    enum class Kind { account_changed, not_saved };
    Kind kind;
    std::string text;
    operator Error() const { return {text, {}}; }
  };
  Task<Result<void, ChangeError>> change(std::move_only_function<bool(KnownHosts&)> change);

  void close() { file_.reset(); }

 private:
  struct File {
    explicit File(account::SealedFile file) : sealed(std::move(file)) {}
    KnownHosts load();
    void learn_from_set_aside();

    std::mutex mutex;  ///< held while the file is worked on, by threads that may wait for it
    account::SealedFile sealed;
    KnownHosts last_read;
    bool has_looked_aside = false;
  };
  Result<void> require_open() const;
  /// Null when there is none.
  Task<Result<std::shared_ptr<File>>> file();

  const account::Scope& scope_;
  fs::path folder_;
  account::CachedDeviceKeys& device_keys_;
  std::shared_ptr<File> file_;
};

}  // namespace vostel::connect
