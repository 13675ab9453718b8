#include "vault/openssh/scan.h"

#include <fmt/format.h>

#include <deque>
#include <map>
#include <set>

#include "base/text.h"
#include "vault/host_text.h"
#include "vault/openssh/identity_file.h"
#include "vault/openssh/resolved_host.h"

namespace vostel::vault::openssh {
namespace {

constexpr size_t max_hosts = 10'000;
/// Limits chains of jump hosts: with tokens, each jump host can name a new one, without end.
constexpr int max_jumps = 10;
constexpr size_t max_known_hosts = 16 << 20;

/// The keywords that decide where a host of the vault leads, how it signs in, and what it forwards.
constexpr std::string_view taken_over[] = {
    "hostname",  "user",         "port",         "identityfile",
    "proxyjump", "proxycommand", "localforward", "canonicalizehostname",
};

/// Keywords for what vostel does in its own way for all hosts: asking, signing in, trusting host keys,
/// sharing and monitoring connections. They aren't reported as left out.
constexpr std::string_view meaningless_here[] = {
    "addkeystoagent",
    "batchmode",
    "canonicaldomains",
    "canonicalizefallbacklocal",
    "canonicalizemaxdots",
    "canonicalizepermittedcnames",
    "checkhostip",
    "compression",
    "connectionattempts",
    "connecttimeout",
    "controlmaster",
    "controlpath",
    "controlpersist",
    "enableescapecommandline",
    "escapechar",
    "fingerprinthash",
    "forwardx11timeout",
    "forwardx11trusted",
    "globalknownhostsfile",
    "gssapiauthentication",
    "gssapidelegatecredentials",
    "hashknownhosts",
    "identitiesonly",
    "ignoreunknown",
    "include",
    "kbdinteractiveauthentication",
    "loglevel",
    "logverbose",
    "nohostauthenticationforlocalhost",
    "numberofpasswordprompts",
    "passwordauthentication",
    "preferredauthentications",
    "pubkeyauthentication",
    "serveralivecountmax",
    "serveraliveinterval",
    "stricthostkeychecking",
    "syslogfacility",
    "tcpkeepalive",
    "updatehostkeys",
    "usekeychain",
    "userknownhostsfile",
    "visualhostkey",
};

template <class Texts>
bool contains(const Texts& texts, std::string_view text) {
  return std::ranges::find(texts, text) != std::end(texts);
}

bool is_off(const ConfigLine* line) {
  return line && contains(std::array{"no", "false"}, normalized(line->words[0]));
}

/// Reads a LocalForward that listens on this computer only. Returns nothing for other kinds.
std::optional<ForwardSpec> read_forward(const std::vector<std::string>& words) {
  if (words.size() != 2) return {};
  auto from = parse_address(words[0]);
  if (auto port = parse_port(words[0])) from = Destination{.host = "localhost", .port = port};
  auto to = parse_address(words[1]);
  if (!from || !from->port || !to || !to->port) return {};
  if (!contains(std::array{"localhost", "127.0.0.1", "::1"}, from->host)) return {};
  ForwardSpec forward{.id = fmt::format("port-{}", *from->port),
                      .localPort = *from->port,
                      .targetHost = to->host,
                      .targetPort = *to->port};
  if (!validate_forward(forward)) return {};
  return forward;
}

/// Returns why the block below a Match line can never apply in vostel, or nothing if it can.
std::optional<std::string> why_never(const ConfigLine& match) {
  auto criteria = criteria_of(match);
  if (std::ranges::count(criteria, "exec", &Criterion::name))
    return "vostel does not run programs from the configuration, so this section was skipped.";
  if (std::ranges::all_of(criteria, &Criterion::is_known)) return {};
  return "vostel does not support this condition, so this section was skipped.";
}

/// Returns "gate" for the command `ssh -W %h:%p gate`, which does the same as "ProxyJump gate". Returns
/// nothing if the command does anything else.
std::optional<std::string> read_forwarding_command(const std::vector<std::string>& words) {
  if (fs::path(words[0]).filename() != "ssh") return {};
  std::string gate, user;
  std::optional<uint16_t> port;
  bool forwards = false;
  for (size_t at = 1; at < words.size(); ++at) {
    std::string_view word = words[at];
    if (word == "2>/dev/null") continue;
    if (!word.starts_with('-')) {
      if (!std::exchange(gate, word).empty()) return {};
      continue;
    }
    // Options that don't matter here may share a word with one that has a value.
    word.remove_prefix(std::min(word.find_first_not_of("46aCkqTvx", 1), word.size()));
    if (word.empty()) continue;
    auto value = word.substr(1);
    if (value.empty() && ++at < words.size()) value = words[at];
    bool fits = false;
    if (word[0] == 'W')
      fits = forwards = value == "%h:%p" || value == "[%h]:%p";
    else if (word[0] == 'l')
      fits = !(user = value).empty();
    else if (word[0] == 'p')
      fits = (port = parse_port(value)).has_value();
    else if (word[0] == 'o')
      fits = contains(meaningless_here, normalized(value.substr(0, value.find_first_of("= "))));
    if (!fits) return {};
  }
  if (!forwards || gate.empty()) return {};
  if (port) gate = address_text(gate, *port);
  return user.empty() || gate.contains('@') ? gate : user + "@" + gate;
}

/// Returns the name with a domain that `ssh` looks for first, if the configuration makes it do that. Names
/// with a dot are seldom completed.
std::optional<std::string> canonical_name(const ScannedHost& host, const ResolvedHost& resolved) {
  auto* line = resolved.first("canonicalizehostname");
  auto* domains = resolved.first("canonicaldomains");
  if (!line || is_off(line) || !domains || host.hostname.find_first_of(".:") != host.hostname.npos) return {};
  if (!host.jumpHosts.empty() && normalized(line->words[0]) != "always") return {};
  return host.hostname + "." + domains->words[0];
}

/// Says what happens without the host keys that `ssh` knows.
std::optional<std::string> about_host_keys(const fs::path& home, const fs::path& system) {
  std::string keys;
  for (auto& file : {home / ".ssh/known_hosts", system / "ssh_known_hosts"})
    if (auto content = read_file(file, max_known_hosts)) keys += as_text(*content);
  if (keys.empty()) return {};
  return fmt::format("Known host keys: vostel asks about the key of each host when it first connects{}.",
                     keys.contains("@revoked") ? ", also if that key is revoked" : "");
}

class Scan {
 public:
  Scan(const ConfigLines& config, const ConfigLines& system, const fs::path& home,
       const std::string& local_user)
      : config_(config), system_(system), home_(home), local_user_(local_user) {}

