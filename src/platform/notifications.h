#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/result.h"

namespace vostel::platform {

/// Short notices that the desktop shows, whatever its user is doing. All calls may wait for the desktop: make
/// them on the blocking pool.
class Notifications {
 public:
  virtual ~Notifications() = default;

  /// Gives the number by which the desktop knows the notice. Fails where nobody shows any.
  virtual Result<uint32_t> show(const std::string& title, const std::string& body) = 0;
  virtual void remove(uint32_t number) = 0;

  /// Called on any thread when the user has chosen one of these notices. Set it before the first one is
  /// shown.
  void on_chosen(std::function<void()> chosen) { chosen_ = std::move(chosen); }

 protected:
  std::function<void()> chosen_;
};

/// Those of the desktop that we run on.
std::shared_ptr<Notifications> desktop_notifications();

}  // namespace vostel::platform
