#pragma once

#include "sessions/forwards/forward.h"
#include "sessions/forwards/lasting_connection.h"
#include "sessions/session.h"

namespace vostel::sessions {

/// The port forwards of one host, over one connection.
class Tunnel final : public Session, public std::enable_shared_from_this<Tunnel> {
 public:
  /// `changed` is called whenever something has changed that pages show.
  Tunnel(LastingConnection::States states, LastingConnection::Pace pace, std::string host_id,
         std::function<void()> changed);

  const std::string host_id;
  std::string host_name;
  LastingConnection connection;
  rt::Mutex connecting;  ///< held while it is being connected by the user

  const std::vector<std::shared_ptr<Forward>>& forwards() const { return forwards_; }
  /// Accepts connections for a forward until that is stopped.
  void add(std::shared_ptr<Forward> forward);
  /// Stops the forwards for which `condition` is true, and returns their number. Their ports are free
  /// immediately.
  size_t stop_if(const std::function<bool(const Forward&)>& condition);

  /// Cancelled when the tunnel ends, to stop all that still runs for it.
  const rt::Cancel& closed() const { return closed_; }
  void close() override;

 private:
  Task<> listen(std::shared_ptr<Forward> forward, size_t listener);
  Task<> serve(std::shared_ptr<Forward> forward, rt::asio::ip::tcp::socket local);
  /// Sets `used` to the connection that the channel runs over, even if this is cancelled.
  Task<std::unique_ptr<wire::ssh::Channel>> open_channel(Forward& forward,
                                                         const rt::asio::ip::tcp::socket& local,
                                                         std::shared_ptr<connect::Connection>& used);
  void note(Forward& forward, std::optional<std::string> error);

  account::Scope& scope_;
  std::function<void()> changed_;
  std::vector<std::shared_ptr<Forward>> forwards_;
  rt::Cancel closed_;
};

}  // namespace vostel::sessions