  void run(ConfigScan& result) {
    find_names(config_, result);
    for (; !waiting_.empty(); waiting_.pop_front()) {
      auto& named = waiting_.front();
      if (auto host = read_host(named))
        result.hosts.push_back(std::move(*host));
      else
        result.skipped.push_back({named.name, host.error().text});
    }
    for (auto* line : patterns_)
      if (!applied_.contains(line)) result.patterns.push_back(line->text);
    if (names_.size() == max_hosts)
      result.warnings.push_back(fmt::format("Only the first {} hosts are shown.", max_hosts));
    if (!canonicalized_.empty()) result.warnings.push_back(canonicalized_);
    if (!system_settings_.empty())
      result.warnings.push_back(
          fmt::format("Settings in /etc/ssh/ssh_config, which \"ssh\" also uses for these hosts: {}.",
                      fmt::join(system_settings_, ", ")));
    skip_unreachable(result);
    list_keys(result);
  }

 private:
  struct Named {
    std::string name;
    Destination destination;
    int jumps = 0;  ///< how many jump hosts without a Host line led to it
  };

  void find_names(const ConfigLines& lines, ConfigScan& result) {
    for (auto& line : lines) {
      if (line.keyword == "host") {
        for (auto& word : line.words)
          if (is_plain_name(word)) add({word, {.host = word}});
        if (!std::ranges::all_of(line.words, is_plain_name)) patterns_.push_back(&line);
      } else if (line.keyword == "match") {
        if (auto why = why_never(line)) result.matches.push_back({line.text, std::move(*why)});
      }
      for (auto& file : line.files) find_names(file, result);
    }
  }

