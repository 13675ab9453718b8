#include "rt/mutex.h"

namespace vostel::rt {

Task<Mutex::Lock> Mutex::lock() {
  auto turn = queue_.emplace(queue_.end());
  Lock lock(this, turn);  // leaves the queue, too, if the task is cancelled while it waits
  while (turn != queue_.begin()) co_await turn->wait();
  co_return lock;
}

void Mutex::leave(Queue::iterator turn) {
  bool next_is_due = turn == queue_.begin();
  queue_.erase(turn);
  if (next_is_due && !queue_.empty()) queue_.front().ring();
}

}  // namespace vostel::rt
