#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "record/record.h"

/// What an account's agents may do, as it's kept on this device and as pages send it. The names and texts of
/// the members are part of stored files.
namespace vostel::agents {

using record::OrDefault;

/// From the least to the most that is allowed, so that they compare.
enum class CommandLevel { ask, allowlist, full };
BOOST_DESCRIBE_ENUM(CommandLevel, ask, allowlist, full)
enum class FileAccess { none, read, readWrite };
BOOST_DESCRIBE_ENUM(FileAccess, none, read, readWrite)

/// Ids without order or repeats, written as a list.
struct Ids : std::set<std::string> {
  static constexpr std::string_view typescript = "string[]";
  using set::set;
  static Result<Ids> from_json(const json::value& value);
};

/// How a server is named to agents and in questions.
struct HostLabel {
  std::string name, hostname;
  uint16_t port = 0;
  std::optional<std::string> username, teamId, teamName;
  bool operator==(const HostLabel&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostLabel, (), (name, hostname, port, username, teamId, teamName))

struct FolderLabel {
  std::string name;
  std::optional<std::string> teamId, teamName;
  bool operator==(const FolderLabel&) const = default;
};
BOOST_DESCRIBE_STRUCT(FolderLabel, (), (name, teamId, teamName))

/// What agents may do on a server, or on the servers of a folder.
struct Levels {
  OrDefault<CommandLevel> commands;
  OrDefault<FileAccess> files;
  OrDefault<std::vector<std::string>> rules;  ///< for CommandLevel::allowlist, in their normal form
  OrDefault<bool> filesAsRoot;                ///< never without file access
  bool operator==(const Levels&) const = default;
};
BOOST_DESCRIBE_STRUCT(Levels, (), (commands, files, rules, filesAsRoot))

struct HostShare : Levels {
  OrDefault<HostLabel> label;
  bool operator==(const HostShare&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostShare, (Levels), (label))

/// Whether a grant keeps agents off all that it governs, also where a grant further up lets them in.
struct MayBlock {
  OrDefault<bool> blocked;
  bool operator==(const MayBlock&) const = default;
};
BOOST_DESCRIBE_STRUCT(MayBlock, (), (blocked))

/// Governs the servers of its folder, and of those below it that have no grant of their own.
struct FolderGrant : MayBlock, Levels {
  OrDefault<FolderLabel> label;
  bool operator==(const FolderGrant&) const = default;
};
BOOST_DESCRIBE_STRUCT(FolderGrant, (MayBlock, Levels), (label))

/// One agent's access key. Its text is shown once; only its hash is kept.
struct AgentKey {
  std::string id, name, tokenHash;
  int64_t createdAt;
  std::optional<int64_t> lastUsedAt;
};
BOOST_DESCRIBE_STRUCT(AgentKey, (), (id, name, tokenHash, createdAt, lastUsedAt))

inline constexpr uint16_t usual_port = 47823;

/// The settings of an account, its agents' keys, and the servers shared by themselves.
struct AgentAccess {
  OrDefault<bool> enabled;
  OrDefault<uint16_t, usual_port> port;
  OrDefault<std::vector<AgentKey>> keys;
  OrDefault<std::map<std::string, HostShare>> hosts;
  /// Only when true: a damaged file took settings with it, and agents were switched off for that. It stays
  /// until the user switches them on again.
  std::optional<bool> settingsLost;
};
BOOST_DESCRIBE_STRUCT(AgentAccess, (), (enabled, port, keys, hosts, settingsLost))

/// What is shared by folder, and what is never shared.
struct AgentGrants {
  OrDefault<std::map<std::string, FolderGrant>> folders;
  OrDefault<Ids> blockedHosts;
  /// By folder: the hosts that the user has seen as shared through it. All others may only ask.
  OrDefault<std::map<std::string, Ids>> acknowledged;
  bool operator==(const AgentGrants&) const = default;
};
BOOST_DESCRIBE_STRUCT(AgentGrants, (), (folders, blockedHosts, acknowledged))

// What pages send.

struct HostShareInput {
  CommandLevel commands;
  FileAccess files;
  OrDefault<std::vector<std::string>> rules;
  OrDefault<bool> filesAsRoot;
  HostLabel label;
};
BOOST_DESCRIBE_STRUCT(HostShareInput, (), (commands, files, rules, filesAsRoot, label))

struct FolderGrantInput : MayBlock, Levels {
  FolderLabel label;
};
BOOST_DESCRIBE_STRUCT(FolderGrantInput, (MayBlock, Levels), (label))

struct TreeHost {
  std::optional<std::string> folderId;
  HostLabel label;
  bool operator==(const TreeHost&) const = default;
};
BOOST_DESCRIBE_STRUCT(TreeHost, (), (folderId, label))

struct TreeFolder {
  std::optional<std::string> parentId, teamId;
  std::string name;
  bool operator==(const TreeFolder&) const = default;
};
BOOST_DESCRIBE_STRUCT(TreeFolder, (), (parentId, teamId, name))

/// The user's hosts and folders as the pages know them.
struct Tree {
  OrDefault<std::map<std::string, TreeHost>> hosts;
  OrDefault<std::map<std::string, TreeFolder>> folders;
};
BOOST_DESCRIBE_STRUCT(Tree, (), (hosts, folders))

/// The most that a team allows on its servers.
struct Limits {
  CommandLevel commands;
  FileAccess files;
  OrDefault<bool> filesAsRoot;
  bool operator==(const Limits&) const = default;
};
BOOST_DESCRIBE_STRUCT(Limits, (), (commands, files, filesAsRoot))

/// A team that lets agents in; a team without one doesn't.
struct TeamAgentPolicy {
  std::string id;
  std::optional<Limits> limits;
  bool operator==(const TeamAgentPolicy&) const = default;
};
BOOST_DESCRIBE_STRUCT(TeamAgentPolicy, (), (id, limits))

}  // namespace vostel::agents
