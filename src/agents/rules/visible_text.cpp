#include "agents/rules/visible_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "agents/rules/characters.h"

namespace vostel::agents {
namespace {

constexpr size_t most_marks = 3;        ///< per letter; no language uses more
constexpr size_t most_named_apart = 3;  ///< consecutive hidden characters that are named one by one
constexpr size_t widest_gap = 32;       ///< columns between two words; wide enough for tables
constexpr size_t tab_width = 8;

std::string code_point(char32_t character) {
  return fmt::format("U+{:04X}", static_cast<uint32_t>(character));
}

/// Replaces long stacks of combining marks, which would cover the lines around them, by their number.
std::string without_towers(std::string_view text) {
  std::string shown;
  std::string marks;
  size_t count = 0;
  auto end_run = [&] {
    shown += count > most_marks ? fmt::format("⟨{} combining marks⟩", count) : marks;
    marks.clear();
    count = 0;
  };
  for (auto [code, bytes] : characters(text)) {
    if (is_combining_mark(code) && !is_invisible(code)) {
      marks += bytes;
      ++count;
    } else {
      end_run();
      shown += bytes;
    }
  }
  end_run();
  return shown;
}

/// Consecutive characters that would be invisible.
class HiddenRun {
 public:
  void add(char32_t character) { characters_ += character; }

  void end(std::string& shown) {
    auto same = [&](char32_t character) { return character == characters_[0]; };
    if (characters_.size() <= most_named_apart) {
      for (char32_t character : characters_) shown += "⟨" + code_point(character) + "⟩";
    } else if (std::ranges::all_of(characters_, same)) {
      shown += fmt::format("⟨{} ×{}⟩", code_point(characters_[0]), characters_.size());
    } else {
      shown += fmt::format("⟨{} invisible characters⟩", characters_.size());
    }
    characters_.clear();
  }

 private:
  std::u32string characters_;
};

/// Replaces very wide gaps, which would push the text after them out of sight, by their width. Indentation is
/// kept.
std::string without_gaps(std::string_view text) {
  constexpr std::string_view blanks = " \t";
  std::string shown;
  for (size_t at = 0; at < text.size();) {
    size_t word = std::min(text.find_first_not_of(blanks, at), text.size());
    auto gap = text.substr(at, word - at);
    size_t width = gap.size() + (tab_width - 1) * static_cast<size_t>(std::ranges::count(gap, '\t'));
    bool indents = at == 0 || text[at - 1] == '\n';
    if (width > widest_gap && !indents) {
      HiddenRun run;
      for (char blank : gap) run.add(static_cast<char32_t>(blank));
      run.end(shown);
    } else {
      shown += gap;
    }
    at = std::min(text.find_first_of(blanks, word), text.size());
    shown += text.substr(word, at - word);
  }
  return shown;
}

std::string visible_line(std::string_view line) {
  std::string shown;
  HiddenRun hidden;
  for (auto [code, bytes] : characters(line)) {
    if (is_invisible(code) || (is_control(code) && code != '\t')) {
      hidden.add(code);
    } else {
      hidden.end(shown);
      shown += bytes;
    }
  }
  hidden.end(shown);
  return shown;
}

/// Returns the usual symbol of a key, or an empty text if the character isn't one.
std::string key_sign(char32_t character) {
  switch (character) {
    case '\t':
      return "⇥";
    case '\r':
      return "⏎";
    case 0x1B:
      return "^[";
    case 0x7F:
      return "⌫";
  }
  if (character < 0x20) return {'^', static_cast<char>(character + 0x40)};
  if (is_control(character)) return "⟨" + code_point(character) + "⟩";
  return {};
}

}  // namespace

std::string visible_text(std::string_view text) {
  auto plain = without_towers(text);
  std::vector<std::string> lines;
  size_t blank = 0;
  auto end_blank = [&] {
    if (blank == 1) lines.emplace_back();
    if (blank > 1) lines.push_back(fmt::format("⟨{} blank lines⟩", blank));
    blank = 0;
  };
  for (auto part : std::views::split(plain, '\n')) {
    auto line = visible_line(std::string_view(part));
    if (line.find_first_not_of(" \t") == line.npos) {
      ++blank;
      continue;
    }
    end_blank();
    lines.push_back(std::move(line));
  }
  end_blank();
  return without_gaps(fmt::format("{}", fmt::join(lines, "\n")));
}

VisibleInput visible_input(std::string_view input) {
  constexpr char key_begins = '\0';  // the text itself contains no control characters by then
  auto plain = without_towers(input);
  std::string shown;
  HiddenRun hidden;
  for (auto [code, bytes] : characters(plain)) {
    if (is_invisible(code)) {
      hidden.add(code);
      continue;
    }
    hidden.end(shown);
    auto sign = key_sign(code);
    if (!sign.empty() && code < 0x80) shown += key_begins;
    shown += sign.empty() ? bytes : sign;
  }
  hidden.end(shown);

  shown = without_gaps(shown);
  VisibleInput visible;
  uint32_t at = 0;
  for (auto [code, bytes] : characters(shown)) {
    if (code == key_begins) {
      visible.keys.push_back(at);
      continue;
    }
    visible.text += bytes;
    at += code > 0xFFFF ? 2 : 1;
  }
  return visible;
}

}  // namespace vostel::agents
