#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "account/device_keys.h"
#include "account/scope.h"
#include "account/sealed_file.h"
#include "connect/server.h"
#include "vault/host.h"

namespace vostel::connect {

/// The last key that a server has presented.
struct Pin {
  std::string fingerprint;
  bool confirmed = false;  ///< by the user, on this device
  std::string type = {};   ///< as "ssh-ed25519"; empty if it's unknown

  static Result<Pin> from_json(const json::value& value);
  json::value to_json() const;
  bool operator==(const Pin&) const = default;
};

/// The user's permission to send an identity's credentials to a host, valid for this address and key.
struct Approval {
  std::string endpoint, fingerprint;
  bool operator==(const Approval&) const = default;
};
BOOST_DESCRIBE_STRUCT(Approval, (), (endpoint, fingerprint))

/// Whether an approval is still valid, or why the user must be asked.
enum class HostKeyCheck { approved, notYetApproved, addressChanged, hostKeyChanged };
BOOST_DESCRIBE_ENUM(HostKeyCheck, approved, notYetApproved, addressChanged, hostKeyChanged)

/// How the key that a server has presented compares with what is known of it.
struct KeyVerdict {
  enum class Kind { unseen, known, changed };
  Kind kind = Kind::unseen;
  std::string expected = {};   ///< the known key's fingerprint, if there is one
  bool only_in_vault = false;  ///< this device has never seen it: the host's entry has it
  bool confirmed = false;      ///< by the user, on this device
};

/// The host keys that this device knows for one account. `stored` is the fingerprint in a host's entry.
/// Functions that change something return whether they did.
struct KnownHosts {
  std::map<std::string, Pin> pins;  ///< by Server::place()
  std::map<std::string, Approval> approvals;
  /// Hosts created before this time, in milliseconds since 1970, may have had a pin in a file that can't be
  /// read.
  int64_t complete_since = 0;

  /// Behind jump hosts, a pin may still be that of the address alone, from an earlier version. Then it may be
  /// another server's, and counts only if it agrees with the host's entry, or if the user has confirmed it
  /// and it's the key that the server has presented.
  const Pin* pin(const Server& server, const std::optional<std::string>& stored) const;
  /// The pin, or else the key in the host's entry. If that one was seen at this address on another way, and
  /// the server has presented another key, it's a new server.
  std::optional<Pin> expected_key(const Server& server, const vault::SshHost& host) const;
  /// Judges the server's key, for pages as well as for connections without a user.
  KeyVerdict judge(const Server& server, const vault::SshHost& host) const;
  /// Whether the user has confirmed the server's key on this device.
  bool is_confirmed(const Server& server, const std::optional<std::string>& stored = {}) const;
  bool pin_confirmed(const Server& server);
  bool pin_seen(const Server& server);

  HostKeyCheck check_approval(const std::string& host_id, const std::string& identity_id,
                              const Server& server) const;
  bool record_approval(const std::string& host_id, const std::string& identity_id, const Server& server);

  /// Removes the pin of a server, and the approvals for its address.
  bool forget(const Server& server, const std::optional<std::string>& stored = {});

  /// Adds the pins and approvals that aren't known yet.
  void learn(KnownHosts others);
};
BOOST_DESCRIBE_STRUCT(KnownHosts, (), (pins, approvals))

/// The account's known-hosts file, encrypted for this device. If no account is signed in, or this device's
/// key isn't available, it's always empty and saves nothing. Belongs to one account and is closed with it.
class KnownHostsStore {
 public:
  KnownHostsStore(const account::Scope& scope, const fs::path& data_folder,
                  account::CachedDeviceKeys& device_keys)
      : scope_(scope), folder_(data_folder / "known-hosts"), device_keys_(device_keys) {}

  /// Returns the known hosts. If the file can't be read, returns its last readable content, which may be
  /// incomplete. Fails only if the account has changed.
  Task<Result<KnownHosts>> load();

  /// Changes the file atomically. `change` runs on another thread, and returns whether it changed anything.
  /// Fails if the account has changed or the file couldn't be saved.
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

    std::mutex mutex;  ///< held during file access, only by threads that may block
    account::SealedFile sealed;
    KnownHosts last_read{.complete_since = std::numeric_limits<int64_t>::max()};
    int64_t complete_since = 0;  ///< according to the files that were set aside
    bool has_looked_aside = false;
  };
  Result<void> require_open() const;
  /// Returns null if there is no file.
  Task<Result<std::shared_ptr<File>>> file();

  const account::Scope& scope_;
  fs::path folder_;
  account::CachedDeviceKeys& device_keys_;
  std::shared_ptr<File> file_;
};

}  // namespace vostel::connect
