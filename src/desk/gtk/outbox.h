#pragma once

#include <deque>
#include <memory>
#include <string>

namespace vostel::desk {

/// A queue of scripts for a page. Only a few are sent to the page's process at the same time. If they arrive
/// faster than the page runs them, they are joined into larger pieces.
class Outbox {
 public:
  using Script = std::shared_ptr<const std::string>;

  struct Message {
    Script script;
    Script without = nullptr;  ///< replaces the message if the page doesn't read; identifies its stream
  };

  void push(Message message);
  /// Returns the next piece, or null if the queue is empty or enough pieces are in flight. Call taken() once
  /// the page has run the piece.
  Script next();
  void taken() { in_flight_--; }
  /// Called when the window gets a new page.
  void clear() { waiting_.clear(), bytes_ = 0; }

  size_t bytes() const { return bytes_; }

 private:
  void drop_stream(const std::string& without);
  Script pop();

  std::deque<Message> waiting_;
  size_t bytes_ = 0;  ///< in the queue
  int in_flight_ = 0;
};

}  // namespace vostel::desk
