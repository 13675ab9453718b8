/*
 * Asks the user before something is lost by closing, quitting or restarting, and keeps the model
 * in step with the real windows. A request to close collects the losses, asks if there are any,
 * closes the tabs and then destroys or hides the window. When a window is gone, `destroyed` tidies
 * the model and quits after the last one. `main_closed_` marks a main window that is hidden but
 * counts as closed, and `confirmed_` stops further questions once quitting is agreed.
 */
#include "workspace/windows.h"

#include "base/log.h"
#include "workspace/tabs.h"

namespace vostel::workspace {
namespace {

constexpr Log log{"vostel_lib::ui::commands"};

std::string about_tunnels(size_t count) {
  if (count == 1)
    return "1 tunnel is running. Quitting vostel stops it, and whatever uses its local port loses its "
           "connection.";
  return std::to_string(count) +
         " tunnels are running. Quitting vostel stops them, and whatever uses their local ports loses its "
         "connection.";
}

/// Joins names as "a, b and c". If there are too many, the last part says how many more.
std::string enumerate(const std::vector<std::string>& names) {
  // Three names give "a, b and c", five give "a, b, c and 2 more". The comparison with the full
  // size keeps "and" away from the third name when more follow. No names give an empty text.
  constexpr size_t most_names = 3;
  std::string text;
  for (size_t i = 0; i < std::min(names.size(), most_names); i++)
    text += (i == 0 ? "" : i + 1 == names.size() ? " and " : ", ") + names[i];
  if (names.size() > most_names) text += " and " + std::to_string(names.size() - most_names) + " more";
  return text;
}

// The confirming button comes first, so callers compare the answer with 0. Without a window, the
// question stands on its own.
desk::Question question_about(const std::vector<std::string>& losses, std::string title, std::string yes,
                              std::optional<std::string> window) {
  return {.title = std::move(title),
          .text = fmt::format("{}", fmt::join(losses, "\n\n")),
          .buttons = {std::move(yes), "Cancel"},
          .warning = true,
          .window = std::move(window)};
}

}  // namespace

void Windows::close_requested(const std::string& label) {
  // A label stays in the set while its question is open, so repeated requests to close don't open
  // a second one.
  if (asking_.insert(label).second) rt::spawn(back_end_, ask_and_close(label));
}

bool Windows::may_close(const std::string& label) {
  if (!question(label)) return true;
  close_requested(label);
  return false;
}

Task<> Windows::ask_and_close(std::string label) {
  auto asked = question(label);
  // Without a question this is a yes, and nothing is awaited.
  bool yes = !asked || co_await desk_.ask(std::move(*asked)) == 0;
  // Removed after either answer, so that a window can ask again after Cancel.
  asking_.erase(label);
  if (!yes) co_return;
  // Checked again after the wait, during which other windows may have come or gone.
  confirmed_ |= is_last(label);
  close(label);
}

void Windows::session_ends(bool may_ask, std::function<void(bool)> answer) {
  auto losses = losses_with_program();
  // Without losses the answer is yes. With losses and no permission to ask, it's no.
  if (losses.empty() || !may_ask) return answer(losses.empty());
  // Belongs to no window: a minimized one would hide it.
  auto question = question_about(losses, "Quit vostel?", "Quit", std::nullopt);
  // Everything is passed as a parameter instead of being captured: parameters are kept in the
  // coroutine, while captures would vanish with the lambda when this function returns.
  auto ask = [](desk::Desk& desk, desk::Question question, auto answer) -> Task<> {
    answer(co_await desk.ask(std::move(question)) == 0);
  };
  rt::spawn(back_end_, ask(desk_, std::move(question), std::move(answer)));
}

Task<bool> Windows::may_restart(std::string label) {
  auto losses = losses_with_program();
  if (losses.empty()) co_return true;
  co_return co_await desk_.ask(question_about(losses, "Restart vostel?", "Restart", label)) == 0;
}

std::optional<desk::Question> Windows::question(const std::string& label) const {
  bool last = is_last(label);
  // The last window takes the whole program with it. Closing another one concerns only its own
  // panes, so running tunnels aren't mentioned.
  auto losses = last ? losses_with_program() : losses_with(panes_in(label));
  if (confirmed_ || losses.empty()) return std::nullopt;
  return last ? question_about(losses, "Quit vostel?", "Quit", label)
              : question_about(losses, "Close this window?", "Close", label);
}

std::vector<std::string> Windows::losses_with(const std::vector<std::string>& panes) const {
  std::vector<std::string> losses;
  // Adds one sentence per kind of loss, with the titles of the panes it concerns. Two panes titled
  // web1 appear as one name, ids without a tab are skipped, and without titles there is no
  // sentence.
  auto add = [&](fmt::format_string<std::string> text, auto concerns) {
    std::vector<std::string> titles;
    for (auto& pane : panes) {
      auto* tab = workspace_.state().tab(pane);
      if (!tab || !std::invoke(concerns, *tab)) continue;
      // A copy, so the tab keeps its title. Taking bytes as unsigned leaves UTF-8 text intact,
      // whose bytes could otherwise be negative and count as control characters.
      auto title = tab->title;
      // A file's name may have line breaks, and would write sentences of its own into the question.
      std::ranges::replace_if(title, [](unsigned char c) { return c < ' '; }, ' ');
      if (!holds(titles, title)) titles.push_back(std::move(title));
    }
    if (!titles.empty()) losses.push_back(fmt::format(text, enumerate(titles)));
  };
  auto& sessions = workspace_.sessions();
  auto with_files = [](auto& test) {
    return [&test](const SessionTab& tab) { return tab.sftpSessionId && test(*tab.sftpSessionId); };
  };
  add("Programs running on {} will be stopped.",
      [&](auto& tab) { return tab.sshSessionId && sessions.runs_program(*tab.sshSessionId); });
  add("Transfers with {} will be stopped.", with_files(sessions.copies_files));
  add("Deletions on {} will be stopped.", with_files(sessions.deletes_files));
  add("Files from {} may still be open in other programs. Changes that you save there will no longer be "
      "uploaded.",
      with_files(sessions.shares_files));
  add("Your unsaved changes to {} will be lost.", &SessionTab::unsaved);
  return losses;
}

std::vector<std::string> Windows::losses_with_vault() const {
  std::vector<std::string> panes;
  for (auto& [key, window] : workspace_.state().windows)
    std::ranges::move(panes_in(window.label), std::back_inserter(panes));
  auto losses = losses_with(panes);
  auto unfinished = unfinished_();
  if (auto& hosts = unfinished.agents_hosts; !hosts.empty())
    losses.push_back(fmt::format("What AI agents are doing on {} will be stopped.", enumerate(hosts)));
  if (!lost_input_.empty()) losses.push_back(lost_input_);
  if (unfinished.shows_recovery_key) losses.push_back("The new recovery key will not be shown again.");
  return losses;
}

// Adds what runs independently of the vault, and so ends only with the program.
std::vector<std::string> Windows::losses_with_program() const {
  auto losses = losses_with_vault();
  auto unfinished = unfinished_();
  if (unfinished.archives)
    losses.push_back("Compressing or extracting files on this computer will be stopped.");
  if (unfinished.deletions) losses.push_back("Deletions on this computer will be stopped.");
  if (unfinished.tunnels) losses.push_back(about_tunnels(unfinished.tunnels));
  return losses;
}

void Windows::close(const std::string& label) {
  bool last = is_last(label);
  // Goes through a copy of the list, since each closing changes the original. Panes are closed
  // along with their tab.
  for (auto& tab : tabs_in(label))
    (void)workspace_.close_with_sessions([&] { return workspace_.change(close_tab, tab); });
  // The main window is only hidden while others remain. With main and one detached window, closing
  // main hides it, and the detached one then counts as the last.
  if (label != "main" || last) return (void)desk_.tell(label, desk::window::Destroy{});
  main_closed_ = true;
  desk_.tell(label, desk::window::Hide{});
}

void Windows::destroyed(const std::string& label) {
  // A spare window doesn't count as one of the user's, so its end neither changes the model nor
  // quits.
  if (spare_.is(label)) return spare_.take();
  if (auto name = WindowName::of_label(label); name && !name->is_main()) {
    // Tabs are left only if the window vanished without `close`. They move to the main window
    // first, because close_window would remove them. Showing the main window then also clears
    // `main_closed_`, so the check below doesn't quit.
    auto orphans = tabs_in(label);
    for (auto& tab : orphans) (void)workspace_.change(move_tab, tab, Key(), std::nullopt);
    (void)workspace_.change(close_window, name->key());
    if (!orphans.empty()) show_main_window();
  }
  if (is_last(label)) desk_.quit(0);
}

void Windows::show_main_window() {
  main_closed_ = false;
  if (!desk_.find("main")) {
    log.info("[WINDOW] Building the main window again");
    return (void)desk_.open(main_window_);
  }
  // Focus comes last, as a hidden or minimised window can't take it.
  desk_.tell("main", desk::window::Unminimise{});
  desk_.tell("main", desk::window::Show{});
  desk_.tell("main", desk::window::Focus{});
}

bool Windows::is_last(std::string_view label) const {
  return std::ranges::none_of(desk_.windows(), [&](auto& window) {
    return window.label != label && !spare_.is(window.label) && !(main_closed_ && window.label == "main");
  });
}

void Windows::lock() {
  desk_.tell("main", desk::window::Restart{"/?locked=1"});
  forget_account();
}

void Windows::forget_account() {
  // Must come before the other windows are destroyed: with main still marked as closed, the end of
  // the last one would quit the program.
  if (main_closed_) show_main_window();
  lost_input_.clear();
  desk_.take_back_secret();
  spare_.discard();
  // Cleared before the windows go, so that `destroyed` finds no tabs to rescue into the main
  // window.
  workspace_.clear();
  for (auto& window : desk_.windows())
    if (window.label != "main") desk_.tell(window.label, desk::window::Destroy{});
}

std::vector<std::string> Windows::tabs_in(const std::string& label) const {
  auto name = WindowName::of_label(label);
  auto window = workspace_.state().windows.find(name ? name->key() : "");
  return window == workspace_.state().windows.end() ? std::vector<std::string>{} : window->second.tabIds;
}

// Lists each tab followed by its other panes: tabs a and b, with p in a, give a, p, b.
std::vector<std::string> Windows::panes_in(const std::string& label) const {
  std::vector<std::string> panes;
  for (auto& tab : tabs_in(label)) {
    panes.push_back(tab);
    std::ranges::move(workspace_.state().panes_of(tab), std::back_inserter(panes));
  }
  return panes;
}

}  // namespace vostel::workspace
