#pragma once

#include "vault/host_manager.h"
#include "vault/openssh/scan.h"
#include "vault/vault_manager.h"

namespace vostel::vault::openssh {

struct ExportHostRef {
  std::string id;
  record::OrDefault<std::vector<std::string>> folder;  ///< the names of the folders above it, outermost first
};
BOOST_DESCRIBE_STRUCT(ExportHostRef, (), (id, folder))

/// A key of the vault and the name of the file in ~/.ssh in which the configuration expects it.
struct ExportedKey {
  std::string entryId, fileName;
};
BOOST_DESCRIBE_STRUCT(ExportedKey, (), (entryId, fileName))

/// Hosts of the vault as an OpenSSH client configuration.
struct ConfigExport {
  std::string text, suggestedFileName;
  size_t hosts = 0;  ///< how many of the chosen ones are in it
  std::vector<std::string>
      outsideJumpHosts;  ///< names of other hosts in it, which the chosen ones need as jump hosts
  std::vector<LeftOutHost> leftOut;
  size_t unreadable = 0;  ///< how many of the chosen ones aren't open
  std::vector<ExportedKey> keys;
};
BOOST_DESCRIBE_STRUCT(ConfigExport, (),
                      (text, suggestedFileName, hosts, outsideJumpHosts, leftOut, unreadable, keys))

/// Writes no secret. Key files are named as in key bundles, unless two keys would get the same name.
ConfigExport export_ssh_config(const HostManagerState& hosts, const VaultManagerState& vault,
                               std::string_view workspace_name, const std::vector<ExportHostRef>& chosen);

}  // namespace vostel::vault::openssh
