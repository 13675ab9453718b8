#pragma once

#include <string>
#include <string_view>

namespace vostel::desk {

/// Our pages are served under a scheme of their own, which no other program can answer.
inline constexpr std::string_view page_scheme = "vostel-app";
inline constexpr std::string_view page_origin = "vostel-app://localhost";

/// Whether an address belongs to our origin (scheme, host and port). It must be normalized by the browser
/// engine.
bool is_own_page(std::string_view address);

/// Whether a window may navigate to an address: only to our own pages and to a blank one. A refusal is logged
/// without the address's port and path.
bool check_navigation(std::string_view window, std::string_view address);

}  // namespace vostel::desk
