#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/text.h"
#include "record/record.h"

namespace vostel::desk {

/// What the back end tells its pages.
struct Event {
  std::optional<std::string> window;  ///< the label of the one window that gets it, or none for all
  std::string name;
  std::variant<std::string, Bytes> payload;  ///< JSON text, or bytes that reach the page as a Uint8Array
  bool may_fall_out = false;                 ///< see Events::emit_bytes()
  std::optional<std::weak_ptr<void>> stands = {};  ///< see Events::emit_standing()
  std::shared_ptr<void> untaken = {};              ///< see Events::emit_watched()
};

/// One of the back end's own events, or one for each object: then its name ends with "-", and the id follows.
class KnownEvent {
 public:
  std::string_view name() const { return name_; }
  const record::Type& payload() const { return payload_; }  ///< bytes reach pages as a Uint8Array

  /// All that this program has.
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

/// An event with the type of what it carries, defined once, outside of functions:
///
///     const desk::EventOf<SessionEnd> disconnected("ssh-disconnected-");
///     events.emit(disconnected(session_id), end);
template <class T>
class EventOf : public KnownEvent {
 public:
  explicit EventOf(std::string_view name) : KnownEvent(name, record::type<T>) {}
  EventName<T> operator()(std::string_view id = {}) const { return {std::string(name()).append(id)}; }
};

/// Sends events to the pages, in the order of the calls. Names as plain text are for what is only passed on.
/// Used on the back end's thread; what is delivered where and when is the window system's part.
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
  /// The result expires once no page has to take the event any more: who sends much waits for that.
  template <class T>
  [[nodiscard]] std::weak_ptr<void> emit_watched(std::string window, std::string name,
                                                 const T& payload) const {
    auto untaken = std::make_shared<char>();
    deliver_({.window = std::move(window),
              .name = std::move(name),
              .payload = valid_text(record::to_text(payload)),
              .untaken = untaken});
    return untaken;
  }
  /// What stays true for a while, like a question that waits for its answer. As long as the result is kept,
  /// pages that begin to listen get it too.
  using Standing = std::shared_ptr<void>;
  template <class T>
  [[nodiscard]] Standing emit_standing(std::string name, const T& payload) const {
    auto standing = std::make_shared<char>();
    deliver_({std::nullopt, std::move(name), record::to_text(payload), false, standing});
    return standing;
  }

  // The same for the back end's own events.
  template <class T>
  void emit(EventName<T> event, const std::type_identity_t<T>& payload) const {
    emit(std::move(event.text), payload);
  }
  template <class T>
  void emit_to(std::string window, EventName<T> event, const std::type_identity_t<T>& payload) const {
    emit_to(std::move(window), std::move(event.text), payload);
  }
  template <class T>
  [[nodiscard]] std::weak_ptr<void> emit_watched(std::string window, EventName<T> event,
                                                 const std::type_identity_t<T>& payload) const {
    return emit_watched(std::move(window), std::move(event.text), payload);
  }
  template <class T>
  [[nodiscard]] Standing emit_standing(EventName<T> event, const std::type_identity_t<T>& payload) const {
    return emit_standing(std::move(event.text), payload);
  }
  void emit_bytes(EventName<Bytes> event, Bytes payload) const {
    emit_bytes(std::move(event.text), std::move(payload));
  }
  void emit_bytes_to(std::string window, EventName<Bytes> event, Bytes payload) const {
    emit_bytes_to(std::move(window), std::move(event.text), std::move(payload));
  }

  /// For what is too much for JSON, like terminal output. A page that doesn't read isn't kept waiting with
  /// all of it: an empty payload tells it that from there on some fell out.
  void emit_bytes(std::string name, Bytes payload) const {
    deliver_({std::nullopt, std::move(name), std::move(payload), true});
  }
  /// To one window, and whole.
  void emit_bytes_to(std::string window, std::string name, Bytes payload) const {
    deliver_({std::move(window), std::move(name), std::move(payload)});
  }

 private:
  Deliver deliver_;
};

}  // namespace vostel::desk
