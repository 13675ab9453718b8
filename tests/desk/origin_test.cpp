#include <gtest/gtest.h>

#include "desk/origin.h"
#include "desk/window_commands.h"

namespace vostel::desk {
namespace {

TEST(Navigation, IsAllowedOnlyToOurOwnPages) {
  struct Case {
    std::string_view address;
    bool allowed;
  };
  for (auto [address, allowed] : {
           Case{"vostel-app://localhost", true},
           Case{"vostel-app://localhost/detached?window=1#x", true},
           Case{"about:blank", true},
           Case{"about:blank#x", true},
           Case{"about:srcdoc", false},
           Case{"vostel-app://localhost:80/", false},
           Case{"vostel-app://localhost.example/", false},
           Case{"vostel-app://localhost@example/", false},
           Case{"vostel-app://other/", false},
           Case{"vostel://localhost/", false},
           Case{"http://localhost/", false},
           Case{"https://user:secret@host.example:8443/path", false},
           Case{"file:///etc/passwd", false},
           Case{"data:text/html,x", false},
           Case{"javascript:alert(1)", false},
           Case{"", false},
       }) {
    EXPECT_EQ(check_navigation("main", address), allowed) << address;
  }
}

TEST(Opener, OpensOnlyWebMailAndPhoneLinks) {
  for (auto url : {"https://example.com", "http://example.com", "mailto:a@b.example", "tel:1"})
    EXPECT_TRUE(may_open(url)) << url;
  for (auto url : {"file:///etc/passwd", "javascript:alert(1)", "httpsx://a", "ssh://host", ""})
    EXPECT_FALSE(may_open(url)) << url;
}

}  // namespace
}  // namespace vostel::desk
