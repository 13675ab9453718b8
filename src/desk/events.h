#pragma once

#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "base/text.h"
#include "record/record.h"

namespace vostel::desk {

/// What the back end tells its pages.
struct Event {
  std::optional<std::string> window;  ///< the label of the one window that gets it, or none for all
  std::string name;
  std::variant<std::string, Bytes> payload;  ///< JSON text, or bytes that reach the page as a Uint8Array
};

/// Sends events to the pages, in the order of the calls. Used on the back end's thread; what is delivered
/// where and when is the window system's part.
class Events {
 public:
  using Deliver = std::function<void(Event)>;
  explicit Events(Deliver deliver) : deliver_(std::move(deliver)) {}

  template <class T>
  void emit(std::string name, const T& payload) const {
    deliver_({std::nullopt, std::move(name), valid_text(record::to_text(payload))});
  }
  template <class T>
  void emit_to(std::string window, std::string name, const T& payload) const {
    deliver_({std::move(window), std::move(name), valid_text(record::to_text(payload))});
  }
  /// For what is too much for JSON, like terminal output.
  void emit_bytes(std::string name, Bytes payload) const {
    deliver_({std::nullopt, std::move(name), std::move(payload)});
  }

 private:
  Deliver deliver_;
};

}  // namespace vostel::desk
