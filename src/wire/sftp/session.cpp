/*
 * Carries requests and answers over one stream, with the work done on one strand. A request passes
 * from send() through held_ or opens_ if it must wait; then send_now() gives it an id and queues
 * it for write(). read() cuts the incoming bytes into packets, and answer() removes the matching
 * entry of waiting_ and calls its callback. watch() reports requests that have waited too long,
 * and end() fails what is left. A callback may run inside send(), before it returns.
 */
#include "wire/sftp/session.h"

#include <boost/asio/dispatch.hpp>

namespace vostel::wire::sftp {
namespace {

using Clock = std::chrono::steady_clock;

// Packets that are queued together are written together, up to this size. Copying them costs less than the
// thread switches that each write to the stream may need.
constexpr size_t joined_packets = 1024 * 1024;

constexpr size_t small_packet = 4 * 1024;

Type type_of(ByteView packet) { return Type(packet[4]); }

/// How many bytes of a file a request moves, in either direction.
uint64_t load_of(const Request& request) {
  return type_of(request.packet) == Type::write ? request.packet.size() : request.content;
}

/// The handle of the open file that a request is about.
ByteView handle_in(ByteView packet) { return BlobReader(packet.subspan(packet_start)).string(); }

void refuse(Request& request, Failure why) {
  if (request.answered) request.answered(std::unexpected(std::move(why)));
}

Failure channel_failure(std::string reason) { return {Failure::Kind::channel, std::move(reason)}; }

}  // namespace

// An init packet has the version where others have their id, and so does its answer. Ids therefore
// begin with the version, 3, and init must be the first request sent; its answer is then matched
// like the others.
Session::Session(std::unique_ptr<ByteStream> stream, rt::Executor strand, Patience patience,
                 std::optional<LightLoad> load)
    : stream_(std::move(stream)),
      strand_(std::move(strand)),
      patience_(patience),
      over_(strand_),
      next_id_(protocol_version),
      load_(load),
      silence_(strand_) {}

void Session::start() {
  auto self = shared_from_this();
  rt::spawn(strand_, read(self));
  rt::spawn(strand_, write(self));
  rt::spawn(strand_, watch(self));
}

void Session::post(Request request) {
  rt::asio::dispatch(strand_, [self = shared_from_this(), request = std::move(request)]() mutable {
    self->send(std::move(request));
  });
}

void Session::close(Failure reason) {
  rt::asio::dispatch(strand_, [self = shared_from_this(), reason = std::move(reason)] { self->end(reason); });
}

Task<> Session::ended(std::shared_ptr<Session> self) {
  while (!self->ended_) co_await self->over_.wait();
}

void Session::send(Request request) {
  if (ended_) return refuse(request, *ended_);
  // Requests with a load go through held_ even when there is room, so that they can't overtake
  // ones that wait.
  if (load_of(request) > 0 ? load_.has_value() : request.is_in_turn && !held_.empty()) {
    held_.push_back(std::move(request));
    return send_held();
  }
  if (type_of(request.packet) == Type::close) forget_held(request.packet);
  send_now(std::move(request));
}

void Session::send_held() {
  while (!held_.empty()) {
    uint64_t load = load_of(held_.front());
    // A request larger than the whole window is still sent once nothing else is under way;
    // otherwise it would wait for ever. With a window of 64 KiB and 48 KiB under way, one of 32
    // KiB waits.
    if (load_under_way_ > 0 && load_under_way_ + load > load_->window()) break;
    auto next = std::move(held_.front());
    held_.pop_front();
    send_now(std::move(next));
  }
}

/// Makes the held requests for a file fail when it is being closed. The server may soon reuse its handle for
/// another file.
void Session::forget_held(ByteView close_packet) {
  auto is_of_file = [&](const Request& request) {
    return std::ranges::equal(handle_in(request.packet), handle_in(close_packet));
  };
  for (auto& request : held_)
    if (is_of_file(request)) refuse(request, {Failure::Kind::unexpected});
  std::erase_if(held_, is_of_file);
}

void Session::send_now(Request request) {
  auto type = type_of(request.packet);
  bool opens = type == Type::open || type == Type::opendir;
  if (request.has_bad_path) return refuse(request, {Failure::Kind::bad_path});
  if (request.packet.size() > offer_.longest_packet)
    return refuse(request, {Failure::Kind::limit, "packet too long"});
  if (opens && open_handles_ >= offer_.most_handles) {
    opens_.push_back(std::move(request));
    last_held_open_ = Clock::now();
    silence_.cancel();  // for give_up_on_silence()
    return;
  }
  // Counted when sent, not when opened, so that opens under way can't exceed the limit together.
  // answer() gives back the place of one that fails.
  if (opens) ++open_handles_;

  uint64_t load = load_ ? load_of(request) : 0;
  load_under_way_ += load;
  while (waiting_.contains(next_id_)) ++next_id_;
  // Answers are matched by id alone, so an id that is still in waiting_ after the counter has
  // wrapped is passed over. Requests that timed out keep theirs too.
  seal(request.packet, next_id_);
  outgoing_.push_back({std::move(request.packet), std::move(request.buffers)});
  queued_.ring();

  // Without a callback the id isn't stored, and the answer is dropped as it arrives.
  if (request.answered) {
    expected_content_ += request.content;
    waiting_syncs_ += request.is_sync;
    Waiting waiting{std::move(request), type, load, load_under_way_, Clock::now()};
    // The timer may be set for a later time than this request allows; cancelling it makes watch()
    // compute the next one. waiting_syncs_ must be raised before this, as it changes the limit.
    if (waiting.since + patience_with(waiting) < silence_.expiry()) silence_.cancel();
    waiting_.emplace(next_id_, std::move(waiting));
  }
  ++next_id_;
  // Comes after the id has moved on, because closed_handle() may enter send_now() again, and the
  // id of a close without a callback isn't in waiting_ to be passed over. An open that was held is
  // thus queued behind the close.
  if (type == Type::close) closed_handle();
}

void Session::closed_handle() {
  --open_handles_;
  if (opens_.empty() || ended_) return;
  auto next = std::move(opens_.front());
  opens_.pop_front();
  send_now(std::move(next));
}

Task<> Session::write(std::shared_ptr<Session> self) {
  auto& queue = self->outgoing_;
  Bytes joined;
  while (!self->ended_) {
    if (queue.empty()) {
      co_await self->queued_.wait();
      continue;
    }
    // Taken out of the queue first, since end() may clear it while the write is suspended.
    Outgoing first = std::move(queue.front());
    queue.pop_front();
    joined.clear();
    while (!queue.empty() &&
           first.bytes.size() + joined.size() + queue.front().bytes.size() <= joined_packets) {
      if (joined.empty()) append(joined, first.bytes);
      append(joined, queue.front().bytes);
      queue.front().recycle();
      queue.pop_front();
    }
    auto written = co_await self->stream_->write(joined.empty() ? first.bytes : joined);
    if (!written) self->end(channel_failure(written.error().reason));
    if (first.bytes.size() < small_packet) joined = {};  // no upload is running that would reuse the memory
    first.recycle();
  }
}

Task<> Session::read(std::shared_ptr<Session> self) {
  PacketReader reader([&](const PacketReader::Start& start) { return self->wants(start); });
  bool begun = false;
  while (!self->ended_) {
    auto space = reader.space(self->expected_content_);
    auto count = co_await self->stream_->read_some(space);
    if (!count) self->end(channel_failure(count.error().reason));
    if (count == 0) self->end(channel_failure("The server closed the SFTP channel"));
    if (self->ended_) break;
    // The version packet is short, so its length begins with a zero byte. It may follow the text directly.
    if (!std::exchange(begun, true) && space[0] != 0) {
      auto text = as_text(space.first(*count));
      self->end({Failure::Kind::printed, std::string(text.substr(0, text.find('\0')))});
      break;
    }
    self->last_heard_ = Clock::now();
    reader.filled(*count);
    while (true) {
      auto packet = reader.next();
      if (!packet) self->end(channel_failure(packet.error()));
      if (!packet || !*packet) break;
      if (auto place = self->waiting_.find((*packet)->id); place != self->waiting_.end())
        self->answer(place, std::move(**packet));
    }
  }
}

bool Session::wants(const PacketReader::Start& start) {
  if (start.type == Type::version && start.id != protocol_version)
    end(channel_failure(fmt::format("The SFTP server speaks version {} of the protocol", start.id)));
  auto place = waiting_.find(start.id);
  if (place == waiting_.end()) return false;
  const Request& request = place->second.request;
  // The length counts type, id and the data's own length field, 9 bytes together: a request for
  // 32768 bytes admits up to 32777.
  if (start.type == Type::data && start.length > packet_start + request.content) {
    // answer() removes the entry that `request` refers to, so nothing may use it afterwards.
    // Returning false makes the reader drop the packet's bytes.
    answer(place, std::unexpected(Failure{Failure::Kind::unexpected}));
    return false;
  }
  if (request.listing && !request.listing->admits(start)) {
    answer(place, std::unexpected(Failure{Failure::Kind::status, std::string(ListingGuard::message)}));
    return false;
  }
  return true;
}

void Session::answer(Waiter place, Result<Packet, Failure> answer) {
  // Removed before the callback runs, which may send new requests and so change waiting_.
  auto [request, type, load, under_way, since, given_up] = std::move(waiting_.extract(place).mapped());
  round_trip_ = std::min(round_trip_, Clock::now() - since);
  if (load > 0) {
    load_->answered(load, under_way, Clock::now() - since);
    longest_piece_ = load_->longest_piece();
    load_under_way_ -= load;
  }
  expected_content_ -= request.content;
  waiting_syncs_ -= request.is_sync;
  if (request.is_sync) silence_.cancel();  // the requests that wait beside it now have a shorter limit
  bool opens = type == Type::open || type == Type::opendir;
  // An open keeps its place only if it produced a handle; that place is freed when the close is
  // sent.
  if (opens && !(answer && answer->type == Type::handle)) closed_handle();
  request.answered(std::move(answer));
  if (load > 0 && !ended_) send_held();
}

void Session::end(Failure reason) {
  if (ended_) return;
  // Set first, so that callbacks which send again are refused at once instead of adding to the
  // queues.
  ended_ = std::move(reason);
  open_ = false;
  stream_->close();
  outgoing_.clear();
  // This and the next two calls wake write(), watch() and whoever waits in ended(), which then see
  // ended_.
  queued_.ring();
  silence_.cancel();
  over_.notify_all();
  while (!waiting_.empty()) answer(waiting_.begin(), std::unexpected(*ended_));
  for (auto* left : {&held_, &opens_})
    for (auto& request : std::exchange(*left, {})) refuse(request, *ended_);
}

Task<> Session::watch(std::shared_ptr<Session> self) {
  while (!self->ended_) {
    self->silence_.expires_at(self->give_up_on_silence());
    co_await self->silence_.async_wait(rt::as_result);
  }
}

Clock::duration Session::patience_with(const Waiting& waiting) const {
  // While the server syncs its disk, it may not answer other requests either.
  if (waiting_syncs_) return patience_.sync;
  return waiting.type == Type::init ? patience_.start : patience_.answer;
}

Clock::time_point Session::give_up_on_silence() {
  auto now = Clock::now();
  auto next = Clock::time_point::max();
  // Collected first, because a callback may send, and an insertion into waiting_ can invalidate
  // the loop's iterators; pointers to its elements stay valid.
  std::vector<Waiting*> overdue;
  for (auto& [id, waiting] : waiting_) {
    if (waiting.given_up) continue;
    // With a limit of 30 s, a request sent at second 10 is due at second 55 if bytes last came at
    // second 25.
    auto due = std::max(waiting.since, last_heard_) + patience_with(waiting);
    if (due > now)
      next = std::min(next, due);
    else
      overdue.push_back(&waiting);
  }
  for (Waiting* waiting : overdue) {
    waiting->given_up = true;
    waiting->request.answered(std::unexpected(Failure{Failure::Kind::timed_out}));
  }
  if (opens_.empty()) return next;
  // Perhaps the open files will only be closed after another one has been opened.
  auto due = std::max(last_held_open_, last_heard_) + patience_.answer;
  if (due > now) return std::min(next, due);
  for (auto& request : std::exchange(opens_, {}))
    refuse(request, {Failure::Kind::limit, "handle limit reached"});
  return next;
}

// If the waiting task was cancelled, the new Handle is dropped at once, and its destructor closes
// it on the server.
Task<Result<std::shared_ptr<Handle>, Failure>> open(std::shared_ptr<Session> session, Request request) {
  return ask(session, std::move(request),
             [session](const Packet& answer) -> Result<std::shared_ptr<Handle>, Failure> {
               return std::make_shared<Handle>(session, TRY(read_handle(answer)));
             });
}

}  // namespace vostel::wire::sftp
