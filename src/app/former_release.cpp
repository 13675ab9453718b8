/*
 * Goes back to the previous release when the crash guard has a plan for it. The download runs on a
 * second thread with an event loop of its own, while the calling thread keeps the notice window
 * alive.
 */
#include "app/former_release.h"

#include <thread>

#include "desk/gtk/gtk_desk.h"
#include "rt/threads.h"
#include "update/crash_guard.h"

namespace vostel::app {
namespace {

GtkWidget* open_notice(const std::string& text) {
  auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
  gtk_window_set_title(GTK_WINDOW(window), "vostel");
  gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER);
  gtk_window_set_resizable(GTK_WINDOW(window), false);
  gtk_container_set_border_width(GTK_CONTAINER(window), 24);
  // `gtk_true` reports the event as handled, which keeps GTK from destroying the window.
  g_signal_connect(window, "delete-event", G_CALLBACK(gtk_true), nullptr);  // the user can't close it

  auto* row = gtk_box_new(GTK_ORIENTATION_HORIZONTAL, 16);
  auto* spinner = gtk_spinner_new();
  gtk_spinner_start(GTK_SPINNER(spinner));
  gtk_container_add(GTK_CONTAINER(row), spinner);
  gtk_container_add(GTK_CONTAINER(row), gtk_label_new(text.c_str()));
  gtk_container_add(GTK_CONTAINER(window), row);
  gtk_widget_show_all(window);
  return window;
}

/// Runs `work` on another thread, and shows a text until it has ended.
void tell_while(const std::string& text, const std::function<void()>& work) {
  // Without a display the work runs on the calling thread.
  if (!desk::open_display()) return work();
  auto* window = open_notice(text);
  auto* loop = g_main_loop_new(nullptr, false);
  std::thread thread([&] {
    work();
    // The quit is queued for the main loop. Called directly, it would be lost if the work ended
    // before the loop ran, and the loop would then never end. Returning false removes the callback
    // after one run.
    g_idle_add([](void* loop) -> gboolean { return g_main_loop_quit(static_cast<GMainLoop*>(loop)), false; },
               loop);
  });
  g_main_loop_run(loop);
  thread.join();
  g_main_loop_unref(loop);
  gtk_widget_destroy(window);
}

}  // namespace

bool take_former_release(const update::Program& program, wire::web::HttpsOptions https) {
  auto plan = update::crash_guard_check(program);
  if (!plan) return false;
  bool taken = false;
  tell_while(
      fmt::format("vostel {} failed to start. Going back to version {}…", plan->fromVersion, plan->toVersion),
      [&] {
        // Written on the other thread, but read only after `tell_while` has joined it.
        taken = rt::run([&]() -> Task<bool> {
          wire::web::HttpsClient client(std::move(https));
          co_return co_await update::crash_guard_rollback(program, client, std::move(*plan));
        }());
      });
  return taken;
}

}  // namespace vostel::app
