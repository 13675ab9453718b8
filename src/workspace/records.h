#pragma once

#include <array>
#include <memory>

#include "desk/window_name.h"
#include "record/record.h"

/// The records of windows, tabs and panes that pages get. The names of members are the keys in JSON.
namespace vostel::workspace {

using desk::WindowName;
using record::Nullable;

enum class TabType { ssh, sftp, welcome, file_editor, settings, page };
/// Follows the tab's session automatically once the tab has a session's id.
enum class TabStatus { connecting, connected, disconnected, error };
enum class WindowType { connection, file_editor, mixed };
enum class SplitOrientation { row, column };  ///< side by side, one above the other
enum class PaneSide { left, right, top, bottom };
/// Their texts, in order: some have a hyphen, which names in C++ cannot have.
constexpr std::array<std::string_view, 6> texts_of(TabType) {
  return {"ssh", "sftp", "welcome", "file-editor", "settings", "page"};
}
constexpr std::array<std::string_view, 3> texts_of(WindowType) {
  return {"connection", "file-editor", "mixed"};
}
BOOST_DESCRIBE_ENUM(TabStatus, connecting, connected, disconnected, error)
BOOST_DESCRIBE_ENUM(SplitOrientation, row, column)
BOOST_DESCRIBE_ENUM(PaneSide, left, right, top, bottom)
constexpr bool has_numbers(PaneSide) { return true; }

/// Returns nothing for any other text.
std::optional<WindowType> parse_window_type(std::string_view text);
std::string_view name_of(WindowType type);

struct TabMetadata {
  Nullable<std::string> hostname, username;
  Nullable<uint16_t> port;
  Nullable<std::string> errorMessage, remoteHome, currentDirectory, localCurrentDirectory, privilegeMode,
      elevatedVia, remotePath, fileSessionId, settingsSection, page, hostIcon;
  Nullable<std::string> wanted;      ///< the secret that was missing or rejected, as pages write it
  Nullable<std::string> logFailure;  ///< why the session isn't logged, as pages write it
  Nullable<std::string> connectAs;   ///< what the user chose for this connection alone, as pages write it
  Nullable<std::string> forwards;    ///< the port forwards that end with its session, as pages write them
  /// where its session leads or last led, as in "10.0.0.5:22 via gw:22 (SHA256:…)"
  Nullable<std::string> server;
  Nullable<ErrorKind> errorKind;
};
BOOST_DESCRIBE_STRUCT(TabMetadata, (),
                      (hostname, username, port, errorMessage, remoteHome, currentDirectory,
                       localCurrentDirectory, privilegeMode, elevatedVia, remotePath, fileSessionId,
                       settingsSection, page, hostIcon, wanted, logFailure, connectAs, forwards, server,
                       errorKind))

struct Split;
/// A tree of panes: a leaf shows a tab, a split has two halves. Trees are immutable: a change makes a new
/// tree, which shares the unchanged parts with the old one.
class PaneNode {
 public:
  static constexpr std::string_view typescript =
      R"({ kind: "leaf"; tabId: string } | { kind: "split"; id: string; orientation: SplitOrientation; )"
      R"(ratio: number; first: PaneNode; second: PaneNode })";

  PaneNode(std::string tab_id) : node_(std::move(tab_id)) {}
  PaneNode(Split split);

  /// Null in a split.
  const std::string* leaf() const { return std::get_if<std::string>(&node_); }
  /// Null in a leaf.
  const Split* split() const;
  json::value to_json() const;

