#include "desk/assets.h"

#include <gtest/gtest.h>

#include "support/brotli.h"

namespace vostel::desk {
namespace {

TEST(Assets, ReturnFilesAndPagesForViews) {
  auto page = test::compressed("the page"), script = test::compressed("the script"),
       half = script.substr(0, 5);
  const Asset table[] = {{"/index.html", page}, {"/assets/main-a_b.js", script}, {"/broken.css", half}};
  Assets assets(table);

  struct Case {
    std::string_view path, type, content;
  };
  for (auto [path, type, content] : {
           Case{"", "text/html", "the page"},
           Case{"/", "text/html", "the page"},
           Case{"/index", "text/html", "the page"},
           Case{"/detached", "text/html", "the page"},
           Case{"/assets/main-a_b.js", "text/javascript", "the script"},
           Case{"/assets//./main-a%5fb.js/", "text/javascript", "the script"},
           Case{"/assets/MAIN-a_b.js", "text/html", "the page"},
           Case{"/x/../assets/main-a_b.js", "text/html", "the page"},
           Case{"/broken.css", "text/html", "the page"},
           Case{"/100%", "text/html", "the page"},
       }) {
    auto file = assets.serve(path);
    ASSERT_TRUE(file) << path;
    EXPECT_EQ(file->type, type) << path;
    EXPECT_EQ(file->content, content) << path;
  }
  EXPECT_FALSE(Assets({}).serve("/"));
}

}  // namespace
}  // namespace vostel::desk
