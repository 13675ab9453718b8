#pragma once

#include <gio/gio.h>

#include <functional>

#include "platform/gobject.h"

namespace vostel::platform {

/// Whether the user has chosen a dark style for the whole desktop. GTK 3 doesn't know GNOME's setting for it.
///
/// Create and destroy it on the main thread, which also calls `changed`.
class DesktopStyle {
 public:
  explicit DesktopStyle(std::function<void()> changed);
  ~DesktopStyle();

  /// False until the desktop has responded.
  bool is_dark() const { return is_dark_; }

 private:
  void take(GVariant* scheme);

  const std::function<void()> changed_;
  const GObjectRef<GCancellable> end_;
  const GObjectRef<GDBusConnection> bus_;  ///< null if there is none
  unsigned subscription_ = 0;
  bool is_dark_ = false;
};

}  // namespace vostel::platform
