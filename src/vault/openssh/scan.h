#pragma once

#include "vault/openssh/config_file.h"
#include "vault/port_forward.h"

/// What can be imported into a vault from an OpenSSH client configuration.
namespace vostel::vault::openssh {

/// A host with all its settings, from all blocks that apply to it.
struct ScannedHost {
  std::string name, hostname;
  uint16_t port;
  std::string username;
  std::vector<std::string> keyPaths;   ///< in the order in which `ssh` tries them
  std::vector<std::string> jumpHosts;  ///< names of other hosts of the scan, in the order of connecting
  std::vector<ForwardSpec> portForwards;
  std::vector<std::string> leftOut;  ///< keywords that a host of the vault has no field for
};
BOOST_DESCRIBE_STRUCT(ScannedHost, (),
                      (name, hostname, port, username, keyPaths, jumpHosts, portForwards, leftOut))

struct ScannedKey {
  std::string path;
  bool exists;  ///< as the file of a private key
  bool encrypted;
  std::optional<std::string> fingerprint;  ///< if it can be read without the passphrase
  std::optional<std::string> refusal;      ///< why it can't be imported, though it exists
  std::vector<std::string> hosts;
};
BOOST_DESCRIBE_STRUCT(ScannedKey, (), (path, exists, encrypted, fingerprint, refusal, hosts))

/// A host that can't be imported or exported.
struct LeftOutHost {
  std::string name, reason;
};
BOOST_DESCRIBE_STRUCT(LeftOutHost, (), (name, reason))

/// A Match line whose block can never apply in vostel.
struct LeftOutMatch {
  std::string line, reason;
};
BOOST_DESCRIBE_STRUCT(LeftOutMatch, (), (line, reason))

struct ConfigScan {
  std::string path;
  std::vector<ScannedHost> hosts;
  std::vector<ScannedKey> keys;
  std::vector<std::string> patterns;  ///< the Host lines with patterns that match none of the hosts
  std::vector<LeftOutMatch> matches;
  std::vector<LeftOutHost> skipped;
  std::vector<std::string> warnings;
};
BOOST_DESCRIBE_STRUCT(ConfigScan, (), (path, hosts, keys, patterns, matches, skipped, warnings))

/// Finds the hosts of a configuration. Each gets the settings that `ssh -F FILE -G NAME` prints for it, but
/// no program is run: a block that depends on one doesn't apply. Jump hosts without a Host line are included.
/// `local_user` is the user name where the configuration names none. Of what `ssh` also reads, in the folder
/// `system` too, only warnings are made.
Result<ConfigScan> scan_config(const fs::path& file, const fs::path& home, const std::string& local_user,
                               const fs::path& system = "/etc/ssh");

/// The name of the current user from the environment; empty if it isn't set.
std::string local_user_name();

}  // namespace vostel::vault::openssh
