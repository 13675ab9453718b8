/*
 * Reads what an update wants to do with an icon: an absent field keeps it, null or an empty text
 * clears it, and an id replaces it. Other values are logged and keep it.
 */
#include "hosts/icon_update.h"

#include "base/log.h"

namespace vostel::hosts {
namespace {

constexpr Log log{"vostel_lib::entry_icon"};

// Also true for an empty text, which the caller then turns into ClearIcon.
bool is_icon_id(std::string_view id) {
  return id.size() <= 64 && std::ranges::all_of(id, [](char c) {
           return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || std::string_view("._:-").contains(c);
         });
}

}  // namespace

IconUpdate read_icon_update(const json::object& update) {
  auto* icon = update.if_contains("icon");
  if (!icon) return KeepIcon{};
  if (icon->is_null()) return ClearIcon{};
  if (auto* id = icon->if_string(); id && is_icon_id(*id)) {
    if (id->empty()) return ClearIcon{};
    return std::string(*id);
  }
  log.warn("[EntryIcon] An update named an icon that is not an id; kept the stored one");
  return KeepIcon{};
}

}  // namespace vostel::hosts
