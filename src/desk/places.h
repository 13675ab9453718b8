#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/file.h"
#include "record/record.h"

namespace vostel::desk {

/// The name of the file with the places, in the data folder.
inline constexpr std::string_view places_file = ".window-state.json";

/// The last position and size of a window. For a maximized or fullscreen window, those that it had before.
struct WindowPlace {
  int x = 0, y = 0;
  int width = 0, height = 0;
  bool maximised = false;
  bool fullscreen = false;
};
BOOST_DESCRIBE_STRUCT(WindowPlace, (), (x, y, width, height, maximised, fullscreen))

/// The places of windows by their labels, stored in a file between runs.
class Places {
 public:
  /// A file that can't be used counts as empty, with a warning.
  explicit Places(fs::path file);

  std::optional<WindowPlace> find(const std::string& label) const;
  WindowPlace& operator[](const std::string& label) { return places_[label]; }
  void save() const;

 private:
  fs::path file_;
  std::map<std::string, WindowPlace> places_;
};

}  // namespace vostel::desk
