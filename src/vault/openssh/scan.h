#pragma once

#include "vault/openssh/config_file.h"
#include "vault/port_forward.h"

/// What of an OpenSSH client configuration can be taken over into a vault.
namespace vostel::vault::openssh {

/// A host with all that the configuration says of it, whichever blocks say it.
struct ScannedHost {
  std::string name, hostname;
  uint16_t port;
  std::string username;
  std::vector<std::string> keyPaths;   ///< in the order in which `ssh` tries them
  std::vector<std::string> jumpHosts;  ///< names of other hosts of the scan, the first to connect to in front
  std::vector<ForwardSpec> portForwards;
  std::vector<std::string> leftOut;  ///< keywords whose meaning a host of the vault can't hold
};
BOOST_DESCRIBE_STRUCT(ScannedHost, (),
                      (name, hostname, port, username, keyPaths, jumpHosts, portForwards, leftOut))

struct ScannedKey {
  std::string path;
  bool exists;  ///< as the file of a private key
  bool encrypted;
  std::optional<std::string> fingerprint;  ///< where it can be told without the passphrase
  std::optional<std::string> refusal;      ///< why it can't be imported, though it exists
  std::vector<std::string> hosts;
};
BOOST_DESCRIBE_STRUCT(ScannedKey, (), (path, exists, encrypted, fingerprint, refusal, hosts))

struct LeftOutHost {
  std::string name, reason;
};
BOOST_DESCRIBE_STRUCT(LeftOutHost, (), (name, reason))

/// A Match line whose block never holds here.
struct LeftOutMatch {
  std::string line, reason;
};
BOOST_DESCRIBE_STRUCT(LeftOutMatch, (), (line, reason))

struct ConfigScan {
  std::string path;
  std::vector<ScannedHost> hosts;
  std::vector<ScannedKey> keys;
  std::vector<std::string> patterns;  ///< the Host lines with patterns that hold for none of the hosts
  std::vector<LeftOutMatch> matches;
  std::vector<LeftOutHost> skipped;
  std::vector<std::string> warnings;
};
BOOST_DESCRIBE_STRUCT(ConfigScan, (), (path, hosts, keys, patterns, matches, skipped, warnings))

/// Each host gets what `ssh -F FILE -G NAME` prints for it, but no program is run: a block that depends on
/// one doesn't hold. A jump host that has no Host line of its own is a host of the scan, too. `local_user` is
/// who signs in where no user is named.
Result<ConfigScan> scan_config(const fs::path& file, const fs::path& home, const std::string& local_user);

/// Who uses this computer, by the environment; empty when it doesn't say.
std::string local_user_name();

}  // namespace vostel::vault::openssh
