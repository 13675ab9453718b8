#include "account/server_address.h"

#include <fmt/format.h>

#include <boost/url.hpp>

#include "base/text.h"

namespace vostel::account {
namespace {

struct Scheme {
  std::string_view name, origin_scheme, default_port;
};
constexpr Scheme schemes[] = {
    {"https", "https", "443"}, {"http", "http", "80"}, {"wss", "https", "443"}, {"ws", "http", "80"}};

}  // namespace

Result<std::string> origin_of(std::string_view text) {
  auto parsed = boost::urls::parse_uri(text);
  if (!parsed) return fail("Invalid URL: " + parsed.error().message());
  boost::urls::url url(*parsed);
  url.normalize();
  auto scheme = std::ranges::find(schemes, std::string_view(url.scheme()), &Scheme::name);
  if (scheme == std::end(schemes) || url.encoded_host().empty()) return fail("URL has no origin");
  std::string_view host(url.encoded_host()), port(url.port());
  if (port.empty() || port == scheme->default_port)
    return fmt::format("{}://{}", scheme->origin_scheme, host);
  return fmt::format("{}://{}:{}", scheme->origin_scheme, host, port);
}

Result<ServerDescription> check_server_mode(std::string_view auth_url, std::string server_mode,
                                            std::optional<std::string> self_hosted_url) {
  if (server_mode != "standalone" && server_mode != "cloud")
    return fail("Unknown server mode: " + server_mode);
  auto origin = TRY(origin_of(auth_url));
  if (self_hosted_url && trimmed(*self_hosted_url).empty()) self_hosted_url.reset();

  if (server_mode == "cloud") {
    if (self_hosted_url) return fail("A cloud account has no self-hosted URL");
  } else {
    if (!self_hosted_url) return fail("A standalone account needs its self-hosted URL");
    auto self_hosted = TRY(origin_of(*self_hosted_url));
    if (self_hosted != origin)
      return fail(fmt::format("Auth origin {} does not fit a standalone account on {}", origin, self_hosted));
  }
  return ServerDescription{std::move(origin), std::move(server_mode), std::move(self_hosted_url)};
}

}  // namespace vostel::account