  /// Queues a host unless one of this name, in any case, has been found. Returns its name.
  std::string add(Named named) {
    auto name = named.name;
    if (auto known = names_.find(normalized(name)); known != names_.end()) return known->second;
    if (names_.size() < max_hosts) {
      names_.emplace(normalized(name), name);
      waiting_.push_back(std::move(named));
    }
    return name;
  }

  Result<ScannedHost> read_host(const Named& named) {
    auto& [name, destination, jumps] = named;
    ResolvedHost resolved(blocks_, destination, local_user_);
    applied_.insert(resolved.conditions().begin(), resolved.conditions().end());
    ScannedHost host{.name = name,
                     .hostname = TRY(resolved.hostname()),
                     .port = TRY(resolved.port()),
                     .username = resolved.user()};
    TRY(read_route(host, resolved, jumps));
    if (!is_off(resolved.first("pubkeyauthentication")))
      host.keyPaths = resolved.first("identityfile")
                          ? identity_files(resolved, destination.host, home_, local_user_)
                          : default_keys_;

    if (auto full = canonical_name(host, resolved)) {
      host.leftOut.push_back("CanonicalizeHostname");
      if (canonicalized_.empty())
        canonicalized_ = fmt::format(
            "CanonicalizeHostname: \"ssh {}\" may connect to {}, with the settings for that name.", name,
            *full);
    }
    ResolvedHost in_system(system_, destination, local_user_);
    for (auto keyword : taken_over)
      if (auto* line = resolved.first(keyword) ? nullptr : in_system.first(keyword))
        system_settings_.insert(line->name);

    std::set<std::string_view> seen;
    std::set<uint16_t> ports;
    for (auto* line : resolved.lines()) {
      bool first = seen.insert(line->keyword).second;
      bool holds = true;
      if (line->keyword == "localforward") {
        auto forward = read_forward(line->words);
        holds = forward && ports.size() < max_forwards && ports.insert(forward->localPort).second;
        if (holds) host.portForwards.push_back(std::move(*forward));
      } else if (first && !contains(taken_over, line->keyword) &&
                 !contains(meaningless_here, line->keyword)) {
        auto value = normalized(line->words[0]);
        holds = value == "no" || value == "none";
      }
      if (!holds && !contains(host.leftOut, line->name)) host.leftOut.push_back(line->name);
    }
    return host;
  }

  /// ProxyJump and ProxyCommand exclude each other: the first one applies. But a ProxyCommand after
  /// "ProxyJump none" still applies.
  Result<void> read_route(ScannedHost& host, const ResolvedHost& resolved, int jumps) {
    auto is_route = [](auto* line) {
      return line->keyword == "proxyjump" || line->keyword == "proxycommand";
    };
    auto is_none = [](auto* line) { return normalized(line->words[0]) == "none"; };
    auto found = std::ranges::find_if(resolved.lines(), is_route);
    auto* line = found == resolved.lines().end() ? nullptr : *found;
    if (line && line->keyword == "proxyjump" && is_none(line)) line = resolved.first("proxycommand");
    if (!line || is_none(line)) return {};

    std::optional<std::string> route;
    if (line->keyword == "proxyjump")
      route = fmt::format("{}", fmt::join(line->words, ""));
    else
      route = read_forwarding_command(line->words);
    if (!route) return fail("It needs ProxyCommand, which vostel does not support.");
    if (jumps == max_jumps) return fail("It has too many jump hosts.");
    auto expanded = resolved.expand(*route);
    if (!expanded) return fail("Its jump hosts are not valid: " + *route);
    for (std::string_view rest = *expanded; !rest.empty();) {
      auto text = rest.substr(0, rest.find(','));
      rest.remove_prefix(std::min(text.size() + 1, rest.size()));
      auto jump = Destination::parse(text);
      if (!jump) return fail("Its jump hosts are not valid: " + *route);
      bool plain = !jump->user && !jump->port;
      auto name = plain ? jump->host : std::string(text.substr(text.starts_with("ssh://") ? 6 : 0));
      host.jumpHosts.push_back(add({name, std::move(*jump), jumps + 1}));
      if (normalized(host.jumpHosts.back()) == normalized(host.name)) return fail("It is its own jump host.");
    }
    return {};
  }

