#pragma once

#include <boost/asio/steady_timer.hpp>
#include <unordered_map>

#include "rt/signal.h"
#include "wire/sftp/light_load.h"
#include "wire/sftp/listing_guard.h"
#include "wire/sftp/reply.h"
#include "wire/ssh/stream.h"

namespace vostel::wire::sftp {

/// A server's limits and extensions. The defaults are limits that every server supports, for servers that
/// don't report their own.
struct Offer {
  uint64_t longest_packet = 256 * 1024;
  uint64_t longest_read = 32 * 1024, longest_write = 32 * 1024;  ///< bytes of a file in one request
  uint64_t most_handles = UINT64_MAX;                            ///< open at the same time
  bool limits = false, fsync = false, posix_rename = false, hardlink = false, statvfs = false,
       expand_path = false;
};

/// How long the server may stay silent while a request waits, counted from the last byte received.
struct Patience {
  std::chrono::steady_clock::duration start, answer, sync;
};

/// Buffers that are reused instead of allocated for each packet.
class Buffers {
 public:
  Bytes take() {
    std::lock_guard lock(guard_);
    if (spare_.empty()) return {};
    Bytes buffer = std::move(spare_.back());
    spare_.pop_back();
    return buffer;
  }
  void give_back(Bytes buffer) {
    std::lock_guard lock(guard_);
    spare_.push_back(std::move(buffer));
  }

 private:
  std::mutex guard_;
  std::vector<Bytes> spare_;
};

/// A request, from its call until its answer.
struct Request {
  /// Called on the strand. If the server is silent for too long, this is called with that failure, and again
  /// with the answer if it still arrives.
  using Answered = std::move_only_function<void(Result<Packet, Failure>)>;

  Bytes packet;                           ///< not sealed yet
  Answered answered = {};                 ///< empty if the answer is to be ignored
  std::shared_ptr<Buffers> buffers = {};  ///< where the packet's memory goes once it has been sent
  uint32_t content = 0;                   ///< the number of a file's bytes that it requests
  std::shared_ptr<ListingGuard> listing;  ///< for the pages of a directory
  bool is_sync = false;                   ///< may take as long as a disk needs
  bool is_in_turn = false;                ///< must not overtake requests that move file contents
  bool has_bad_path = false;              ///< so it fails without being sent
};

/// The traffic with one SFTP server: requests go out in the order in which they were sent, and each answer is
/// passed to its request's callback.
class Session : public std::enable_shared_from_this<Session> {
 public:
  /// With a `load`, requests that move file contents wait here until its window has room.
  Session(std::unique_ptr<ByteStream> stream, rt::Executor strand, Patience patience,
          std::optional<LightLoad> load = {});

  // From any thread.
  void start();
  void post(Request request);
  /// Ends all pending calls with this reason and closes the stream.
  void close(Failure reason);
  bool is_open() const { return open_; }
  /// Waits on the strand until either side has ended the session.
  static Task<> ended(std::shared_ptr<Session> self);

  const rt::Executor& strand() const { return strand_; }
  /// Known once the client has started.
  const Offer& offer() const { return offer_; }
  /// The largest piece of a file that doesn't delay other traffic too long.
  uint32_t longest_piece() const { return longest_piece_; }

  // On the strand.
  void accept(const Offer& offer) { offer_ = offer; }
  void send(Request request);
  /// The shortest time in which the server has answered a request.
  std::chrono::steady_clock::duration round_trip() const { return round_trip_; }

 private:
  struct Waiting {
    Request request;
    Type type;
    uint64_t load, under_way;  ///< `under_way` when it was sent, including its own load
    std::chrono::steady_clock::time_point since;
    bool given_up = false;
  };
  using Waiter = std::unordered_map<uint32_t, Waiting>::iterator;

  static Task<> read(std::shared_ptr<Session> self);
  static Task<> write(std::shared_ptr<Session> self);
  static Task<> watch(std::shared_ptr<Session> self);

  void send_now(Request request);
  void send_held();
  void closed_handle();
  void forget_held(ByteView close_packet);
  bool wants(const PacketReader::Start& start);
  void answer(Waiter place, Result<Packet, Failure> answer);
  void end(Failure reason);
  std::chrono::steady_clock::duration patience_with(const Waiting& waiting) const;
  std::chrono::steady_clock::time_point give_up_on_silence();

  std::unique_ptr<ByteStream> stream_;
  rt::Executor strand_;
  Patience patience_;
  Offer offer_;
  std::optional<Failure> ended_;
  std::atomic<bool> open_ = true;  ///< the same for other threads
  rt::Signal over_;

  uint32_t next_id_;
  std::unordered_map<uint32_t, Waiting> waiting_;
  size_t expected_content_ = 0;
  std::optional<LightLoad> load_;
  uint64_t load_under_way_ = 0;
  std::atomic<uint32_t> longest_piece_ = UINT32_MAX;
  std::deque<Request> held_;   ///< requests that move file contents, until the window has room
  std::deque<Request> opens_;  ///< requests that open files, until the server has room for another handle
  std::chrono::steady_clock::time_point last_held_open_;
  size_t waiting_syncs_ = 0;
  uint64_t open_handles_ = 0;
  std::chrono::steady_clock::time_point last_heard_;
  std::chrono::steady_clock::duration round_trip_ = std::chrono::steady_clock::duration::max();
  rt::asio::steady_timer silence_;

  struct Outgoing {
    Bytes bytes;
    std::shared_ptr<Buffers> buffers;
    void recycle() {
      if (buffers) buffers->give_back(std::move(bytes));
    }
  };
  std::deque<Outgoing> outgoing_;
  rt::Bell queued_;
};

/// Sends a request and returns what `read` makes of the answer. `read` runs on the strand, even if the
/// waiting task has been cancelled: its result is then dropped at once.
template <class Read, class Found = std::invoke_result_t<Read, const Packet&>>
Task<Found> ask(std::shared_ptr<Session> session, Request request, Read read) {
  auto reply = std::make_shared<Reply<Found>>();
  request.answered = [reply, read = std::move(read)](Result<Packet, Failure> answer) {
    reply->give(answer ? read(*answer) : Found(std::unexpect, std::move(answer.error())));
  };
  session->post(std::move(request));
  co_return co_await Reply<Found>::wait(std::move(reply));
}

/// An open file or directory of the server, closed when it is dropped.
class Handle {
 public:
  Handle(std::shared_ptr<Session> session, std::string name)
      : session_(std::move(session)), name_(std::move(name)) {}
  Handle(const Handle&) = delete;
  ~Handle() {
    if (open_) session_->post({packet(Type::close, name_)});
  }

  const std::shared_ptr<Session>& session() const { return session_; }
  const std::string& name() const { return name_; }

  /// Closes it and waits for the answer.
  Task<Result<void, Failure>> close() {
    open_ = false;
    return ask(session_, {packet(Type::close, name_)}, read_ok);
  }

 private:
  std::shared_ptr<Session> session_;
  std::string name_;
  bool open_ = true;
};

/// Opens a file or directory with this request.
Task<Result<std::shared_ptr<Handle>, Failure>> open(std::shared_ptr<Session> session, Request request);

}  // namespace vostel::wire::sftp
