#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

namespace vostel::desk {

/// Identifies one of our windows. Pages and the model use a key, the window system uses a label. For the main
/// window, both are "main". For others, the key is the window's id, and the label is "detached-" and the id.
class WindowName {
 public:
  WindowName() = default;  ///< the main window
  explicit WindowName(std::optional<std::string> key) : id_(std::move(key)) {
    if (id_ == "main") id_.reset();
  }
  /// Returns nothing for a label that none of our windows can have.
  static std::optional<WindowName> of_label(std::string_view label) {
    constexpr std::string_view prefix = "detached-";
    if (label == "main") return WindowName();
    if (!label.starts_with(prefix) || label.size() == prefix.size()) return std::nullopt;
    return WindowName(std::string(label.substr(prefix.size())));
  }

  bool is_main() const { return !id_; }
  const std::optional<std::string>& id() const { return id_; }
  std::string key() const { return id_.value_or("main"); }
  std::string label() const { return id_ ? "detached-" + *id_ : "main"; }

  auto operator<=>(const WindowName&) const = default;

 private:
  std::optional<std::string> id_;
};

}  // namespace vostel::desk
