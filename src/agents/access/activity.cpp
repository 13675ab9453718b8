#include "agents/access/activity.h"

#include "agents/rules/characters.h"

namespace vostel::agents {
namespace {

constexpr size_t most_entries = 500;
constexpr size_t longest_detail = 10'000, longest_message = 500;  ///< in characters

}  // namespace

void ActivityList::add(ActivityEntry entry) {
  auto detail = shortened(entry.detail, longest_detail);
  entry.truncated = detail.size() != entry.detail.size();
  entry.detail = std::move(detail);
  if (entry.message) entry.message = shortened(*entry.message, longest_message);
  entries.push_back(std::move(entry));
  if (entries.size() > most_entries)
    entries.erase(entries.begin(), entries.end() - static_cast<ptrdiff_t>(most_entries));
}

}  // namespace vostel::agents
