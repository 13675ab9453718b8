#include "account/server_address.h"

#include <fmt/format.h>

#include "base/text.h"
#include "wire/web/web_address.h"

namespace vostel::account {
namespace {

using boost::urls::url;

struct Scheme {
  std::string_view name, origin_scheme;
};
constexpr Scheme schemes[] = {{"https", "https"}, {"http", "http"}, {"wss", "https"}, {"ws", "http"}};

Result<url> read_address(std::string_view text) {
  auto address = wire::web::read_web_address(text);
  if (!address) return fail("Invalid URL: " + address.error().text);
  return std::move(*address);
}

Result<std::string> find_origin(const url& address) {
  auto scheme = std::ranges::find(schemes, std::string_view(address.scheme()), &Scheme::name);
  if (scheme == std::end(schemes) || address.encoded_host().empty()) return fail("URL has no origin");
  return fmt::format("{}://{}", scheme->origin_scheme, std::string_view(address.encoded_host_and_port()));
}

}  // namespace

Result<std::string> origin_of(std::string_view text) { return find_origin(TRY(read_address(text))); }

Result<ServerDescription> check_server_mode(std::string_view auth_url, std::string server_mode,
                                            std::optional<std::string> self_hosted_url) {
  if (server_mode != "standalone" && server_mode != "cloud")
    return fail("Unknown server mode: " + server_mode);
  auto origin = TRY(origin_of(auth_url));
  // Proofs of passwords and session tokens will be sent there.
  if (!origin.starts_with("https:")) return fail("The address of a server must begin with https://");
  if (self_hosted_url && trimmed(*self_hosted_url).empty()) self_hosted_url.reset();

  if (server_mode == "cloud") {
    if (self_hosted_url) return fail("A cloud account has no self-hosted URL");
    return ServerDescription{std::move(origin), std::move(server_mode), {}};
  }
  if (!self_hosted_url) return fail("A standalone account needs its self-hosted URL");
  auto address = TRY(read_address(*self_hosted_url));
  if (auto self_hosted = TRY(find_origin(address)); self_hosted != origin)
    return fail(fmt::format("Auth origin {} does not fit a standalone account on {}", origin, self_hosted));
  address.set_scheme("https").remove_query().remove_fragment();
  std::string base(address.buffer());
  base.resize(base.find_last_not_of('/') + 1);
  return ServerDescription{std::move(origin), std::move(server_mode), std::move(base)};
}

}  // namespace vostel::account
