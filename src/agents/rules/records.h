#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "connect/server.h"
#include "record/record.h"

/// What an account's agents may do, as it is stored on this device and sent by pages. The names of the
/// members and their text values are part of stored files.
namespace vostel::agents {

using record::OrDefault;

/// Ordered from the least to the most that is allowed, so that levels can be compared.
enum class CommandLevel { ask, allowlist, full };
BOOST_DESCRIBE_ENUM(CommandLevel, ask, allowlist, full)
enum class FileAccess { none, read, readWrite };
BOOST_DESCRIBE_ENUM(FileAccess, none, read, readWrite)

/// A set of ids that is written as a list.
struct Ids : std::set<std::string> {
  static constexpr std::string_view typescript = "string[]";
  using set::set;
  static Result<Ids> from_json(const json::value& value);
};

/// How a server is named to agents and in requests to the user.
struct HostLabel {
  std::string name, hostname;
  uint16_t port = 0;
  std::optional<std::string> username, teamId, teamName;
  /// the jump hosts' addresses; unknown in labels that were saved earlier
  std::optional<std::string> way = {};
  bool operator==(const HostLabel&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostLabel, (), (name, hostname, port, username, teamId, teamName, way))

inline connect::Server server_of(const HostLabel& label) {
  connect::Server server(label.hostname, label.port);
  server.way = label.way.value_or("");
  server.users = {label.username.value_or("")};
  return server;
}

/// Whether this is still the server for which the user has allowed something.
inline bool is_same_server(const HostLabel& was, const HostLabel& now) {
  auto before = server_of(was), after = server_of(now);
  // Labels without a way have the user name of the host's entry, also if an identity signs in.
  return was.teamId == now.teamId && (was.way ? before == after : before.address == after.address);
}

/// The same for the server that a connection leads to.
inline bool is_same_server(const HostLabel& was, const connect::Server& now) {
  auto before = server_of(was);
  return before.address == now.address &&
         (!was.way || (before.way == now.way && before.users.back() == now.users.back()));
}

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
  OrDefault<std::vector<std::string>> rules;  ///< normalized, for CommandLevel::allowlist
  OrDefault<bool> filesAsRoot;                ///< never true without file access
  bool operator==(const Levels&) const = default;
};
BOOST_DESCRIBE_STRUCT(Levels, (), (commands, files, rules, filesAsRoot))

struct HostShare : Levels {
  OrDefault<HostLabel> label;
  /// Only when true: the server's address, way or user has changed since the user shared it.
  std::optional<bool> moved = {};
  /// What the user allowed before, until it is confirmed. The share itself allows only asking then, as
  /// earlier releases ignore these two members.
  std::optional<Levels> former = {};
  bool operator==(const HostShare&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostShare, (Levels), (label, moved, former))

/// Whether a grant keeps agents away from the servers of its folder, even if a grant on a parent folder lets
/// them in.
struct MayBlock {
  OrDefault<bool> blocked;
  bool operator==(const MayBlock&) const = default;
};
BOOST_DESCRIBE_STRUCT(MayBlock, (), (blocked))

/// Applies to the servers in its folder and in subfolders without a grant of their own.
struct FolderGrant : MayBlock, Levels {
  OrDefault<FolderLabel> label;
  bool operator==(const FolderGrant&) const = default;
};
BOOST_DESCRIBE_STRUCT(FolderGrant, (MayBlock, Levels), (label))

/// An agent's access key. Its text is shown once, and only its hash is stored.
struct AgentKey {
  std::string id, name, tokenHash;
  int64_t createdAt;
  std::optional<int64_t> lastUsedAt;
};
BOOST_DESCRIBE_STRUCT(AgentKey, (), (id, name, tokenHash, createdAt, lastUsedAt))

inline constexpr uint16_t usual_port = 47823;  ///< agents' configurations contain it, so it must stay

/// The settings of an account, the access keys of its agents, and the servers that are shared individually.
struct AgentAccess {
  OrDefault<bool> enabled;
  OrDefault<uint16_t, usual_port> port;
  OrDefault<std::vector<AgentKey>> keys;
  OrDefault<std::map<std::string, HostShare>> hosts;
  /// Only when true: settings were lost with a damaged file, so agents were turned off. Stays true until the
  /// user turns them on again.
  std::optional<bool> settingsLost;
};
BOOST_DESCRIBE_STRUCT(AgentAccess, (), (enabled, port, keys, hosts, settingsLost))

/// The grants of folders, and the hosts that are never shared.
struct AgentGrants {
  OrDefault<std::map<std::string, FolderGrant>> folders;
  OrDefault<Ids> blockedHosts;
  /// By folder: the hosts that the user has seen as shared through it. On all others, agents may only ask.
  OrDefault<std::map<std::string, Ids>> acknowledged;
  /// By acknowledged host: the server that the user has seen. Unknown in files of earlier releases.
  OrDefault<std::map<std::string, HostLabel>> servers;
  bool operator==(const AgentGrants&) const = default;
};
BOOST_DESCRIBE_STRUCT(AgentGrants, (), (folders, blockedHosts, acknowledged, servers))

// Sent by pages.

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

/// The user's hosts and folders, as sent by the pages.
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

/// A team that allows agents. Teams without a policy don't.
struct TeamAgentPolicy {
  std::string id;
  std::optional<Limits> limits;
  bool operator==(const TeamAgentPolicy&) const = default;
};
BOOST_DESCRIBE_STRUCT(TeamAgentPolicy, (), (id, limits))

}  // namespace vostel::agents
