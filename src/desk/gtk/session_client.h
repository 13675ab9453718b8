#pragma once

#include <functional>
#include <memory>

struct _SmcConn;

namespace vostel::desk {

class MainThread;

/// Answers the desktop's session manager, which asks programs before it ends the session. Otherwise the
/// program would end with it without a question. Used on the main thread.
class SessionClient : public std::enable_shared_from_this<SessionClient> {
 public:
  struct Hooks {
    /// Finds out whether the session may end, and passes that on, on any thread. Called again if it may not
    /// without asking the user: session managers tell the user which program wants to ask.
    std::function<void(bool may_ask, std::function<void(bool may_end)> answer)> may_end;
    std::function<void()> end;  ///< the session ends now
  };

  /// Connects in the background, if there is a session manager: it may not respond.
  static std::shared_ptr<SessionClient> connect(std::shared_ptr<MainThread> main_thread, Hooks hooks);
  SessionClient(std::shared_ptr<MainThread> main_thread, Hooks hooks);
  ~SessionClient();

 private:
  void open();
  void watch();
  void close();
  void decide(bool may_ask);
  void answer(bool may_ask, bool may_end);

  std::shared_ptr<MainThread> main_thread_;
  Hooks hooks_;
  _SmcConn* connection_ = nullptr;
  unsigned source_ = 0;
  bool asked_ = false;  ///< the session manager waits for an answer
};

}  // namespace vostel::desk
