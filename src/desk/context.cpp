#include "desk/context.h"

namespace vostel::desk {
namespace {

// Pages contain no inline scripts, so scripts need neither nonces nor hashes. A nonce for styles would make
// the engine ignore 'unsafe-inline', which React's style attributes need.
std::string content_security_policy(std::string_view api_url) {
  std::string api(api_url);
  return "default-src 'self'; base-uri 'none'; connect-src " + api +
         "; font-src 'self' data:; form-action 'self'; frame-ancestors 'none'; img-src 'self' data: blob: " +
         api + "; object-src 'none'; script-src 'self' 'wasm-unsafe-eval'; style-src 'self' 'unsafe-inline'";
}

}  // namespace

ApplicationContext generate_context(Assets assets, std::string_view api_url) {
  return {
      .product_name = "vostel",
      .version = "0.6.0-beta.15",
      .identifier = "com.corvane.vostel",
      .main_window =
          {.label = "main", .size = {1280, 800}, .visible = false, .background = dark, .keeps_place = true},
      .deep_link_schemes = {"vostel"},
      .content_security_policy = content_security_policy(api_url),
      .assets = assets,
  };
}

}  // namespace vostel::desk
