#include "desk/access.h"

#include <gtest/gtest.h>

#include "desk/origin.h"
#include "desk/window_commands.h"

namespace vostel::desk {
namespace {

TEST(Access, FollowsCommandWindowAndPage) {
  struct Case {
    std::string_view command, window, page;
    bool allowed;
  };
  constexpr std::string_view ours = "vostel-app://localhost/detached?window=1";
  for (auto [command, window, page, allowed] : {
           Case{"km_logout", "main", ours, true},
           Case{"km_logout", "detached-1", ours, false},
           Case{"sftp_list_dir", "detached-1", ours, true},
           Case{"sftp_list_dir", "detached-", ours, true},
           Case{"sftp_list_dir", "detached", ours, false},
           Case{"sftp_list_dir", "Main", ours, false},
           Case{"sftp_list_dir", "main2", ours, false},
           Case{"sftp_list_dir", "main", "https://localhost/", false},
           Case{"sftp_list_dir", "main", "vostel-app://localhost:1420/", false},
           Case{"sftp_list", "main", ours, false},
           Case{"", "main", ours, false},
           Case{"accounts_list", "detached-1", ours, true},  // the first and the last of the table
           Case{"ws_proxy_send", "detached-1", ours, true},
           Case{"process.exit", "main", ours, true},
           Case{"process.exit", "detached-1", ours, false},
           Case{"opener.open_path", "main", ours, false},
           Case{"updater.check", "main", ours, false},
       })
    EXPECT_EQ(may_call(command, window, page), allowed) << command << " " << window << " " << page;
}

TEST(Navigation, StaysOnOurOrigin) {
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

TEST(Opener, OpensLinksForOtherProgramsOnly) {
  for (auto url : {"https://example.com", "http://example.com", "mailto:a@b.example", "tel:1"})
    EXPECT_TRUE(may_open(url)) << url;
  for (auto url : {"file:///etc/passwd", "javascript:alert(1)", "httpsx://a", "ssh://host", ""})
    EXPECT_FALSE(may_open(url)) << url;
}

}  // namespace
}  // namespace vostel::desk