 private:
  std::variant<std::string, std::shared_ptr<const Split>> node_;
};

struct Split {
  static constexpr std::string_view tag = "split";
  std::string id;
  SplitOrientation orientation;
  double ratio;  ///< the first half's share
  PaneNode first, second;
};
BOOST_DESCRIBE_STRUCT(Split, (), (id, orientation, ratio, first, second))

struct PaneLayout {
  PaneNode root;           ///< always a split
  bool broadcast = false;  ///< whether typed text goes to all panes
  Nullable<std::string> name;
  Nullable<std::string> inUse;  ///< the pane that had the keyboard last; it may have left the tab since
};
BOOST_DESCRIBE_STRUCT(PaneLayout, (), (root, broadcast, name, inUse))

struct SessionTab {
  std::string id, title;
  TabType type;
  TabStatus status;
  Nullable<std::string> sshSessionId, sftpSessionId, hostId;
  TabMetadata metadata;
  int64_t createdAt;  ///< in seconds
  Nullable<PaneLayout> panes;
  bool unsaved = false;  ///< see Workspace::keep_unsaved()
  bool silent = false;   ///< whether the host of a connected session doesn't respond
};
BOOST_DESCRIBE_STRUCT(SessionTab, (),
                      (id, title, type, status, sshSessionId, sftpSessionId, hostId, metadata, createdAt,
                       panes, unsaved, silent))

struct SessionWindow {
  Nullable<std::string> id;           ///< null for the main window
  std::string label;                  ///< "main", or "detached-" and the id; events name the window so
  std::vector<std::string> tabIds;    ///< in the order of the strip, without panes of split tabs
  Nullable<std::string> activeTabId;  ///< null for home, in the main window
  int64_t createdAt;
  WindowType windowType;
};
BOOST_DESCRIBE_STRUCT(SessionWindow, (), (id, label, tabIds, activeTabId, createdAt, windowType))

struct CreateTabConfig {
  std::optional<std::string> id;
  std::string title;
  TabType tabType;
  TabStatus status;
  Nullable<std::string> hostId, sshSessionId, sftpSessionId;
  TabMetadata metadata;
};
BOOST_DESCRIBE_STRUCT(CreateTabConfig, (),
                      (id, title, tabType, status, hostId, sshSessionId, sftpSessionId, metadata))

/// Missing members stay as they are. The metadata is replaced as a whole.
struct TabUpdates {
  std::optional<std::string> title;
  std::optional<TabType> tabType;
  std::optional<TabStatus> status;
  std::optional<std::string> sshSessionId, sftpSessionId, hostId;
  std::optional<TabMetadata> metadata;
};
BOOST_DESCRIBE_STRUCT(TabUpdates, (), (title, tabType, status, sshSessionId, sftpSessionId, hostId, metadata))

struct TabPosition {
  std::string tabId;
  double x, width;
};
BOOST_DESCRIBE_STRUCT(TabPosition, (), (tabId, x, width))

/// The position of a window and its tab bar on the screen, in CSS pixels: `screenX` plus the distance in the
/// page.
struct WindowBounds {
  double x, y, width, height;
  double tabBarHeight;
  std::vector<TabPosition> tabPositions;
};
BOOST_DESCRIBE_STRUCT(WindowBounds, (), (x, y, width, height, tabBarHeight, tabPositions))

/// Splits the target, and places the tab on one side of it.
struct Beside {
  static constexpr std::string_view tag = "beside";
  std::string target;
  PaneSide side;
};
/// Places the tab along an edge of the target's whole tab.
struct Edge {
  static constexpr std::string_view tag = "edge";
  std::string target;
  PaneSide side;
};
/// Swaps places with the target.
struct Swap {
  static constexpr std::string_view tag = "swap";
  std::string target;
};
BOOST_DESCRIBE_STRUCT(Beside, (), (target, side))
BOOST_DESCRIBE_STRUCT(Edge, (), (target, side))
BOOST_DESCRIBE_STRUCT(Swap, (), (target))
using PanePlacement = record::Tagged<"kind", Beside, Edge, Swap>;

/// What is under a dragged tab.
struct DropTarget {
  Nullable<std::string> windowId;  ///< null for the main window
  bool isOverTabBar;
  Nullable<uint64_t> insertIndex;
};
BOOST_DESCRIBE_STRUCT(DropTarget, (), (windowId, isOverTabBar, insertIndex))

}  // namespace vostel::workspace
