#include "desk/path_commands.h"

#include <gtest/gtest.h>

#include "platform/folders.h"
#include "rt/threads.h"

namespace vostel::desk {
namespace {

TEST(PathCommands, AnswerLikeAShell) {
  bridge::Commands commands;
  add_path_commands(commands);
  struct Case {
    std::string_view command, arguments, answer;
  };
  for (auto [command, arguments, answer] : {
           Case{"normalize", R"({"path":"/a//b/./../c/"})", "/a/c"},
           Case{"normalize", R"({"path":""})", "."},
           Case{"normalize", R"({"path":"/.."})", "/"},
           Case{"join", R"({"paths":["/a","/b","","../c"]})", "/a/c"},
           Case{"join", R"({"paths":[]})", "."},
           Case{"resolve", R"({"paths":["a","/b","c"]})", "/b/c"},
           Case{"dirname", R"({"path":"/a/b/"})", "/a"},
           Case{"dirname", R"({"path":"/a"})", "/"},
           Case{"dirname", R"({"path":"a"})", "."},
           Case{"basename", R"({"path":"/a/b.tar.gz/"})", "b.tar.gz"},
           Case{"basename", R"({"path":"b.txt","extension":".txt"})", "b"},
           Case{"basename", R"({"path":".txt","extension":".txt"})", ".txt"},
           Case{"extname", R"({"path":"/a.d/b.tar.gz"})", "gz"},
           Case{"extname", R"({"path":"/a.d/.profile"})", ""},
       }) {
    auto given =
        rt::run(commands.call({"main"}, "path." + std::string(command), record::parse(arguments).value()));
    EXPECT_EQ(given.value_or(""), json::serialize(json::string_view(answer))) << command << arguments;
  }
  auto home =
      rt::run(commands.call({"main"}, "path.resolve_directory", {{"directory", "home"}, {"path", ".ssh"}}));
  EXPECT_EQ(*home, json::serialize(json::string((platform::home_folder() / ".ssh").native())));
}

}  // namespace
}  // namespace vostel::desk
