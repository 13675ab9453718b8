/*
 * Connects three commands of the main window to the code that scans a configuration, seals a key
 * file and builds an export. The two that read files hand the work to platform::on_drive, wrapped
 * by rt::use_files, while the export draws on the host and vault state alone. Sealing and
 * exporting first require the expected user and end with the error if that fails.
 */
#include "vault/openssh/commands.h"

#include "base/clock.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/drives.h"
#include "platform/folders.h"
#include "rt/file_threads.h"
#include "vault/openssh/export.h"
#include "vault/openssh/identity_file.h"
#include "vault/openssh/imported_key.h"

namespace vostel::vault::openssh {
namespace {

constexpr Log log{"vostel_lib::ssh::config_import"};

struct SealKeyInput {
  std::string expectedUserId, path;
  std::optional<SecureString> passphrase;
  std::string label;
  std::optional<std::string> teamId, personalWorkspaceId;
  uint32_t schemaVersion;
};
// Boost.Describe knows only the members listed here, so a new field of the struct must be added to
// this list, too.
BOOST_DESCRIBE_STRUCT(SealKeyInput, (),
                      (expectedUserId, path, passphrase, label, teamId, personalWorkspaceId, schemaVersion))

struct SshConfigExportInput {
  std::string expectedUserId, workspaceName;
  std::vector<ExportHostRef> hosts;
};
BOOST_DESCRIBE_STRUCT(SshConfigExportInput, (), (expectedUserId, workspaceName, hosts))

/// Without a path, reads the user's own configuration.
Task<Result<ConfigScan>> ssh_config_scan(std::optional<std::string> path) {
  auto home = platform::home_folder();
  // A path of blanks alone counts as none. The check trims a copy; a given path is opened as it
  // was passed.
  bool given = path && !trimmed(*path).empty();
  auto file = given ? fs::path(*path) : home / ".ssh" / "config";
  // This function isn't a coroutine, so its locals are gone once it returns the task. The work
  // therefore owns copies of both paths.
  return platform::on_drive(file, platform::DriveUse::reading, rt::use_files([file, home] {
                              return scan_config(file, home, local_user_name());
                            }));
}

std::optional<SecureString> copy_of(const std::optional<SecureString>& secret) {
  if (!secret) return std::nullopt;
  return secret->clone();
}

/// Creates a vault entry from a key file. The page stores it.
Task<Result<SealedKeyEntry>> ssh_config_seal_key(account::Scope& scope,
                                                 const people::TeamKeyManagerState& teams,
                                                 SealKeyInput input) {
  CO_TRY(co_await scope.require_user(input.expectedUserId));
  // The work gets a clone of the passphrase because the original is still needed below, where it
  // moves into the request for the sealed entry.
  auto read = [path = input.path, passphrase = copy_of(input.passphrase)] {
    return read_identity_file(path, passphrase);
  };
  auto key = CO_TRY(
      co_await platform::on_drive(input.path, platform::DriveUse::reading, rt::use_files(std::move(read))));
  auto sealed =
      CO_TRY(co_await seal_imported_key_entry(scope, teams,
                                              {.user_id = std::move(input.expectedUserId),
                                               .label = std::move(input.label),
                                               .passphrase = std::move(input.passphrase),
                                               .team_id = std::move(input.teamId),
                                               .personal_workspace_id = std::move(input.personalWorkspaceId),
                                               .schema_version = input.schemaVersion},
                                              std::move(key), now_ms()));
  log.info("[SshConfigImport] seal_key: sealed a {}", sealed.keyType);
  co_return sealed;
}

Task<Result<ConfigExport>> ssh_config_export(account::Scope& scope, const HostManagerState& hosts,
                                             const VaultManagerState& vault, SshConfigExportInput input) {
  CO_TRY(co_await scope.require_user(input.expectedUserId));
  // Nothing suspends after the user check, so the whole text is built from the state in one go.
  co_return export_ssh_config(hosts, vault, input.workspaceName, input.hosts);
}

}  // namespace

void add_commands(bridge::Commands& commands) {
  // The names at the end stand for the parameters that the caller supplies; the scope and the
  // states aren't among them.
  commands.add("ssh_config_scan", bridge::main_window, ssh_config_scan, {"path"});
  commands.add("ssh_config_seal_key", bridge::main_window, ssh_config_seal_key, {"input"});
  commands.add("ssh_config_export", bridge::main_window, ssh_config_export, {"input"});
}

}  // namespace vostel::vault::openssh
