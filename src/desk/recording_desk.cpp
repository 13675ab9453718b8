/*
 * Turns requests to the desk into lines of text and answers questions from values that were set
 * beforehand. Requests for windows arrive in the carry_out() overloads, the others in the public
 * methods, and both hand their line to note(), which appends it to record_. take_record() empties
 * that list. mutex_ guards record_ and pointer_ and no other member.
 */
#include "desk/recording_desk.h"

#include <fmt/ranges.h>

namespace vostel::desk {
namespace {

// std::visit needs an overload for each kind of request, so a new kind doesn't compile until it
// has its words here.
struct InWords {
  std::string operator()(window::Show) const { return "show"; }
  std::string operator()(window::Hide) const { return "hide"; }
  std::string operator()(window::StepAside) const { return "step aside"; }
  std::string operator()(window::Focus) const { return "focus"; }
  std::string operator()(window::Attention) const { return "attention"; }
  std::string operator()(window::Minimise) const { return "minimise"; }
  std::string operator()(window::Unminimise) const { return "unminimise"; }
  std::string operator()(window::ToggleMaximise) const { return "toggle maximise"; }
  std::string operator()(window::Close) const { return "close"; }
  std::string operator()(window::Destroy) const { return "destroy"; }
  std::string operator()(window::Drag) const { return "drag"; }
  std::string operator()(const window::Restart& restart) const { return "restart " + restart.page; }
  // A move to 10, 20 gives "move 10 20", and "move 10 20 into view" if into_view is set.
  std::string operator()(window::Move move) const {
    return fmt::format("move {} {}{}", move.to.x, move.to.y, move.into_view ? " into view" : "");
  }
  std::string operator()(window::Resize resize) const {
    return fmt::format("resize {} {}", resize.to.width, resize.to.height);
  }
  std::string operator()(window::StayOnTop top) const { return top.on ? "on top" : "not on top"; }
  std::string operator()(window::InTaskbar bar) const { return bar.on ? "in taskbar" : "not in taskbar"; }
  std::string operator()(window::SavePlace) const { return "save place"; }
  // Tests for null first, because dark.on may be dereferenced only if it holds a value.
  std::string operator()(window::Dark dark) const {
    return !dark.on ? "as the desktop" : *dark.on ? "dark" : "light";
  }
  std::string operator()(const window::Announce& news) const { return "announce " + news.text; }
};

// Takes the oldest answer out of the queue, so that each one is used once, in the order in which
// they were added.
template <class T>
std::optional<T> next(std::deque<T>& answers) {
  if (answers.empty()) return std::nullopt;
  auto answer = std::move(answers.front());
  answers.pop_front();
  return answer;
}

}  // namespace

std::vector<std::string> RecordingDesk::take_record() {
  std::lock_guard lock(mutex_);
  return std::exchange(record_, {});
}

// The record gets "ask Title: Text [Yes, No]". The answer is a position in question.buttons and
// isn't compared with their number, so a queued 2 would be outside these two.
Task<std::optional<size_t>> RecordingDesk::ask(Question question) {
  note(fmt::format("ask {}: {} [{}]", question.title, question.text, fmt::join(question.buttons, ", ")));
  co_return next(buttons);
}

Task<Result<std::vector<std::filesystem::path>>> RecordingDesk::ask(FileQuestion question) {
  note("ask for files: " + question.title);
  // Without a prepared answer, this succeeds with an empty list, which callers treat as a
  // cancelled dialog.
  co_return next(files).value_or(std::vector<std::filesystem::path>{});
}

Task<std::string> RecordingDesk::clipboard_text() { co_return clipboard_; }

void RecordingDesk::set_clipboard_text(SecureString text) {
  note("clipboard");
  clipboard_ = text.view();
}

void RecordingDesk::set_clipboard_secret(SecureString text) {
  // The record says that a secret was copied, but doesn't contain it.
  note("clipboard: a secret");
  clipboard_ = text.view();
}

void RecordingDesk::take_back_secret() { note("take back the secret"); }

void RecordingDesk::set_pointer(std::optional<Pointer> pointer) {
  std::lock_guard lock(mutex_);
  pointer_ = pointer;
}

Task<std::optional<Pointer>> RecordingDesk::pointer() {
  std::lock_guard lock(mutex_);
  co_return pointer_;
}

Task<std::optional<std::string>> RecordingDesk::window_at(Point point, std::string except) {
  std::optional<std::string> top;  // the one that was opened last
  for (auto& window : windows()) {
    Point inside{point.x - window.position.x, point.y - window.position.y};
    // The right and bottom edges are outside: a window at x 100 with width 800 contains 899 but
    // not 900. The loop doesn't stop at a match, so a later window replaces an earlier one.
    if (window.visible && !window.minimised && window.label != except && inside.x >= 0 && inside.y >= 0 &&
        inside.x < window.size.width && inside.y < window.size.height)
      top = window.label;
  }
  co_return top;
}

Task<Result<void>> RecordingDesk::open_url(std::string url) {
  note("open " + url);
  co_return Result<void>{};
}

Task<Result<void>> RecordingDesk::reveal(std::filesystem::path path) {
  note("reveal " + path.native());
  co_return Result<void>{};
}

Task<std::vector<Monitor>> RecordingDesk::monitors() { co_return attached; }

void RecordingDesk::quit(int code) { note(fmt::format("quit {}", code)); }

void RecordingDesk::carry_out(WindowSpec spec) { note(spec.label + ": open " + spec.page); }

void RecordingDesk::carry_out(const std::string& label, WindowRequest request) {
  note(label + ": " + std::visit(InWords{}, request));
  // Close is just a request, so it is reported through close_requested(), as request_close() does.
  // Destroy is recorded without that step.
  if (std::holds_alternative<window::Close>(request)) close_requested(label);
}

void RecordingDesk::carry_out(const std::vector<std::string>& labels, Event event) {
  note(fmt::format("event {} to {}", event.name, fmt::join(labels, ", ")));
}

void RecordingDesk::note(std::string line) {
  std::lock_guard lock(mutex_);
  record_.push_back(std::move(line));
}

}  // namespace vostel::desk
