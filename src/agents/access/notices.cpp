/*
 * Shows at most one desktop notification at a time for a request and removes it when the request
 * ends, even if that happens while it is still being shown. `shown_` connects the steps:
 * announce() reserves a place, show() fills in the number, and settled() takes the place away.
 */
#include "agents/access/notices.h"

#include "base/log.h"
#include "rt/threads.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents::notices"};

Task<> remove(std::shared_ptr<platform::Notifications> desktop, uint32_t number) {
  return rt::run_blocking([desktop, number] { desktop->remove(number); });
}

}  // namespace

void ApprovalNotices::announce(const std::string& request_id, ApprovalPrompt prompt) {
  auto windows = desk_.windows();
  auto main = std::ranges::find(windows, "main", &desk::Window::label);
  if (main != windows.end() && !main->focused) desk_.tell("main", desk::window::Attention{});
  // Sent even if another window has the focus, which only prevents the desktop notification.
  if (std::ranges::any_of(windows, &desk::Window::focused)) return;
  if (shown_.emplace(request_id, std::nullopt).second) scope_.spawn(show(request_id, std::move(prompt)));
}

Task<> ApprovalNotices::show(std::string request_id, ApprovalPrompt prompt) {
  auto number = co_await rt::run_blocking(
      [desktop = desktop_, prompt = std::move(prompt)] { return desktop->show(prompt.title, prompt.body); });
  if (!number) log.warn("[Agents] Could not show the notification: {}", number.error().text);
  auto place = shown_.find(request_id);
  if (number && place != shown_.end())
    place->second = *number;
  else if (number)
    co_await remove(desktop_, *number);  // the request has ended meanwhile
}

void ApprovalNotices::settled(const std::string& request_id) {
  auto notice = shown_.extract(request_id);
  // Without a number, show() hasn't finished or has failed. If it still succeeds, it finds its
  // place gone and removes the notification itself.
  if (notice && notice.mapped()) scope_.spawn(remove(desktop_, *notice.mapped()));
}

}  // namespace vostel::agents
