/*
 * Resolves the settings of one host from the blocks of a configuration, and parses the small texts
 * in them: ports, addresses, tokens and Match criteria. The constructor walks through the blocks
 * in order and collects the lines of those whose conditions hold. Getters take the first line with
 * a keyword, so earlier blocks win over later ones. Conditions are evaluated with the lines
 * collected so far, which makes the order of the blocks part of the result. If a final pass is
 * needed, the blocks are walked again with the host name fixed, and new lines go behind the old
 * ones.
 */
#include "vault/openssh/resolved_host.h"

#include <fmt/format.h>

#include <charconv>

#include "vault/host_text.h"

namespace vostel::vault::openssh {
namespace {

/// A jump host's name may repeat the name of the host before it, again and again.
constexpr size_t longest_expanded = 4096;

/// `*` stands for any characters, `?` for one.
bool matches(std::string_view text, std::string_view pattern) {
  // `star` is the position of the last star and `tried` the place in the text up to which it
  // matches. For "web12" and "w*2", the star first matches nothing, then "e", "eb" and "eb1",
  // until "2" fits. Going back to the last star is enough, so no recursion is needed.
  size_t at = 0, in_pattern = 0, star = pattern.npos, tried = 0;
  while (at < text.size()) {
    if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
      star = in_pattern++;
      tried = at;
    } else if (in_pattern < pattern.size() &&
               (pattern[in_pattern] == '?' || pattern[in_pattern] == text[at])) {
      ++in_pattern, ++at;
    } else if (star != pattern.npos) {  // the last star matches one more character
      in_pattern = star + 1;
      at = ++tried;
    } else {
      return false;
    }
  }
  // The text is used up, so whatever is left of the pattern may only be stars: "web*" matches
  // "web".
  return pattern.find_first_not_of('*', in_pattern) == pattern.npos;
}

/// Whether one of the patterns matches, and none of the negated ones (with a "!").
template <class Patterns>
bool matches_any(std::string_view text, const Patterns& patterns) {
  bool found = false;
  for (std::string_view pattern : patterns) {
    bool negated = pattern.starts_with('!');
    if (!matches(text, pattern.substr(negated))) continue;
    // A negated match decides at once, wherever it stands: "* !db" holds for "web" but not for
    // "db". Negated patterns alone never make the result true.
    if (negated) return false;
    found = true;
  }
  return found;
}

// Empty parts are kept: "a,,b" gives three, and an empty text gives one. The parts are views, so
// the text must outlive them.
std::vector<std::string_view> split_at_commas(std::string_view text) {
  std::vector<std::string_view> parts;
  for (;;) {
    parts.push_back(text.substr(0, text.find(',')));
    if (parts.back().size() == text.size()) return parts;
    text.remove_prefix(parts.back().size() + 1);
  }
}

bool names_final_pass(const ConfigLine* condition) {
  return condition && condition->keyword == "match" &&
         std::ranges::count(criteria_of(*condition), "final", &Criterion::name) > 0;
}

}  // namespace

bool Criterion::is_known() const {
  constexpr std::string_view known[] = {"all",          "final", "canonical", "host",
                                        "originalhost", "user",  "localuser"};
  return std::ranges::find(known, name) != std::end(known);
}

std::vector<Criterion> criteria_of(const ConfigLine& match) {
  std::vector<Criterion> criteria;
  for (auto word = match.words.begin(); word != match.words.end(); ++word) {
    std::string_view text = *word;
    bool negated = text.starts_with('!');
    text.remove_prefix(negated);
    size_t equals = text.find('=');
    auto& criterion = criteria.emplace_back(Criterion{normalized(text.substr(0, equals)), negated, {}});
    // These criteria take no value. Without this check, "final host web" would lose "host" as the
    // patterns of "final".
    bool is_alone = criterion.name == "all" || criterion.name == "final" || criterion.name == "canonical";
    if (equals != text.npos)
      criterion.patterns = text.substr(equals + 1);
    else if (!is_alone && word + 1 != match.words.end())
      criterion.patterns = *++word;
  }
  return criteria;
}

std::optional<uint16_t> parse_port(std::string_view text) {
  uint16_t port = 0;
  // The whole text must be a number, so "22x" and "+22" are refused, and "70000" overflows.
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  if (error != std::errc() || end != text.data() + text.size() || port == 0) return std::nullopt;
  return port;
}

std::optional<Destination> parse_address(std::string_view text) {
  Destination address;
  // For "[::1]:22", `end` is 4, the host is "::1" and ":22" remains. "web:22" leaves ":22" as
  // well. "::1" without brackets is refused, since its first colon would begin the port.
  size_t end = text.starts_with('[') ? text.find(']') : text.find(':');
  bool brackets = text.starts_with('[');
  if (brackets && end == text.npos) return std::nullopt;
  address.host = text.substr(brackets, end - brackets);
  if (end != text.npos) text.remove_prefix(end + brackets);
  if (end != text.npos && !text.empty()) {
    address.port = parse_port(text.substr(1));
    if (text[0] != ':' || !address.port) return std::nullopt;
  }
  if (address.host.empty()) return std::nullopt;
  return address;
}

