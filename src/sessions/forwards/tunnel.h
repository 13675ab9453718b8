#pragma once

#include "sessions/forwards/forward.h"
#include "sessions/forwards/line.h"
#include "sessions/session.h"

namespace vostel::sessions {

/// The forwards of one host, over one connection of their own.
class Tunnel final : public Session, public std::enable_shared_from_this<Tunnel> {
 public:
  /// `changed` is called whenever a page would see something else.
  Tunnel(Line::States states, Line::Pace pace, std::string host_id, std::function<void()> changed);

  const std::string host_id;
  std::string host_name;
  Line line;
  rt::Mutex connecting;  ///< held by who connects it with the user's help

  const std::vector<std::shared_ptr<Forward>>& forwards() const { return forwards_; }
  /// Begins to serve a port. The forward lives until it's stopped.
  void add(std::shared_ptr<Forward> forward);
  /// Stops the forwards for which `condition` holds, and gives their number. Their ports are free at once.
  size_t stop_if(const std::function<bool(const Forward&)>& condition);

  /// Thrown when the tunnel ends: what still goes on for it gives up.
  const rt::Cancel& closed() const { return closed_; }
  void close() override;

 private:
  Task<> listen(std::shared_ptr<Forward> forward, size_t listener);
  Task<> serve(std::shared_ptr<Forward> forward, rt::asio::ip::tcp::socket local);
  /// `connection` is the one that the channel needs.
  Task<std::unique_ptr<wire::ssh::Channel>> open_channel(Forward& forward,
                                                         const rt::asio::ip::tcp::socket& local,
                                                         std::shared_ptr<connect::Connection>& connection);
  void note(Forward& forward, std::optional<std::string> error);

  account::Scope& scope_;
  std::function<void()> changed_;
  std::vector<std::shared_ptr<Forward>> forwards_;
  rt::Cancel closed_;
};

}  // namespace vostel::sessions
