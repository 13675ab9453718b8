#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/text.h"
#include "record/record.h"

namespace vostel::bridge {

/// An event that the back end sends to its pages.
struct Event {
  std::optional<std::string> window;  ///< the label of the only window that gets it; empty for all windows
  std::string name;
  std::variant<std::string, Bytes> payload;  ///< JSON text, or bytes that reach the page as a Uint8Array
  bool may_be_dropped = false;               ///< see Events::emit_bytes()
  std::optional<std::weak_ptr<void>> stands = {};  ///< see Events::emit_standing()
  std::shared_ptr<void> undelivered = {};          ///< see Events::emit_watched()
};

/// One of the back end's own events. If its name ends with "-", there is one for each object, whose id
/// follows.
class KnownEvent {
 public:
  std::string_view name() const { return name_; }
  const record::Type& payload() const { return payload_; }  ///< bytes reach pages as a Uint8Array

  /// Returns all events that this program defines.
  static const std::vector<const KnownEvent*>& all() { return list(); }

 protected:
  KnownEvent(std::string_view name, const record::Type& payload) : name_(name), payload_(payload) {
    list().push_back(this);
  }
  KnownEvent(const KnownEvent&) = delete;

 private:
  static std::vector<const KnownEvent*>& list();

  std::string_view name_;
  const record::Type& payload_;
};

template <class T>
struct EventName {
  std::string text;
};

/// An event with the type of its payload. Define each one once, outside of functions:
///
///     const bridge::EventOf<SessionEnd> disconnected("ssh-disconnected-");
///     events.emit(disconnected(session_id), end);
template <class T>
class EventOf : public KnownEvent {
 public:
  explicit EventOf(std::string_view name) : KnownEvent(name, record::type<T>) {}
  EventName<T> operator()(std::string_view id = {}) const { return {std::string(name()).append(id)}; }
};

/// Sends events to pages, in the order of the calls. Used on the back end's thread; `deliver` decides when
/// and where each event arrives.
class Events {
 public:
  using Deliver = std::function<void(Event)>;
  explicit Events(Deliver deliver) : deliver_(std::move(deliver)) {}

  template <class T>
  void emit(EventName<T> event, const std::type_identity_t<T>& payload) const {
    deliver_({.name = std::move(event.text), .payload = text_of(payload)});
  }
  template <class T>
  void emit_to(std::string window, EventName<T> event, const std::type_identity_t<T>& payload) const {
    deliver_({.window = std::move(window), .name = std::move(event.text), .payload = text_of(payload)});
  }

  /// The result expires once the page has received the event, or is gone. Wait for that before sending more
  /// if there is much to send.
  template <class T>
  [[nodiscard]] std::weak_ptr<void> emit_watched(std::string window, EventName<T> event,
                                                 const std::type_identity_t<T>& payload) const {
    auto undelivered = std::make_shared<char>();
    deliver_({.window = std::move(window),
              .name = std::move(event.text),
              .payload = text_of(payload),
              .undelivered = undelivered});
    return undelivered;
  }

  /// Keeps an event standing, for something that stays true for a while, such as a question that waits for
  /// its answer. While this pointer is kept, pages that start to listen later also get the event.
  using Standing = std::shared_ptr<void>;
  template <class T>
  [[nodiscard]] Standing emit_standing(EventName<T> event, const std::type_identity_t<T>& payload) const {
    auto standing = std::make_shared<char>();
    deliver_({.name = std::move(event.text), .payload = text_of(payload), .stands = standing});
    return standing;
  }

  /// Sends data that is too large for JSON, such as terminal output. If a page doesn't keep up, some of it is
  /// dropped, and an empty payload tells the page where.
  void emit_bytes(EventName<Bytes> event, Bytes payload) const {
    deliver_({.name = std::move(event.text), .payload = std::move(payload), .may_be_dropped = true});
  }
  /// Sends data to one window. None of it is dropped.
  void emit_bytes_to(std::string window, EventName<Bytes> event, Bytes payload) const {
    deliver_({.window = std::move(window), .name = std::move(event.text), .payload = std::move(payload)});
  }

  /// Passes on an event that was put together elsewhere, to one window or to all.
  void pass_on(std::optional<std::string> window, std::string name, const json::value& payload) const {
    deliver_({.window = std::move(window), .name = std::move(name), .payload = text_of(payload)});
  }

 private:
  template <class T>
  static std::string text_of(const T& payload) {
    return valid_text(record::to_text(payload));
  }

  Deliver deliver_;
};

}  // namespace vostel::bridge