  /// Skips the hosts whose jump hosts were skipped.
  static void skip_unreachable(ConfigScan& result) {
    std::set<std::string> skipped;
    for (auto& host : result.skipped) skipped.insert(host.name);
    for (bool changed = true; changed;) {
      changed = std::erase_if(result.hosts, [&](auto& host) {
        auto jump = std::ranges::find_if(host.jumpHosts, [&](auto& name) { return skipped.contains(name); });
        if (jump == host.jumpHosts.end()) return false;
        skipped.insert(host.name);
        result.skipped.push_back({host.name, fmt::format("Its jump host \"{}\" cannot be imported.", *jump)});
        return true;
      });
    }
  }

  static void list_keys(ConfigScan& result) {
    std::map<std::string, size_t> known;
    for (auto& host : result.hosts) {
      for (auto& path : host.keyPaths) {
        auto [entry, is_new] = known.emplace(path, result.keys.size());
        if (is_new) {
          auto found = look_at_identity_file(path);
          result.keys.push_back({.path = path,
                                 .exists = found.has_value(),
                                 .encrypted = found && found->encrypted,
                                 .fingerprint = found ? found->fingerprint : std::nullopt,
                                 .refusal = found ? found->refusal : std::nullopt,
                                 .hosts = {}});
        }
        result.keys[entry->second].hosts.push_back(host.name);
      }
    }
  }

  const ConfigLines& config_;
  const ConfigBlocks blocks_{config_};
  const ConfigBlocks system_;
  const fs::path& home_;
  const std::string& local_user_;
  const std::vector<std::string> default_keys_ = default_identity_files(home_);
  std::map<std::string, std::string> names_;  ///< by their lower-case forms
  std::deque<Named> waiting_;
  std::vector<const ConfigLine*> patterns_;  ///< the Host lines with patterns
  std::set<const ConfigLine*> applied_;      ///< the Host and Match lines that apply to at least one host
  std::set<std::string> system_settings_;  ///< what the hosts would also get from the system's configuration
  std::string canonicalized_;              ///< the warning about hosts whose names `ssh` completes
};

}  // namespace

Result<ConfigScan> scan_config(const fs::path& file, const fs::path& home, const std::string& local_user,
                               const fs::path& system) {
  auto config = TRY(read_config(file, home));
  ConfigLines system_lines;
  if (file == home / ".ssh/config")  // with another one, `ssh -F` doesn't read the system's
    if (auto read = read_config(system / "ssh_config", home)) system_lines = std::move(read->lines);
  ConfigScan result{.path = valid_text(file.string()), .warnings = std::move(config.warnings)};
  Scan(config.lines, system_lines, home, local_user).run(result);
  if (auto lost = about_host_keys(home, system)) result.warnings.push_back(std::move(*lost));
  return result;
}

std::string local_user_name() {
  for (auto* variable : {"USER", "LOGNAME", "USERNAME"})
    if (auto* name = std::getenv(variable)) return trimmed(name).empty() ? "" : name;
  return "";
}

}  // namespace vostel::vault::openssh
