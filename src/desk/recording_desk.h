#pragma once

#include <deque>

#include "desk/desk.h"

namespace vostel::desk {

/// A desk without windows: it records all requests as texts, and returns predefined answers. For tests, and
/// for running without a display.
class RecordingDesk : public Desk {
 public:
  /// Returns the requests since the last call, in order: "main: open /", "main: move 10 20", "open
  /// https://…", "event ssh-output to main".
  std::vector<std::string> take_record();

  std::vector<Monitor> attached{{.name = "screen", .size = {1920, 1080}, .primary = true}};

  // The user's next answers. Without one, a question counts as closed.
  std::deque<size_t> buttons;
  std::deque<std::vector<std::filesystem::path>> files;
  void request_close(const std::string& label) { close_requested(label); }
  void give_focus(const std::string& label) {
    changed(label, [](Window& window) { window.focused = true; });
  }
  void minimise(const std::string& label) {
    changed(label, [](Window& window) { window.minimised = true; });
  }
  void set_pointer(std::optional<Pointer> pointer);

  Task<std::optional<size_t>> ask(Question question) override;
  Task<Result<std::vector<std::filesystem::path>>> ask(FileQuestion question) override;
  Task<std::string> clipboard_text() override;
  void set_clipboard_text(SecureString text) override;
  void set_clipboard_secret(SecureString text) override;
  void take_back_secret() override;
  Task<std::optional<Pointer>> pointer() override;
  Task<std::optional<std::string>> window_at(Point point, std::string except) override;
  Task<Result<void>> open_url(std::string url) override;
  Task<Result<void>> reveal(std::filesystem::path path) override;
  Task<std::vector<Monitor>> monitors() override;
  void quit(int code) override;

 private:
  void carry_out(WindowSpec spec) override;
  void carry_out(const std::string& label, WindowRequest request) override;
  void carry_out(const std::vector<std::string>& labels, Event event) override;
  void note(std::string line);

  std::mutex mutex_;
  std::vector<std::string> record_;
  std::string clipboard_;
  std::optional<Pointer> pointer_;
};

}  // namespace vostel::desk
