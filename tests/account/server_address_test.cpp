/*
 * Checks how an address is reduced to its origin and which pairs of auth URL and self-hosted URL
 * fit a server mode. Both tests walk a table and turn the result into one string, the value or the
 * error text, so that one column can hold either. A failing row therefore shows the message that
 * came instead of the value.
 */
#include "account/server_address.h"

#include <gtest/gtest.h>

namespace vostel::account {
namespace {

TEST(ServerAddress, NormalizesUrlsToOrigins) {
  // The ports 443 for https and 80 for http are dropped as the schemes' defaults, while 8443 and 1
  // stay. A wss URL yields an https origin.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"https://Example.org:443/a?b", "https://example.org"},
      {"wss://example.org:8443/ws", "https://example.org:8443"},
      {"http://user@127.0.0.1:80", "http://127.0.0.1"},
      {"https://[::1]:1/", "https://[::1]:1"},
      {"data:text/plain,x", "URL has no origin"},
      {"file:///etc/passwd", "URL has no origin"},
  };
  for (auto& [url, origin] : cases) {
    auto found = origin_of(url);
    EXPECT_EQ(found ? *found : found.error().text, origin) << url;
  }
  EXPECT_TRUE(origin_of("no address").error().text.starts_with("Invalid URL: "));
}

TEST(ServerAddress, AcceptsOnlyUrlsThatFitTheServerMode) {
  struct Case {
    std::string auth_url, mode;
    std::optional<std::string> self_hosted;
    std::string outcome;
  };
  // An outcome reads "origin mode self-hosted", with "-" for no self-hosted URL. A blank one
  // counts as absent, which suits cloud and is refused for standalone.
  const Case cases[] = {
      {"https://a.org/x", "cloud", " ", "https://a.org cloud -"},
      {"wss://a.org", "standalone", "https://a.org/base", "https://a.org standalone https://a.org/base"},
      {"https://a.org", "cloud", "https://a.org", "A cloud account has no self-hosted URL"},
      {"HTTPS://A.org", "standalone", " https://a.ORG:443/b\u00fc r/ ",
       "https://a.org standalone https://a.org/b%C3%BC%20r"},
      {"https://b\u00fc.org", "standalone", "https://xn--b-eha.org",
       "https://xn--b-eha.org standalone https://xn--b-eha.org"},
      {"HTTP://a.org", "standalone", "HTTP://a.org", "The address of a server must begin with https://"},
      {"https://a.org", "standalone", " ", "A standalone account needs its self-hosted URL"},
      {"https://a.org", "Cloud", {}, "Unknown server mode: Cloud"},
      {"https://a.org", "standalone", "https://b.org",
       "Auth origin https://a.org does not fit a standalone account on https://b.org"},
  };
  for (auto& [auth_url, mode, self_hosted, outcome] : cases) {
    auto server = check_server_mode(auth_url, mode, self_hosted);
    EXPECT_EQ(
        server ? server->auth_origin + " " + server->server_mode + " " + server->self_hosted_url.value_or("-")
               : server.error().text,
        outcome);
  }
}

}  // namespace
}  // namespace vostel::account
