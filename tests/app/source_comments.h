#pragma once

#include <map>
#include <string>
#include <vector>

namespace vostel::test {

/// The comments in the back end's source on what pages use. Each is written once, beside what it is about,
/// and the tests copy it to where pages are written. Relies on the format that clang-format gives the source.
///
/// Types have the names that boost::core::demangle() returns. All functions return lines, none if there is no
/// comment.
class SourceComments {
 public:
  using Lines = std::vector<std::string>;

  /// Reads all files in a folder.
  explicit SourceComments(const std::string& folder);

  Lines of_type(std::string_view type) const;
  Lines of_member(std::string_view type, std::string_view member) const;
  Lines of_enumerator(std::string_view type, size_t index) const;
  Lines of_command(std::string_view name) const;
  Lines of_event(std::string_view name) const;

 private:
  struct Place {
    const Lines* file;
    size_t line;
  };
  const Place* find_type(std::string_view type) const;

  std::vector<Lines> files_;
  std::map<std::string, Place, std::less<>> types_;  ///< by qualified name
  std::map<std::string, Place, std::less<>> commands_, events_;
};

}  // namespace vostel::test
