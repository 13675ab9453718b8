/*
 * Keeps the list of open windows and passes requests, events and calls between the back end and
 * the window system. open() and tell() update the list under mutex_ and then queue the request
 * with carry_out(); the window system later corrects the list through changed(). Its other reports
 * go through on_back_end() to the hooks. The listeners and standing events have no lock, because
 * only the back end's thread touches them.
 */
#include "desk/desk.h"

#include <fmt/format.h>

#include <algorithm>
#include <boost/asio/post.hpp>

namespace vostel::desk {
namespace {

// Joins lambdas into one visitor. A lambda for an exact type wins over the generic one, which
// therefore catches only the remaining requests.
template <class... Cases>
struct Overloaded : Cases... {
  using Cases::operator()...;
};

/// Applies a request to what is known about the window immediately, so that the next call sees it. The window
/// system reports the actual result later.
void foresee(Window& window, const WindowRequest& request) {
  std::visit(Overloaded{
                 [&](window::StayOnTop top) { window.on_top = top.on; },
                 [&](window::Show) { window.visible = true; },
                 [&](window::Hide) { window.visible = false; },
                 [&](window::StepAside) { window.visible = false; },
                 [&](window::Minimise) { window.minimised = true; },
                 [&](window::Unminimise) { window.minimised = false; },
                 [&](const window::Move& move) { window.position = move.to; },
                 [&](const window::Resize& resize) { window.size = window.normal_size = resize.to; },
                 [](const auto&) {},
             },
             request);
}

}  // namespace

std::string file_url(const std::filesystem::path& path) {
  std::string url = "file://";
  for (char letter : path.native()) {
    bool plain = (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
                 (letter >= '0' && letter <= '9') || std::string_view("/-._~").contains(letter);
    url += plain ? std::string(1, letter) : fmt::format("%{:02X}", uint8_t(letter));
  }
  return url;
}

void Desk::attach(rt::Executor back_end, Hooks hooks) {
  back_end_ = std::move(back_end);
  hooks_ = std::move(hooks);
}

Result<void> Desk::open(WindowSpec spec) {
  // Held until the request is queued, so that the queue has the same order as the changes to the
  // list. The mutex isn't recursive: carry_out() must not call back into anything here that locks
  // it.
  std::lock_guard lock(mutex_);
  if (std::ranges::find(windows_, spec.label, &Window::label) != windows_.end())
    return fail("A window labelled `" + spec.label + "` is already open.");
  windows_.push_back({spec.label, spec.position.value_or(Point{}), spec.size, spec.size, spec.visible});
  carry_out(std::move(spec));
  return {};
}

bool Desk::tell(std::string_view label, WindowRequest request) {
  std::lock_guard lock(mutex_);
  auto found = std::ranges::find(windows_, label, &Window::label);
  if (found == windows_.end()) return false;
  foresee(*found, request);
  // Passes a copy of the request, which is still examined below, and must come before erase(),
  // which ends the life of `found`.
  carry_out(found->label, request);
  if (std::holds_alternative<window::Destroy>(request)) {
    windows_.erase(found);
    // Erasing listeners is left to the back end's thread, which owns them. The label is copied
    // because the work may run after the caller's text is gone.
    on_back_end([this, label = std::string(label)] {
      listeners_.erase(label);
      if (hooks_.destroyed) hooks_.destroyed(label);
    });
  }
  return true;
}

std::vector<Window> Desk::windows() const {
  std::lock_guard lock(mutex_);
  return windows_;
}

std::optional<Window> Desk::find(std::string_view label) const {
  std::lock_guard lock(mutex_);
  auto found = std::ranges::find(windows_, label, &Window::label);
  return found == windows_.end() ? std::nullopt : std::optional(*found);
}

void Desk::deliver(Event event) {
  if (event.stands) {
    // Expired events are dropped whenever a new one is added, which keeps the list from growing
    // without end.
    std::erase_if(standing_, [](auto& other) { return other.stands->expired(); });
    standing_.push_back(event);
  }
  std::vector<std::string> listening;
  for (auto& [label, events] : listeners_)
    if ((!event.window || *event.window == label) && events.contains(event.name)) listening.push_back(label);
  if (!listening.empty()) carry_out(listening, std::move(event));
}

void Desk::listen(const std::string& label, const std::string& event, bool on) {
  if (!on) return (void)listeners_[label].erase(event);
  listeners_[label].insert(event);
  // A page that starts to listen late still gets the events that stand, such as one delivered
  // before it was loaded.
  for (auto& standing : standing_)
    if (standing.name == event && !standing.stands->expired()) carry_out({label}, standing);
}

bool Desk::may_call(std::string_view window, std::string_view command) const {
  return !hooks_.may_call || hooks_.may_call(window, command);
}

void Desk::call(Caller caller, std::string command, SecureString arguments,
                std::function<void(Answer)> answer) {
  // Unlike the other hooks, this one has no default: attach() must have set it before a page can
  // call.
  hooks_.call(std::move(caller), std::move(command), std::move(arguments), std::move(answer));
}

void Desk::changed(const std::string& label, const std::function<void(Window&)>& change) {
  std::lock_guard lock(mutex_);
  auto found = std::ranges::find(windows_, label, &Window::label);
  // A report may arrive after tell() has removed the window, and is then ignored. `change` runs
  // under the lock, so it must not call tell() or find().
  if (found != windows_.end()) change(*found);
}

void Desk::new_page(const std::string& label) {
  on_back_end([this, label] { listeners_.erase(label); });
}

void Desk::dropped(const std::string& label, std::vector<std::string> paths) {
  on_back_end([this, label, paths = std::move(paths)]() mutable {
    if (hooks_.dropped) hooks_.dropped(label, std::move(paths));
  });
}

void Desk::close_requested(const std::string& label) {
  on_back_end([this, label] {
    if (hooks_.close_requested)
      hooks_.close_requested(label);
    else
      tell(label, window::Destroy{});
  });
}

void Desk::session_ends(bool may_ask, std::function<void(bool)> answer) {
  on_back_end([this, may_ask, answer = std::move(answer)]() mutable {
    // Without the hook nobody could object, so the answer is given right here.
    if (!hooks_.session_ends) return answer(true);
    hooks_.session_ends(may_ask, std::move(answer));
  });
}

void Desk::on_back_end(std::move_only_function<void()> work) {
  // post() never runs the work inside this call. That matters because tell() calls it with mutex_
  // locked, and a hook may call tell() again. Before attach() there is no executor, and the work
  // is dropped, not kept for later.
  if (back_end_) boost::asio::post(back_end_, std::move(work));
}

}  // namespace vostel::desk
