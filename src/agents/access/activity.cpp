#include "agents/access/activity.h"

#include <algorithm>
#include <tuple>

#include "agents/rules/characters.h"
#include "agents/rules/decision.h"

namespace vostel::agents {
namespace {

constexpr size_t most_entries = 500;
constexpr size_t always_kept = 250;  ///< the newest entries, whatever they are about

constexpr size_t longest_message = 500;  ///< characters

bool is_repetition(const ActivityEntry& a, const ActivityEntry& b) {
  auto deed = [](auto& entry) {
    return std::tie(entry.agentId, entry.hostId, entry.kind, entry.outcome, entry.asRoot, entry.detail);
  };
  return a.truncated == false && deed(a) == deed(b);
}

/// Entries about reading are dropped first, then refused and denied actions, then everything else: otherwise
/// an agent could read 500 files to push a command out of the log.
int weight(const ActivityEntry& entry) {
  if (entry.outcome == ActivityOutcome::denied || entry.outcome == ActivityOutcome::refused) return 1;
  bool reads = entry.kind == ActivityKind::listDirectory || entry.kind == ActivityKind::readFile;
  return reads ? 0 : 2;
}

}  // namespace

void ActivityList::add(ActivityEntry entry) {
  auto detail = shortened(entry.detail, longest_logged);
  entry.truncated = detail.size() != entry.detail.size();
  entry.detail = std::move(detail);
  if (entry.message) entry.message = shortened(*entry.message, longest_message);
  entries.push_back(std::move(entry));
  while (entries.size() > most_entries) {
    auto newest = entries.end() - 1;
    auto least =
        std::find_if(entries.begin(), newest, [&](auto& old) { return is_repetition(old, *newest); });
    if (least == newest)
      least = std::ranges::min_element(entries.begin(), entries.end() - always_kept, {}, weight);
    if (!removed) removed.emplace();
    ++removed->count;
    removed->until = std::max(removed->until, least->at);
    entries.erase(least);
  }
}

}  // namespace vostel::agents
