/*
 * Reads a directory with several requests under way at once. read() starts ask() on the session's
 * strand; each page comes back to answered(), which stores its names and asks for more until the
 * server reports the end, a request fails or enough entries are there.
 */
#include "wire/sftp/listing.h"

#include <boost/asio/dispatch.hpp>

namespace vostel::wire::sftp {

Task<Result<std::vector<Entry>, Failure>> Listing::read(std::shared_ptr<Handle> directory, size_t enough) {
  auto strand = directory->session()->strand();
  auto listing = std::make_shared<Listing>(std::move(directory), enough);
  rt::asio::dispatch(strand, [listing] { listing->ask(); });
  // Waiting on `result_` through this pointer keeps the whole listing alive. The callbacks hold it
  // weakly, so answers that arrive after the caller has gone are ignored.
  co_return co_await decltype(result_)::wait({listing, &listing->result_});
}

void Listing::ask() {
  while (!at_end_ && under_way_ < most_under_way_) {
    ++under_way_;  // before sending: a session that has ended answers immediately
    auto answered = [weak = weak_from_this()](Result<Packet, Failure> answer) {
      if (auto self = weak.lock())
        self->answered(answer ? read_entries(*answer) : std::unexpected(std::move(answer.error())));
    };
    directory_->session()->send({.packet = packet(Type::readdir, directory_->name()),
                                 .answered = std::move(answered),
                                 .listing = guard_});
  }
}

void Listing::answered(Result<std::vector<Entry>, Failure> page) {
  --under_way_;
  if (page) {
    for (Entry& entry : *page)
      if (entry.name != "." && entry.name != "..") entries_.push_back(std::move(entry));
    // Starts small, so that short directories cost few surplus requests: after the first of two
    // pages one is under way and the limit is 3, so two more are sent.
    most_under_way_ = std::min<size_t>(most_under_way_ + 1, 16);
    if (entries_.size() >= enough_)
      result_.give(std::exchange(entries_, {}));
    else if (!at_end_)
      ask();
  } else if (page.error().is(Status::eof)) {
    at_end_ = true;
  } else {
    at_end_ = true;
    result_.give(std::unexpected(std::move(page.error())));
  }
  // Pages requested earlier may still be outstanding when the end is reported, so the list waits
  // for the last answer.
  if (at_end_ && under_way_ == 0) result_.give(std::move(entries_));
}

}  // namespace vostel::wire::sftp
