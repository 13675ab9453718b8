#pragma once

#include <deque>
#include <memory>
#include <string>

namespace vostel::desk {

/// Scripts that wait until their page takes them. They travel to its process a few at the same time, joined
/// into pieces when they come faster than the page takes them.
class Outbox {
 public:
  using Script = std::shared_ptr<const std::string>;

  struct Message {
    Script script;
    Script without =
        nullptr;  ///< what goes in its place if the page doesn't read; the same for a whole stream
  };

  void push(Message message);
  /// The next piece, or null: nothing waits, or enough is under way. Each piece must be reported as taken.
  Script next();
  void taken() { in_flight_--; }
  /// The page is another one now.
  void clear() { waiting_.clear(), bytes_ = 0; }

  size_t bytes() const { return bytes_; }

 private:
  void drop_stream(const std::string& without);
  Script pop();

  std::deque<Message> waiting_;
  size_t bytes_ = 0;  ///< that wait
  int in_flight_ = 0;
};

}  // namespace vostel::desk
