#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/result.h"

namespace vostel::platform {

/// Desktop notifications, which are visible whatever the user is doing. All calls may wait for the desktop:
/// make them on the blocking pool.
class Notifications {
 public:
  virtual ~Notifications() = default;

  /// Returns the desktop's number for the notification. Fails if the desktop shows no notifications.
  virtual Result<uint32_t> show(const std::string& title, const std::string& body) = 0;
  virtual void remove(uint32_t number) = 0;

  /// Sets a function that is called on any thread when the user clicks a notification. Call this before
  /// showing the first one.
  void on_chosen(std::function<void()> chosen) { chosen_ = std::move(chosen); }

 protected:
  std::function<void()> chosen_;
};

/// The notifications of the current desktop.
std::shared_ptr<Notifications> desktop_notifications();

}  // namespace vostel::platform
