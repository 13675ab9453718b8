#pragma once

#include <optional>
#include <set>

#include "vault/openssh/config_blocks.h"

namespace vostel::vault::openssh {

/// A host as `ssh` takes it from its command line and from ProxyJump: "web", "alice@web:2222",
/// "ssh://[::1]:22".
struct Destination {
  std::string host;
  std::optional<std::string> user;
  std::optional<uint16_t> port;

  static std::optional<Destination> parse(std::string_view text);
};

/// Reads "host", "host:port" and "[host]:port".
std::optional<Destination> parse_address(std::string_view text);
std::optional<uint16_t> parse_port(std::string_view text);  ///< nothing for 0, too

/// Replaces the tokens `%x` in a value. Returns nothing when a token isn't among the given ones, and when the
/// result is too long.
std::optional<std::string> expand(std::string_view text,
                                  std::initializer_list<std::pair<char, std::string_view>> tokens);

/// One condition of a Match line.
struct Criterion {
  std::string name;  ///< in lower case
  bool negated;
  std::string patterns;

  /// Whether vostel can evaluate it: not if it runs a program, or if only newer versions of `ssh` define it.
  bool is_known() const;
};
std::vector<Criterion> criteria_of(const ConfigLine& match);

/// The settings of a configuration for one host, as `ssh -G` would resolve them. Points into the
/// configuration.
class ResolvedHost {
 public:
  /// `local_user` is the user name if the configuration names none.
  ResolvedHost(const ConfigBlocks& config, Destination destination, std::string local_user);

  /// The lines that apply to the host. For keywords with a single value, only the first line is included.
  const std::vector<const ConfigLine*>& lines() const { return lines_; }
  /// Null when no line has it.
  const ConfigLine* first(std::string_view keyword) const;
  /// The Host and Match lines that apply to the host.
  const std::set<const ConfigLine*>& conditions() const { return conditions_; }

  std::string user() const;
  Result<uint16_t> port() const;
  Result<std::string> hostname() const;

  /// Replaces the tokens that every value may have: %h, %n, %p and %r. Returns nothing when there is another
  /// one.
  std::optional<std::string> expand(std::string_view text) const;

 private:
  void apply(const ConfigBlocks& config);
  bool holds(const ConfigLine& condition) const;
  bool holds(const Criterion& criterion) const;

  Destination destination_;
  std::string local_user_;
  std::string target_;  ///< what Host lines are compared with
  std::vector<const ConfigLine*> lines_;
  std::set<size_t> applied_;  ///< the blocks that `lines_` contains
  std::set<const ConfigLine*> conditions_;
  std::optional<std::string> hostname_;  ///< set when the final pass begins, which can't change it
};

}  // namespace vostel::vault::openssh
