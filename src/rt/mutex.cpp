#include "rt/mutex.h"

namespace vostel::rt {

Task<Mutex::Lock> Mutex::lock() {
  uint64_t ticket = next_ticket_++;
  queue_.push_back(ticket);

  // Removes a task from the queue if it is cancelled while it waits.
  struct Turn {
    Mutex* mutex;
    uint64_t ticket;
    ~Turn() {
      if (!mutex) return;
      std::erase(mutex->queue_, ticket);
      mutex->changed_.notify_all();
    }
  } turn{this, ticket};

  while (queue_.front() != ticket) co_await changed_.wait();
  turn.mutex = nullptr;
  co_return Lock(this);
}

void Mutex::leave() {
  queue_.pop_front();
  changed_.notify_all();
}

}  // namespace vostel::rt
