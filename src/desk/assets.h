#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vostel::desk {

/// A file of the front end that the build has embedded.
struct Asset {
  std::string_view path;    ///< begins with "/", like "/index.html"
  std::string_view brotli;  ///< the content as one complete Brotli stream
};

/// The front end's files. They are stored compressed, and decompressed for each request. May be used from any
/// thread.
class Assets {
 public:
  struct File {
    std::string_view type;  ///< the content type
    std::string content;
  };

  explicit Assets(std::span<const Asset> table) : table_(table) {}

  /// Returns the file for an address's path. A path that names no file is the address of a view inside a
  /// page: for it, returns `path.html`, `path/index.html` or, most often, the main page.
  std::optional<File> serve(std::string_view path) const;

  /// Returns a file by its exact path, decompressed.
  std::optional<std::string> lookup_asset(std::string_view path) const;

 private:
  std::span<const Asset> table_;
};

}  // namespace vostel::desk
