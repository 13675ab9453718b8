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

/// Hosts of the vault as an OpenSSH client configuration.
struct ConfigExport {
  std::string text, suggestedFileName;
  size_t hosts = 0;  ///< how many of the chosen ones are in it
  std::vector<std::string>
      outsideJumpHosts;  ///< names of others that are in it, as the way leads through them
  std::vector<LeftOutHost> leftOut;
  size_t unreadable = 0;  ///< how many of the chosen ones aren't open
};
BOOST_DESCRIBE_STRUCT(ConfigExport, (),
                      (text, suggestedFileName, hosts, outsideJumpHosts, leftOut, unreadable))

/// Writes no secret. The key files that it names are those of the key bundles.
ConfigExport export_ssh_config(const HostManagerState& hosts, const VaultManagerState& vault,
                               std::string_view workspace_name, const std::vector<ExportHostRef>& chosen);

}  // namespace vostel::vault::openssh
