#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vostel::desk {

/// One file of the front end, as the build embeds it.
struct Asset {
  std::string_view path;    ///< begins with "/", like "/index.html"
  std::string_view brotli;  ///< the content as one complete Brotli stream
};

/// The front end's files. They stay compressed and are unpacked for each request; any thread may ask.
class Assets {
 public:
  struct File {
    std::string_view type;  ///< the content type
    std::string content;
  };

  explicit Assets(std::span<const Asset> table) : table_(table) {}

  /// The file behind the path of an address. A path that names no file is the address of a view inside the
  /// page: it gives `path.html`, `path/index.html` or, most often, the page itself.
  std::optional<File> serve(std::string_view path) const;

  /// One file by its exact path, unpacked.
  std::optional<std::string> lookup_asset(std::string_view path) const;

 private:
  std::span<const Asset> table_;
};

}  // namespace vostel::desk
