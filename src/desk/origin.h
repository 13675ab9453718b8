#pragma once

#include <string>
#include <string_view>

namespace vostel::desk {

/// Our pages are served under a scheme of their own, which no other program can answer.
inline constexpr std::string_view page_scheme = "vostel-app";
inline constexpr std::string_view page_origin = "vostel-app://localhost";

/// Whether an address, as the browser engine writes it, belongs to our origin: scheme, host and port.
bool is_own_page(std::string_view address);

/// Whether a window may go to an address: to our own pages and to the blank one. A refusal is logged without
/// the address's port and path.
bool check_navigation(std::string_view window, std::string_view address);

}  // namespace vostel::desk
