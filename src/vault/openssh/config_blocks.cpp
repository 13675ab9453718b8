/*
 * Flattens a configuration and its included files into one list of blocks, each begun by begin,
 * while add recurses through the includes. Positions are handed out in ascending order, so both
 * indexes are sorted and a lookup can merge them without losing the reading order.
 */
#include "vault/openssh/config_blocks.h"

#include <algorithm>
#include <iterator>

namespace vostel::vault::openssh {

bool is_plain_name(std::string_view word) { return word.find_first_of("*?!") == word.npos && !word.empty(); }

void ConfigBlocks::add(const ConfigLines& file, std::optional<size_t> within) {
  size_t now = begin(nullptr, within);
  for (auto& line : file) {
    if (line.keyword == "host" || line.keyword == "match") {
      now = begin(&line, within);
      continue;
    }
    auto& lines = blocks_[now].lines;
    lines = {lines.empty() ? &line : lines.data(), lines.size() + 1};
    if (line.files.empty()) continue;
    for (auto& included : line.files) add(included, now);
    // Lines after an Include need a new block, nested in the interrupted one, to come after the
    // included blocks: block 1, its included block 2, then the rest as 3.
    now = begin(nullptr, now);
  }
}

size_t ConfigBlocks::begin(const ConfigLine* condition, std::optional<size_t> within) {
  size_t at = blocks_.size();
  blocks_.push_back({condition, within, {}});
  if (condition && condition->keyword == "host" && std::ranges::all_of(condition->words, is_plain_name))
    for (auto& name : condition->words) of_one_host_[name].push_back(at);
  else
    others_.push_back(at);
  return at;
}

std::vector<size_t> ConfigBlocks::that_may_hold_for(std::string_view host) const {
  auto own = of_one_host_.find(host);
  if (own == of_one_host_.end()) return others_;
  std::vector<size_t> both;
  std::ranges::set_union(own->second, others_, std::back_inserter(both));
  return both;
}

}  // namespace vostel::vault::openssh
