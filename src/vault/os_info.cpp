#include "vault/os_info.h"

#include <algorithm>

#include "base/text.h"
#include "vault/host_text.h"
#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

constexpr size_t longest_id = 32, longest_text = 96;

bool is_system_id(std::string_view id) {
  return !id.empty() && id.size() <= longest_id && std::ranges::all_of(id, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || std::string_view("._-").contains(c);
  });
}

}  // namespace

std::optional<OsInfo> os_info_from_json(const json::value& value) {
  PayloadMembers members(value);
  OsInfo os{.id = normalized(members.text("id").value_or(""))};
  if (!is_system_id(os.id)) return {};

  auto shown = [&](std::string_view key) -> std::optional<std::string> {
    auto prefix = printable_prefix(members.text(key).value_or(""), longest_text);
    std::string text(trimmed(prefix));
    if (text.empty()) return {};
    return text;
  };
  os.idLike = shown("idLike");
  os.name = shown("name");
  os.version = shown("version");
  os.prettyName = shown("prettyName");
  return os;
}

}  // namespace vostel::vault
