#include "desk/recording_desk.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "desk/window_commands.h"
#include "rt/threads.h"

namespace vostel::desk {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct RecordingDeskTest : testing::Test {
  RecordingDeskTest() {
    commands.share<Desk>(desk);
    add_window_commands(commands);
    auto note = [this](std::string what) {
      return [this, what](const std::string& label) { reported.push_back(what + " " + label); };
    };
    desk.attach(context.get_executor(), {.close_requested = note("close"), .destroyed = note("destroyed")});
  }

  std::string call(std::string window, std::string command, std::string_view payload = "{}") {
    auto answer = rt::run(commands.call({window}, command, record::parse(payload).value()));
    return answer ? *answer : answer.error().text;
  }
  std::vector<std::string> reports() {
    context.restart();
    context.run();
    return std::exchange(reported, {});
  }

  RecordingDesk desk;
  bridge::Commands commands;
  boost::asio::io_context context;
  std::vector<std::string> reported;
};

TEST_F(RecordingDeskTest, TracksItsWindows) {
  EXPECT_TRUE(desk.open({.label = "main", .size = {800, 600}}));
  EXPECT_TRUE(desk.open({.label = "detached-1", .position = Point{1, 2}, .visible = false}));
  EXPECT_EQ(desk.open({.label = "main"}).error().text, "A window labelled `main` is already open.");
  EXPECT_FALSE(desk.tell("detached-2", window::Show{}));
  EXPECT_TRUE(desk.tell("detached-1", window::Move{{30, 40}}));

  auto windows = desk.windows();
  ASSERT_EQ(windows.size(), 2u);
  EXPECT_EQ(windows[1].label, "detached-1");
  EXPECT_EQ(windows[1].position, (Point{30, 40}));
  EXPECT_FALSE(windows[1].visible);

  EXPECT_TRUE(desk.tell("main", window::Destroy{}));
  EXPECT_FALSE(desk.find("main"));
  EXPECT_TRUE(desk.open({.label = "main"}));
  EXPECT_THAT(reports(), ElementsAre("destroyed main"));
  EXPECT_THAT(desk.take_record(), ElementsAre("main: open /", "detached-1: open /", "detached-1: move 30 40",
                                              "main: destroy", "main: open /"));
}

TEST_F(RecordingDeskTest, LetsPagesControlTheirOwnWindow) {
  ASSERT_TRUE(desk.open({.label = "main"}));
  ASSERT_TRUE(desk.open({.label = "detached-1"}));
  desk.take_record();
  desk.files = {{"/a b", "/c"}, {"/d"}};

  EXPECT_EQ(call("detached-1", "window.minimize"), "null");
  EXPECT_EQ(call("detached-1", "window.is_maximized"), "false");
  EXPECT_EQ(call("detached-1", "window.set_dark", R"({"dark":true})"), "null");
  EXPECT_EQ(call("detached-1", "window.set_dark", R"({"dark":null})"), "null");
  EXPECT_EQ(call("detached-1", "window.announce", R"({"text":"Copied"})"), "null");
  EXPECT_EQ(call("detached-1", "window.close"), "null");
  EXPECT_EQ(call("main", "dialog.open", R"({"options":{"title":"Keys","multiple":true}})"),
            R"(["/a b","/c"])");
  EXPECT_EQ(call("main", "dialog.save", R"({"options":{}})"), R"("/d")");
  EXPECT_EQ(call("main", "dialog.open", R"({"options":{}})"), "null");
  EXPECT_EQ(call("main", "clipboard-manager.write_text", R"({"text":"copied"})"), "null");
  EXPECT_EQ(call("main", "clipboard-manager.read_text"), R"("copied")");
  EXPECT_EQ(call("main", "opener.open_url", R"({"url":"file:///x"})"), "Not allowed to open url file:///x");
  EXPECT_EQ(call("main", "opener.open_url", R"({"url":"https://a.example"})"), "null");

  EXPECT_THAT(reports(), ElementsAre("close detached-1"));  // the window stays open until it's destroyed
  EXPECT_TRUE(desk.find("detached-1"));
  EXPECT_THAT(desk.take_record(),
              ElementsAre("detached-1: minimise", "detached-1: dark", "detached-1: as the desktop",
                          "detached-1: announce Copied", "detached-1: close", "ask for files: Keys",
                          "ask for files: ", "ask for files: ", "clipboard", "open https://a.example"));
}

TEST_F(RecordingDeskTest, TellsPagesAboutTheirOwnWindow) {
  ASSERT_TRUE(desk.open({.label = "main"}));
  ASSERT_TRUE(desk.open({.label = "detached-1", .size = {900, 600}}));
  desk.attached = {{.name = "left", .size = {1000, 800}, .primary = true},
                   {.name = "right", .position = {1000, 0}, .size = {2000, 1600}, .scaleFactor = 2}};
  EXPECT_EQ(call("detached-1", "window.current_monitor").find("\"left\""), 8u);
  EXPECT_EQ(call("detached-1", "window.set_position", R"({"position":{"x":600,"y":20}})"), "null");
  EXPECT_EQ(call("detached-1", "window.set_always_on_top", R"({"alwaysOnTop":true})"), "null");
  EXPECT_EQ(call("detached-1", "window.minimize"), "null");
  desk.set_pointer(Pointer{.at = {3, 4}});

  struct Case {
    std::string_view command, answer, arguments = "{}";
  };
  for (auto [command, answer, arguments] : {
           Case{"window.outer_position", R"({"x":6E2,"y":2E1})"},
           Case{"window.inner_size", R"({"width":9E2,"height":6E2})"},
           Case{"window.is_always_on_top", "true"},
           Case{"window.is_minimized", "true"},
           Case{"window.is_visible", "true"},
           Case{"window.is_fullscreen", "false"},
           Case{"window.scale_factor", "2E0"},
           Case{"window.cursor_position", R"({"x":3E0,"y":4E0})"},
           Case{"window.monitor_from_point", "null", R"({"point":{"x":3000,"y":0}})"},
           Case{"window.get_all_windows", R"(["main","detached-1"])"},
       })
    EXPECT_EQ(call("detached-1", std::string(command), arguments), answer) << command;
  EXPECT_EQ(call("main", "window.is_always_on_top"), "false");
}

TEST_F(RecordingDeskTest, ShowsMessages) {
  desk.buttons = {1, 0};
  EXPECT_EQ(
      call("main", "dialog.message",
           R"({"options":{"title":"Delete?","message":"It will be lost.","buttons":["Delete","Cancel"]}})"),
      R"("Cancel")");
  EXPECT_EQ(call("main", "dialog.message", R"({"options":{"message":"Done"}})"), R"("OK")");
  EXPECT_EQ(call("main", "dialog.message", R"({"options":{"message":"Closed"}})"), "null");
  EXPECT_EQ(call("main", "opener.reveal_item_in_dir", R"({"path":"a"})"), "Not an absolute path: a");
  EXPECT_EQ(call("main", "opener.reveal_item_in_dir", R"({"path":"/a b"})"), "null");
  EXPECT_THAT(desk.take_record(), ElementsAre("ask Delete?: It will be lost. [Delete, Cancel]",
                                              "ask Done:  [OK]", "ask Closed:  [OK]", "reveal /a b"));
}

TEST_F(RecordingDeskTest, SendsEventsOnlyToListeningPages) {
  ASSERT_TRUE(desk.open({.label = "main"}));
  ASSERT_TRUE(desk.open({.label = "detached-1"}));
  call("main", "event.listen", R"({"event":"output"})");
  call("detached-1", "event.listen", R"({"event":"output"})");
  desk.take_record();

  desk.deliver({{}, "output", "1"});
  desk.deliver({"detached-1", "output", "2"});
  desk.deliver({{}, "other", "3"});
  EXPECT_THAT(desk.take_record(),
              ElementsAre("event output to detached-1, main", "event output to detached-1"));

  call("detached-1", "event.unlisten", R"({"event":"output"})");
  desk.tell("main", window::Destroy{});
  reports();
  desk.take_record();
  desk.deliver({{}, "output", "4"});
  EXPECT_THAT(desk.take_record(), IsEmpty());
}

}  // namespace
}  // namespace vostel::desk
