/*
 * Reads a configuration into a tree of lines, in which an Include line carries the lines of the
 * files it names. One Reader serves the whole run, and its recursive calls share the warnings and
 * what is left of the file and byte limits. A file that fails inside an include becomes a warning;
 * a failure of the outermost file makes read_config fail.
 */
#include "vault/openssh/config_file.h"

#include <fmt/format.h>
#include <glob.h>

#include <optional>

#include "base/text.h"
#include "vault/host_text.h"

namespace vostel::vault::openssh {
namespace {

// Counts the files of the whole configuration, since a file may include itself.
constexpr int max_files = 500;
// 4 MiB for all files together, as each read takes from what is left.
constexpr size_t max_bytes = 4 << 20;

// With "\r" among them, lines that end in "\r\n" are read like others.
constexpr std::string_view blanks = " \t\r\n\f";

std::string_view without_blanks(std::string_view text) {
  // In a text of blanks alone both searches return npos. The first is capped at the size, and in
  // the second npos + 1 wraps around to 0, so the result is empty.
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}

/// Splits the text after a keyword as `ssh` does: both kinds of quotes keep blanks together, a backslash
/// escapes a quote, a backslash or a blank, and a "#" at the beginning of a word starts a comment. Returns
/// nothing when a quote isn't closed.
std::optional<std::vector<std::string>> split_words(std::string_view text) {
  std::vector<std::string> words;
  for (size_t at = 0; (at = text.find_first_not_of(" \t", at)) != text.npos && text[at] != '#';) {
    auto& word = words.emplace_back();
    char quote = 0;
    for (; at < text.size(); ++at) {
      char c = text[at], next = at + 1 < text.size() ? text[at + 1] : '\0';
      bool escapes = next == '\'' || next == '"' || next == '\\' || (!quote && next == ' ');
      if (c == '\\' && escapes)
        word += text[++at];
      else if (quote ? c == quote : c == '\'' || c == '"')
        quote = quote ? 0 : c;
      else if (!quote && (c == ' ' || c == '\t'))
        break;
      else
        word += c;
    }
    if (quote) return std::nullopt;
  }
  return words;
}

/// Returns the files that a word of an Include line matches, sorted by name.
std::vector<fs::path> named_files(const std::string& word, const fs::path& home) {
  fs::path pattern = word;
  if (word.starts_with("~/"))
    pattern = home / word.substr(2);
  else if (pattern.is_relative())
    pattern = home / ".ssh" / word;
  glob_t found;
  std::vector<fs::path> files;
  // Without a match glob returns an error code, so an Include of a missing file yields no files
  // and no warning.
  if (glob(pattern.c_str(), 0, nullptr, &found) == 0) {
    files.assign(found.gl_pathv, found.gl_pathv + found.gl_pathc);
    globfree(&found);
  }
  return files;
}

class Reader {
 public:
  explicit Reader(const fs::path& home) : home_(home) {}

  Result<ConfigLines, FileError> read(const fs::path& file) {
    if (files_left_ == 0) return std::unexpected(FileError{FileError::Kind::other, "Too many files"});
    // Counted before the read, so files that can't be read use up the limit as well.
    --files_left_;
    auto content = TRY(read_file(file, bytes_left_));
    bytes_left_ -= content.size();
    ConfigLines lines;
    auto all = valid_text(std::string(as_text(content)));
    std::string_view rest = all;
    for (size_t number = 1; !rest.empty(); ++number) {
      auto text = rest.substr(0, rest.find('\n'));
      // The last line may have no line break, so the step past it is capped at what remains.
      rest.remove_prefix(std::min(text.size() + 1, rest.size()));
      text = without_blanks(text);
      if (text.empty() || text.starts_with('#')) continue;
      if (auto line = parse(text)) {
        if (line->keyword == "include") include(*line);
        lines.push_back(std::move(*line));
      } else {
        warnings.push_back(fmt::format("{}, line {}, could not be read: {}", file.string(), number, text));
      }
    }
    return lines;
  }

  std::vector<std::string> warnings;

 private:
  static std::optional<ConfigLine> parse(std::string_view text) {
    auto name = text.substr(0, text.find_first_of(" \t="));
    auto rest = without_blanks(text.substr(name.size()));
    // Skips one "=" between keyword and value: "Port 22", "Port=22" and "Port = 22" all give the
    // word "22".
    if (rest.starts_with('=')) rest = without_blanks(rest.substr(1));
    auto words = split_words(rest);
    // A keyword without a value is refused like an unclosed quote, and read turns both into a
    // warning.
    if (!words || words->empty()) return std::nullopt;
    return ConfigLine{std::string(text), std::string(name), normalized(name), std::move(*words), {}};
  }

  void include(ConfigLine& line) {
    for (auto& word : line.words) {
      for (auto& file : named_files(word, home_)) {
        if (auto lines = read(file))
          line.files.push_back(std::move(*lines));
        else
          warnings.push_back(fmt::format("{} could not be read: {}", file.string(), lines.error().reason));
      }
    }
  }

  fs::path home_;
  int files_left_ = max_files;
  size_t bytes_left_ = max_bytes;
};

}  // namespace

Result<ConfigFile> read_config(const fs::path& file, const fs::path& home) {
  Reader reader(home);
  auto lines = reader.read(file);
  if (!lines) return fail(fmt::format("{} could not be read: {}", file.string(), lines.error().reason));
  return ConfigFile{std::move(*lines), std::move(reader.warnings)};
}

}  // namespace vostel::vault::openssh
