#pragma once

#include <deque>

#include "desk/gtk/gtk_desk.h"
#include "desk/gtk/outbox.h"

namespace vostel::desk {

/// A window with its page. Used only on the main thread.
class PageWindow : public std::enable_shared_from_this<PageWindow> {
 public:
  PageWindow(GtkDesk& desk, WindowSpec spec);
  ~PageWindow();

  const std::string& label() const { return spec_.label; }
  GtkWindow* window() const { return window_; }
  WebKitWebView* view() const { return view_; }

  /// Runs a script in the page, after all that were sent before.
  void send(Outbox::Message message);

  void operator()(window::Show);
  void operator()(window::Hide);
  void operator()(window::StepAside);
  void operator()(window::Focus);
  void operator()(window::Attention);
  void operator()(window::Minimise);
  void operator()(window::Unminimise);
  void operator()(window::ToggleMaximise);
  void operator()(window::Close);
  void operator()(window::Destroy) {}
  void operator()(window::Drag);
  void operator()(const window::Restart& restart);
  void operator()(window::Move move);
  void operator()(window::Resize resize);
  void operator()(window::StayOnTop top);
  void operator()(window::InTaskbar bar);
  void operator()(window::SavePlace);
  void operator()(window::Dark dark);
  void operator()(const window::Announce& news);

 private:
  void load(const std::string& page);
  /// Waits that many seconds, and then until there is room for the page's process.
  void go_to(std::string address, unsigned delay = 0);
  void build_window();
  void build_view();
  void restore_place(const WindowPlace& saved);
  void watch_window();
  void watch_view();

  void settle();  ///< notes the window's place now if it may still be moving
  void place_changed();
  void note_place();  ///< notes the place that the window has when it isn't maximized
  /// For a window whose size is from before the screen became smaller. Not every window manager does it.
  void fit_on_screen(WindowPlace& place);
  void state_changed(GdkWindowState state);
  void focus_changed();
  void page_changed();
  void page_died(WebKitWebProcessTerminationReason reason);
  void title_changed();
  void files_hover(GtkSelectionData* data);
  void files_dropped(GdkDragContext* drag);
  /// Whether the page may follow a link, or navigate by itself.
  bool decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
  void page_calls(std::string_view text, WebKitScriptMessageReply* reply);
  void send_next();

  /// The edge or corner of a frameless window at this point, if the user can resize the window there.
  std::optional<GdkWindowEdge> edge_at(double x, double y) const;
  bool pressed(const GdkEventButton& event);
  bool moved(const GdkEventMotion& event);

  GtkDesk& desk_;
  WindowSpec spec_;
  std::string key_;
  GtkWindow* window_ = nullptr;
  WebKitWebView* view_ = nullptr;
  GdkEventButton last_press_{};
  bool aside_ = false;                // transparent instead of hidden
  unsigned unsettled_ = 0;            // the GLib source, while the window may still be moving
  bool restored_ = false;             // it was maximized until now
  std::string page_;                  // the address of the window's current page
  std::string awaited_;               // the address of the page that is loaded later
  unsigned next_attempt_ = 0;         // the GLib source, while that page waits
  std::vector<std::string> dragged_;  // another program's files that are being dragged over the page
  std::deque<GObjectRef<GtkWidget>> announced_;  // the last ones: screen readers ask for their texts later

  Outbox outbox_;
  bool restarting_ = false;
  std::chrono::steady_clock::time_point page_since_;  // or since its process has crashed
  unsigned revivals_ = 0;                             // consecutive reloads after such a crash
};

}  // namespace vostel::desk
