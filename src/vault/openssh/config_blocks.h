#pragma once

#include <map>
#include <optional>
#include <span>

#include "vault/openssh/config_file.h"

namespace vostel::vault::openssh {

/// Lines that apply together or not at all.
struct ConfigBlock {
  const ConfigLine* condition;   ///< the Host or Match line above them, if there is one
  std::optional<size_t> within;  ///< the block that includes or interrupts them; it must apply, too
  std::span<const ConfigLine> lines;
};

/// The blocks of a configuration, in the order in which `ssh` reads them. Points into the configuration's
/// lines.
class ConfigBlocks {
 public:
  explicit ConfigBlocks(const ConfigLines& config) { add(config, {}); }

  const ConfigBlock& operator[](size_t at) const { return blocks_[at]; }

  /// Returns the blocks that may apply to a host: all except those below a Host line that only names others.
  /// This keeps resolving thousands of hosts fast when each has its own block.
  std::vector<size_t> that_may_hold_for(std::string_view host) const;

 private:
  void add(const ConfigLines& file, std::optional<size_t> within);
  size_t begin(const ConfigLine* condition, std::optional<size_t> within);

  std::vector<ConfigBlock> blocks_;
  std::map<std::string_view, std::vector<size_t>> of_one_host_;
  std::vector<size_t> others_;
};

/// Whether a word of a Host line names a single host, without a pattern.
bool is_plain_name(std::string_view word);

}  // namespace vostel::vault::openssh
