/*
 * Carries work from any thread to the GTK loop. post() queues it under the lock and adds a GLib
 * source only if none is pending; that source's single run() takes the whole queue, and close()
 * drops it.
 */
#include "desk/gtk/main_thread.h"

#include <glib.h>

namespace vostel::desk {

void MainThread::post(Work work) {
  std::lock_guard lock(mutex_);
  if (closed_) return;
  waiting_.push_back(std::move(work));
  if (source_) return;
  auto run = [](void* self) -> gboolean {
    static_cast<MainThread*>(self)->run();
    return G_SOURCE_REMOVE;
  };
  source_ = g_idle_add_full(G_PRIORITY_DEFAULT, run, this, nullptr);
}

void MainThread::close() {
  std::lock_guard lock(mutex_);
  closed_ = true;
  waiting_.clear();
  if (source_) g_source_remove(std::exchange(source_, 0));
}

void MainThread::run() {
  std::vector<Work> now;
  {
    std::lock_guard lock(mutex_);
    now.swap(waiting_);
    if (source_) g_source_remove(std::exchange(source_, 0));
  }
  // Runs without the lock, so that work may call post() itself; such work waits for the next
  // round.
  for (auto& work : now) work();
}

}  // namespace vostel::desk
