/*
 * Finds comments in C++ source by comparing text, without parsing the language. The constructor
 * reads the files and then notes in which lines types, commands and events are declared. The
 * lookups go from a name to such a place, and comment_on() collects the comment around it. Places
 * point into files_, so that list must be complete before the first place is made and must not
 * change afterwards.
 */
#include "source_comments.h"

#include <filesystem>
#include <ranges>
#include <set>

#include "base/file.h"
#include "base/text.h"
#include "support/must.h"

namespace vostel::test {
namespace {

using Lines = SourceComments::Lines;

constexpr std::string_view after_code = "///<";

// `int a;  ///< x` gives `int a;`, and a line with nothing but a comment gives an empty text.
std::string_view code_of(std::string_view line) { return trimmed(line.substr(0, line.find("//"))); }

// The cast is needed because isalnum() is undefined for negative values, which a plain char may
// have.
bool is_word(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

// `Result<Login> log_in` gives `log_in`. The result is empty if the text ends with something other
// than a word.
std::string_view last_word(std::string_view text) {
  size_t begin = text.size();
  while (begin > 0 && is_word(text[begin - 1])) --begin;
  return text.substr(begin);
}

/// Returns the comment on a declaration: the lines above it, and what follows its code. `end` is what the
/// code of a declaration ends with.
Lines comment_on(const Lines& file, size_t line, std::string_view end) {
  // Blank lines and lines with only a comment count as ends, too, so a search upwards can't run
  // into the declaration before them.
  auto is_end = [&](size_t at) {
    auto code = code_of(file[at]);
    return code.empty() || end.contains(code.back());
  };
  // `line` may be in the middle of a declaration that spans several lines, so this goes back to
  // its first.
  auto first = line;
  while (first > 0 && !is_end(first - 1)) --first;
  // The space after the slashes matters: it leaves out `///<` lines, which belong to the
  // declaration before. A bare `///` also stops the search, so the paragraph next to the
  // declaration is what counts.
  auto above = first;
  while (above > 0 && trimmed(file[above - 1]).starts_with("/// ")) --above;

  Lines comment;
  for (; above < first; ++above) comment.emplace_back(trimmed(trimmed(file[above]).substr(3)));
  auto add = [&](std::string_view text) {
    if (auto at = text.find(after_code); at != text.npos)
      comment.emplace_back(trimmed(text.substr(at + after_code.size())));
  };
  while (!is_end(line)) add(file[line++]);
  // The loop stops before the line that ends the declaration, so that line is added here. Lines
  // below it that begin with `///<` continue its comment.
  add(file[line++]);
  while (line < file.size() && trimmed(file[line]).starts_with(after_code)) add(file[line++]);
  return comment;
}

/// Whether the code declares a member with this name, alone or as one of several.
bool declares(std::string_view code, std::string_view name) {
  // Tries each occurrence, since the name may first appear within another. In `size_t index, in;`
  // the search for `in` first meets `index`, which is followed by `dex`, and then the member.
  for (size_t at = code.find(name); at != code.npos; at = code.find(name, at + 1)) {
    auto after = code.substr(at + name.size());
    if (after.starts_with('_')) after.remove_prefix(1);  // the name is a keyword of C++
    bool begins = at == 0 || code[at - 1] == ' ';
    if (begins && (after.starts_with(';') || after.starts_with(',') || after.starts_with(" = "))) return true;
  }
  return false;
}

/// The line in which the block that begins in `line` ends.
size_t end_of_block(const Lines& file, size_t line) {
  // Relies on the closing brace standing in the same column as the beginning of the block. A blank
  // line has no such column and gives npos, so it can't match, and the index after it stays within
  // the line.
  auto indent = file[line].find_first_not_of(' ');
  if (code_of(file[line]).ends_with(';')) return line;
  while (++line < file.size())
    if (file[line].find_first_not_of(' ') == indent && file[line][indent] == '}') break;
  return line;
}

}  // namespace

SourceComments::SourceComments(const std::string& folder) {
  std::set<std::string> paths;  // sorted, so that each run finds the same
  for (auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.path().extension() == ".h" || entry.path().extension() == ".cpp") paths.insert(entry.path());
  for (auto& path : paths) {
    auto text = must(read_file(path));
    auto& file = files_.emplace_back();
    for (auto line : std::views::split(as_text(text), '\n')) file.emplace_back(std::string_view(line));
  }

  // Needs a second pass: while files_ grew, its elements could still move, which would have broken
  // the pointers in the places.
  for (auto& file : files_) {
    std::string scope;
    // Kept for one file at a time, so a command finds its function only if that is defined above
    // it in the same file.
    std::map<std::string, size_t, std::less<>> functions;
    bool in_event = false;
    for (size_t i = 0; i < file.size(); ++i) {
      std::string_view line = file[i];
      // `namespace vostel::bridge {` gives `vostel::bridge`. An anonymous namespace leaves the
      // scope as it is, which is why find_type() removes it from the names it gets.
      if (line.starts_with("namespace vostel")) scope = line.substr(10, line.find(' ', 10) - 10);

      auto code = trimmed(line);
      // Only types that begin in the first column are noted, not nested ones, and the brace leaves
      // out forward declarations.
      for (std::string_view keyword : {"struct ", "class ", "enum class "})
        if (line.starts_with(keyword) && code.contains('{')) {
          auto name = line.substr(keyword.size());
          name = name.substr(0, std::ranges::find_if_not(name, is_word) - name.begin());
          types_.emplace(scope + "::" + std::string(name), Place{&file, i});
        }

      if (auto name = last_word(line.substr(0, line.find('('))); !line.starts_with(' ') && line.contains('('))
        functions.emplace(name, i);

      auto text_at = line.find("(\"");
      if (text_at == line.npos) continue;
      auto text = line.substr(text_at + 2, line.find('"', text_at + 2) - text_at - 2);
      // A list of events begins in a line with `EventOf<` and goes on to the line that ends with a
      // semicolon, so the lines between count as events, too.
      in_event |= line.contains("EventOf<");
      if (in_event) events_.emplace(text, Place{&file, i});
      if (code.ends_with(';')) in_event = false;

      // A command: `add("name", windows, function, …)`, which may continue in the next line.
      if (last_word(line.substr(0, text_at)) != "add") continue;
      auto call = std::string(line.substr(text_at)) + (i + 1 < file.size() ? file[i + 1] : "");
      // Tries the two arguments after the name. For `("who", all_windows, who);` the first isn't a
      // known function, and the second, cut at the parenthesis, is `who`. The place noted is that
      // of the function, so its comment becomes the command's.
      for (auto part : std::views::split(call, ',') | std::views::drop(1) | std::views::take(2)) {
        auto argument = trimmed(std::string_view(part));
        auto function = functions.find(last_word(argument.substr(0, argument.find_first_of("<)"))));
        if (function != functions.end()) commands_.emplace(text, Place{&file, function->second});
      }
    }
  }
}

const SourceComments::Place* SourceComments::find_type(std::string_view type) const {
  std::string name(type);
  constexpr std::string_view anonymous = "(anonymous namespace)::";
  for (size_t at; (at = name.find(anonymous)) != name.npos;) name.erase(at, anonymous.size());
  auto found = types_.find(name);
  return found == types_.end() ? nullptr : &found->second;
}

Lines SourceComments::of_type(std::string_view type) const {
  auto* place = find_type(type);
  return place ? comment_on(*place->file, place->line, ";{}") : Lines();
}

Lines SourceComments::of_member(std::string_view type, std::string_view member) const {
  auto* place = find_type(type);
  if (!place) return {};
  auto& file = *place->file;
  // The end is included, so that a type written in a single line, which is its own end, is
  // searched as well.
  for (size_t i = place->line, end = end_of_block(file, i); i <= end; ++i)
    if (declares(code_of(file[i]), member)) return comment_on(file, i, ";{}");

  // It may be inherited.
  std::string_view head = file[place->line];
  auto bases = head.find(" : ");
  if (bases == head.npos) return {};
  for (auto part : std::views::split(head.substr(bases + 3), ',')) {
    auto base = trimmed(std::string_view(part));
    // Drops `public` and any namespace: `test::TerminalPage` becomes `TerminalPage`. Types of that
    // name in all namespaces are therefore tried, and the first comment found is used.
    base = last_word(base.substr(0, base.find(" {")));
    for (auto& [name, definition] : types_)
      if (name.ends_with("::" + std::string(base)))
        if (auto comment = of_member(name, member); !comment.empty()) return comment;
  }
  return {};
}

// Expects one enumerator per line, directly below the line of the type: index 2 is three lines
// below it. An enumeration written in a single line has no comments.
Lines SourceComments::of_enumerator(std::string_view type, size_t index) const {
  auto* place = find_type(type);
  if (!place || code_of((*place->file)[place->line]).ends_with(';')) return {};
  return comment_on(*place->file, place->line + 1 + index, ",{}");
}

Lines SourceComments::of_command(std::string_view name) const {
  auto found = commands_.find(name);
  return found == commands_.end() ? Lines() : comment_on(*found->second.file, found->second.line, ";{}");
}

// Events are entries of a list, so a comma ends them, unlike commands.
Lines SourceComments::of_event(std::string_view name) const {
  auto found = events_.find(name);
  return found == events_.end() ? Lines() : comment_on(*found->second.file, found->second.line, ",;");
}

}  // namespace vostel::test
