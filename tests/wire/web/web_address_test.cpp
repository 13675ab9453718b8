/*
 * Gives read_web_address() addresses in many notations and compares what it returns, or an empty
 * text where it must refuse.
 */
#include "wire/web/web_address.h"

#include <gtest/gtest.h>

namespace vostel::wire::web {
namespace {

TEST(WebAddress, NormalizesDifferentNotations) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"https://example.org/a?b=c", "https://example.org/a?b=c"},
      {" HTTPS://Example.ORG:443\n", "https://example.org/"},
      {"HTTP://example.org:443", "http://example.org:443/"},
      {"wss://example.org:/chat", "wss://example.org/chat"},
      {"https://B\u00dccher.example:8443/\u00fc b?q=\u00fc",
       "https://xn--bcher-kva.example:8443/%C3%BC%20b?q=%C3%BC"},
      {"https://me@[::1]:8443/100%25#top", "https://me@[::1]:8443/100%25#top"},
      {"https://example.org/a@b:c", "https://example.org/a@b:c"},
      {"https://ex ample.org/", ""},
      {"https://\u00fc\x20.example/", ""},
      {"https://\xff/", ""},
      {"example.org", ""},
      {"", ""},
  };
  for (auto& [written, address] : cases) {
    auto read = read_web_address(written);
    EXPECT_EQ(read ? std::string_view(read->buffer()) : "", address) << written;
  }
}

}  // namespace
}  // namespace vostel::wire::web
