/*
 * Builds a hidden window ahead of time and follows it in spare_. prepare() reserves a name there
 * before the window exists, which keeps a second call from starting another, and spawns build() to
 * open it after a delay. ready() then marks it, and ready_window() offers it until take() or
 * discard().
 */
#include "desk/spare_window.h"

#include "base/log.h"
#include "base/random.h"
#include "desk/detached_window.h"

namespace vostel::desk {
namespace {

using namespace std::chrono_literals;

constexpr Log log{"vostel_lib::ui::spare"};

constexpr auto before_building = 1500ms;  // doesn't slow down the window that the user has just opened
constexpr auto longest_loading = 30s;

}  // namespace

void SpareWindow::prepare(std::function<bool()> busy) {
  auto now = std::chrono::steady_clock::now();
  // The 30 seconds count from the reservation, so they include the delay before building.
  if (spare_ && !spare_->ready && now - spare_->since > longest_loading) discard();
  if (spare_ || busy()) return;
  spare_ = Spare{WindowName(new_id()), now};
  rt::spawn(back_end_, build(spare_->name, std::move(busy)));
}

Task<> SpareWindow::build(WindowName name, std::function<bool()> busy) {
  co_await rt::sleep_for(before_building);
  // The spare may have been discarded or replaced during the delay. Then this name is out of date,
  // and spare_ must stay untouched.
  if (!is(name.label())) co_return;
  if (busy()) co_return spare_.reset();
  auto spec = dragged_window(*name.id(), "connection").value();
  spec.page += "&spare=1&startHidden=1";
  spec.size = {1000, 650};
  spec.visible = false;
  spec.background = dark;
  if (auto opened = desk_.open(std::move(spec)); !opened) {
    log.warn("[spare] Could not build a spare window: {}", opened.error().text);
    co_return spare_.reset();
  }
  log.info("[spare] Built spare window {}", name.label());
}

void SpareWindow::ready(std::string_view label) {
  if (is(label)) spare_->ready = true;
}

std::optional<WindowName> SpareWindow::ready_window() const {
  return spare_ && spare_->ready ? std::optional(spare_->name) : std::nullopt;
}

void SpareWindow::discard() {
  if (auto spare = std::exchange(spare_, {})) desk_.tell(spare->name.label(), window::Destroy{});
}

}  // namespace vostel::desk