std::optional<Destination> Destination::parse(std::string_view text) {
  if (text.starts_with("ssh://")) text.remove_prefix(6);
  // The last "@" separates, so a user name may itself contain one.
  size_t at = text.rfind('@');
  auto destination = parse_address(at == text.npos ? text : text.substr(at + 1));
  if (destination && at != text.npos) destination->user = text.substr(0, at);
  return destination;
}

std::optional<std::string> expand(std::string_view text,
                                  std::initializer_list<std::pair<char, std::string_view>> tokens) {
  std::string expanded;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '%') {
      expanded += text[at];
      continue;
    }
    // A "%" at the end gives a zero character, which fails like an unknown token.
    char name = ++at < text.size() ? text[at] : '\0';
    auto token = std::ranges::find(tokens, name, &std::pair<char, std::string_view>::first);
    if (name != '%' && token == tokens.end()) return std::nullopt;
    expanded += name == '%' ? "%" : token->second;
    if (expanded.size() > longest_expanded) return std::nullopt;
  }
  return expanded;
}

ResolvedHost::ResolvedHost(const ConfigBlocks& config, Destination destination, std::string local_user)
    : destination_(std::move(destination)), local_user_(std::move(local_user)), target_(destination_.host) {
  apply(config);
  // "Match final" applies the whole configuration again, with the host name that the first pass found.
  auto condition = [&](size_t at) { return config[at].condition; };
  if (std::ranges::none_of(config.that_may_hold_for(target_), names_final_pass, condition)) return;
  auto name = hostname();
  if (!name) return;
  // Setting `hostname_` makes "final" and "canonical" hold from here on, and Host lines are now
  // compared with the resolved name.
  hostname_ = target_ = *name;
  apply(config);
}

void ResolvedHost::apply(const ConfigBlocks& config) {
  std::set<size_t> holding;
  for (size_t at : config.that_may_hold_for(target_)) {
    auto& [condition, within, lines] = config[at];
    // A block within another one holds only if the outer one held in the same pass, so outer
    // blocks must come first.
    if ((within && !holding.contains(*within)) || (condition && !holds(*condition))) continue;
    // This comes before the check for the first pass: blocks inside this one look it up in the
    // second pass, too.
    holding.insert(at);
    if (condition) conditions_.insert(condition);
    if (!applied_.insert(at).second) continue;  // by the first pass
    for (auto& line : lines) lines_.push_back(&line);
  }
}

bool ResolvedHost::holds(const ConfigLine& condition) const {
  if (condition.keyword == "host") return matches_any(target_, condition.words);
  return std::ranges::all_of(criteria_of(condition), [&](auto& criterion) { return holds(criterion); });
}

bool ResolvedHost::holds(const Criterion& criterion) const {
  auto& [name, negated, patterns] = criterion;
  if (!criterion.is_known()) return false;
  if (name == "all") return true;
  if (name == "final" || name == "canonical") return hostname_.has_value() != negated;
  bool found;
  if (name == "user")
    found = matches_any(user(), split_at_commas(patterns));
  else if (name == "localuser")
    found = matches_any(local_user_, split_at_commas(patterns));
  else
    found = matches_any(name == "host" ? hostname().value_or(target_) : normalized(destination_.host),
                        split_at_commas(normalized(patterns)));
  return found != negated;
}

const ConfigLine* ResolvedHost::first(std::string_view keyword) const {
  auto found = std::ranges::find(lines_, keyword, &ConfigLine::keyword);
  return found == lines_.end() ? nullptr : *found;
}

std::string ResolvedHost::user() const {
  // What the destination itself says wins over the configuration.
  if (destination_.user) return *destination_.user;
  auto* line = first("user");
  return line ? line->words[0] : local_user_;
}

Result<uint16_t> ResolvedHost::port() const {
  if (destination_.port) return *destination_.port;
  auto* line = first("port");
  if (!line) return 22;
  if (auto port = parse_port(line->words[0])) return *port;
  return fail("Its port is not valid: " + line->words[0]);
}

Result<std::string> ResolvedHost::hostname() const {
  // From the final pass on, the name is fixed, and HostName lines that it adds change nothing.
  if (hostname_) return *hostname_;
  auto* line = first("hostname");
  if (!line) return normalized(destination_.host);
  // %h is the name as given, not the result of this method: "%h.lan" for "web" gives "web.lan".
  if (auto name = openssh::expand(line->words[0], {{'h', destination_.host}})) return normalized(*name);
  return fail("Its address is not valid: " + line->words[0]);
}

std::optional<std::string> ResolvedHost::expand(std::string_view text) const {
  // An invalid address or port is replaced by the given name or 22, so that only the text itself
  // can make this fail.
  auto name = hostname().value_or(destination_.host), port_text = std::to_string(port().value_or(22));
  return openssh::expand(text, {{'h', name}, {'n', destination_.host}, {'p', port_text}, {'r', user()}});
}

}  // namespace vostel::vault::openssh
