#include "desk/origin.h"

#include "base/log.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::nav_guard"};

std::string scheme_and_host(std::string_view address) {
  auto colon = std::min(address.find(':'), address.size());
  auto scheme = address.substr(0, colon);
  auto rest = address.substr(colon);
  if (!rest.starts_with("://")) return std::string(scheme) + "://";
  auto authority = rest.substr(3, rest.find_first_of("/?#", 3) - 3);
  if (auto at = authority.rfind('@'); at != authority.npos) authority.remove_prefix(at + 1);
  auto host_end = authority.starts_with('[') ? authority.find(']') + 1 : authority.find(':');
  return std::string(scheme) + "://" + std::string(authority.substr(0, host_end));
}

}  // namespace

// The engine has already normalized the address, so comparing its beginning compares the whole origin. A
// second parser could interpret the address differently.
bool is_own_page(std::string_view address) {
  if (!address.starts_with(page_origin)) return false;
  auto rest = address.substr(page_origin.size());
  return rest.empty() || rest[0] == '/' || rest[0] == '?' || rest[0] == '#';
}

bool check_navigation(std::string_view window, std::string_view address) {
  if (is_own_page(address) || address.substr(0, address.find_first_of("?#")) == "about:blank") return true;
  log.warn("[NavGuard] Refused navigation of '{}' to {}", window, scheme_and_host(address));
  return false;
}

}  // namespace vostel::desk
