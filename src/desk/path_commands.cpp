#include "desk/path_commands.h"

#include "platform/folders.h"

namespace vostel::desk {
namespace {

using Paths = std::vector<std::string>;

/// Resolves "." and "..", and removes superfluous slashes.
std::string normalize(std::string path) {
  auto text = fs::path(path).lexically_normal().native();
  if (text.size() > 1 && text.ends_with('/')) text.pop_back();
  return text.empty() ? "." : text;
}

/// Appends each path to the former ones, even if it begins with a slash.
std::string join(Paths paths) {
  std::string joined;
  for (auto& path : paths)
    if (!path.empty()) joined += (joined.empty() ? "" : "/") + path;
  return normalize(joined);
}

/// Returns the absolute path that a shell reaches by changing to each of these in turn.
std::string resolve(Paths paths) {
  std::error_code ignored;
  auto resolved = fs::current_path(ignored);
  for (auto& path : paths) resolved /= path;
  return normalize(resolved);
}

std::string dirname(std::string path) {
  auto parent = fs::path(normalize(path)).parent_path().native();
  return parent.empty() ? "." : parent;
}

/// Returns the last part without `extension`, if it ends with that.
std::string basename(std::string path, std::optional<std::string> extension) {
  auto name = fs::path(normalize(path)).filename().native();
  if (extension && name.size() > extension->size() && name.ends_with(*extension))
    name.resize(name.size() - extension->size());
  return name;
}

/// Returns the extension without its dot. Hidden files such as ".profile" have none.
std::string extname(std::string path) {
  auto extension = fs::path(normalize(path)).extension().native();
  return extension.empty() ? extension : extension.substr(1);
}

bool is_absolute(std::string path) { return path.starts_with('/'); }

enum class Directory { home, documents, downloads, temp };
BOOST_DESCRIBE_ENUM(Directory, home, documents, downloads, temp)

std::string resolve_directory(Directory directory, std::optional<std::string> path) {
  auto folder = [&] {
    switch (directory) {
      case Directory::home:
        return platform::home_folder();
      case Directory::documents:
        return platform::documents_folder();
      case Directory::downloads:
        return platform::downloads_folder();
      case Directory::temp:
        break;
    }
    std::error_code ignored;
    return fs::temp_directory_path(ignored);
  }();
  return join({folder, path.value_or("")});
}

}  // namespace

void add_path_commands(bridge::Commands& commands) {
  using bridge::all_windows;
  commands.add("path.basename", all_windows, basename, {"path", "extension"});
  commands.add("path.dirname", all_windows, dirname, {"path"});
  commands.add("path.extname", all_windows, extname, {"path"});
  commands.add("path.is_absolute", all_windows, is_absolute, {"path"});
  commands.add("path.join", all_windows, join, {"paths"});
  commands.add("path.normalize", all_windows, normalize, {"path"});
  commands.add("path.resolve", all_windows, resolve, {"paths"});
  commands.add("path.resolve_directory", all_windows, resolve_directory, {"directory", "path"});
}

}  // namespace vostel::desk
