#include "sessions/terminal/output_flow.h"

#include <algorithm>

#include "rt/race.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;

constexpr auto longest_wait_for_page = 2s;  // a page that hangs must not stop the program on the host

// While a page has more bytes than this to draw, a small piece may be delayed by a frame without being
// noticed.
constexpr uint64_t busy = 16 * 1024;
constexpr size_t small_piece = 16 * 1024;
constexpr auto a_moment = 8ms;  // half a frame

constexpr auto a_while = 200ms;  // a slow page still shows new output five times per second

}  // namespace

void OutputFlow::sent(size_t bytes) {
  unacknowledged_ += bytes;
  last_piece_ = bytes;
}

void OutputFlow::acknowledge(uint64_t bytes) {
  if (page_ == Page::silent) page_ = Page::answering;
  unacknowledged_ -= bytes == 0 ? unacknowledged_ : std::min(bytes, unacknowledged_);
  changed_.notify_all();
}

bool OutputFlow::page_is_idle() const { return page_ != Page::answering || unacknowledged_ <= busy; }

Task<> OutputFlow::let_page_draw(uint64_t bytes) {
  if (page_ == Page::answering && unacknowledged_ > bytes) co_await rt::within(a_while, at_most(bytes));
}

Task<bool> OutputFlow::wait_for_page() {
  if (page_is_idle()) co_return true;
  if (unacknowledged_ > most_unacknowledged_bytes)
    co_return co_await rt::within(longest_wait_for_page, at_most(most_unacknowledged_bytes));
  if (last_piece_ < small_piece) co_await rt::within(a_moment, at_most(busy));
  co_return true;
}

Task<> OutputFlow::at_most(uint64_t bytes) {
  while (page_ == Page::answering && unacknowledged_ > bytes) co_await changed_.wait();
}

void OutputFlow::page_left() {
  page_ = Page::gone;
  changed_.notify_all();
}

}  // namespace vostel::sessions
