#include "vault/icon_update.h"

#include "base/log.h"
#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::entry_icon"};

}  // namespace

IconUpdate read_icon_update(const json::object& update) {
  auto* icon = update.if_contains("icon");
  if (!icon) return KeepIcon{};
  if (icon->is_null()) return ClearIcon{};
  auto* id = icon->if_string();
  if (id && id->empty()) return ClearIcon{};
  if (id && is_icon_id(*id)) return std::string(*id);
  log.warn("[EntryIcon] An update named an icon that is not an id; kept the stored one");
  return KeepIcon{};
}

}  // namespace vostel::vault
