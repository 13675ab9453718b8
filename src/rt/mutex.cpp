#include "rt/mutex.h"

namespace vostel::rt {

Task<Mutex::Lock> Mutex::lock() {
  Signal turn(co_await asio::this_coro::executor);
  uint64_t ticket = next_ticket_++;
  queue_.push_back({ticket, &turn});

  // Removes a task from the queue if it is cancelled while it waits.
  struct Place {
    Mutex* mutex;
    uint64_t ticket;
    ~Place() {
      if (!mutex) return;
      bool was_next = mutex->queue_.front().ticket == ticket;
      std::erase_if(mutex->queue_, [&](auto& waiter) { return waiter.ticket == ticket; });
      if (was_next) mutex->wake_next();
    }
  } place{this, ticket};

  while (queue_.front().ticket != ticket) co_await turn.wait();
  place.mutex = nullptr;
  co_return Lock(this);
}

void Mutex::leave() {
  queue_.pop_front();
  wake_next();
}

void Mutex::wake_next() {
  if (!queue_.empty()) queue_.front().turn->notify_one();
}

}  // namespace vostel::rt
