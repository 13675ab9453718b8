/*
 * Builds a label from os-release text: value_of() finds the value of a key, os_label_of() fills
 * gaps and evens out the version, and os_label() supplies the text from the first file that can be
 * read.
 */
#include "platform/os_label.h"

#include <regex>

#include "base/file.h"

namespace vostel::platform {
namespace {

std::string value_of(std::string_view os_release, std::string_view key) {
  for (size_t start = 0; start < os_release.size();) {
    // A last line without a newline ends with the text; start then lies beyond it and the loop
    // stops.
    size_t end = std::min(os_release.find('\n', start), os_release.size());
    auto line = os_release.substr(start, end - start);
    start = end + 1;
    // The = must follow at once, or a longer key that begins the same would match.
    if (!line.starts_with(key) || !line.substr(key.size()).starts_with('=')) continue;
    auto value = line.substr(key.size() + 1);
    if (value.size() >= 2 && (value[0] == '"' || value[0] == '\'') && value.back() == value[0])
      value = value.substr(1, value.size() - 2);
    return std::string(value);
  }
  return {};
}

}  // namespace

std::string os_label_of(std::string_view os_release) {
  std::string name = value_of(os_release, "NAME"), version = value_of(os_release, "VERSION_ID");
  if (name.empty()) name = "Linux";
  if (version.empty()) return name;

  // A numeric version is written as major.minor, with a third number only if it isn't zero.
  static const std::regex numeric(R"((\d+)(?:\.(\d+))?(?:\.(\d+))?)");
  // So 12 becomes 12.0, 22.04.0 becomes 22.04 and 9.3.1 stays. Other text, such as 12-beta, is
  // kept as it is.
  if (std::smatch part; std::regex_match(version, part, numeric)) {
    version = part.str(1) + "." + (part[2].matched ? part.str(2) : "0");
    if (part[3].matched && part.str(3).find_first_not_of('0') != std::string::npos)
      version += "." + part.str(3);
  }
  return name + " " + version;
}

Result<std::string> os_label() {
  for (auto path : {"/etc/os-release", "/usr/lib/os-release"})
    if (auto text = read_file(path, 64 * 1024)) return os_label_of(as_text(*text));
  return fail("Could not read the operating system");
}

}  // namespace vostel::platform
