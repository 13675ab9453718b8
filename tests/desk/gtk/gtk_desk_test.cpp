#include "desk/gtk/gtk_desk.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <fstream>
#include <sstream>

#include "desk/gtk/engine_environment.h"
#include "desk/gtk/graphics.h"
#include "support/desktop_service.h"
#include "support/page_run.h"

namespace vostel::desk {
namespace {

using bridge::all_windows;

/// The page in the open window. Call it on the main thread.
WebKitWebView* open_view() {
  WebKitWebView* view = nullptr;
  auto* windows = gtk_window_list_toplevels();
  for (auto* each = windows; each; each = each->next)
    if (auto* child = gtk_bin_get_child(GTK_BIN(each->data)); child && WEBKIT_IS_WEB_VIEW(child))
      view = WEBKIT_WEB_VIEW(child);
  g_list_free(windows);
  return view;
}

TEST(GtkDesk, LetsPagesCallOnlyAllowedCommands) {
  test::PageRun run;
  run.commands.add("system_os_label", all_windows, +[] { return std::string("Test \"OS\" ü"); });
  auto seen = run.run(R"js(
    const attempt = (command, args) => invoke(command, args).catch(String);
    const replace = (name) => { try { window[name] = 1; return "replaced"; } catch { return "kept"; } };
    report([
      await attempt("system_os_label"),
      await attempt("no_such_command"),
      await attempt("km_logout"),
      await attempt("opener.open_url", { url: "file:///etc/passwd" }),
      window.given,
      Object.isFrozen(window.__VOSTEL__), replace("__VOSTEL__"),
      await fetch("https://other.test.invalid").catch((error) => error.name),
    ]);
  )js");
  EXPECT_EQ(json::serialize(seen), json::serialize(json::array{
                                       "Test \"OS\" ü",
                                       "Command no_such_command not allowed by ACL",
                                       "Command km_logout not allowed by ACL",
                                       "Not allowed to open url file:///etc/passwd",
                                       "a script",
                                       true,
                                       "kept",
                                       "TypeError",
                                   }));
}

/// Makes a sanitizer return freed memory to the system.
void return_freed_memory() {
  for (int i = 0; i < 300; i++) ::free(::malloc(1 << 20));
}

// The engine replaces a page's script context after 10 s without a call, and destroys the new one 10 s later.
// It crashes then if an answer has left a pointer to freed memory in it, and the memory was returned to the
// system.
TEST(GtkDesk, SurvivesAnswersAfterTenSeconds) {
  static constexpr size_t size = 4 << 20;  // smaller blocks would stay readable after they are freed
  auto survives = [] {
    test::PageRun run;
    run.commands.add(
        "system_os_label", all_windows, +[]() -> Task<std::string> {
          co_await rt::sleep_for(std::chrono::milliseconds(10'500));
          co_return std::string(size, 'x');
        });
    run.commands.add("generate_random_bytes", all_windows, return_freed_memory);
    return run.run(R"js(
      const { length } = await invoke("system_os_label");
      await new Promise((resolve) => setTimeout(resolve, 100));
      await invoke("generate_random_bytes");
      setTimeout(() => report(length), 10_500);
    )js") == size;
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts the test in a new process, with this variable:
  ::setenv("Malloc", "1", true);                   // the engine uses the system's allocator
  EXPECT_EXIT(std::_Exit(!survives()), testing::ExitedWithCode(0), "");
  ::unsetenv("Malloc");
}

TEST(GtkDesk, RejectsMessagesThatAreNotCalls) {
  test::PageRun run;
  auto seen = run.run(R"js(
    const answers = new Set();
    for (const message of [{ toString: 1, valueOf: 1 }, "\ud800", null, new Map()])
      await webkit.messageHandlers.vostel.postMessage(message).catch((error) => answers.add(error.message.slice(-18)));
    report([...answers]);
  )js");
  EXPECT_EQ(json::serialize(seen), R"(["not allowed by ACL"])");
}

TEST(GtkDesk, DeliversBytesAndJsonInOrder) {
  test::PageRun run;
  run.commands.add(
      "session_get_state", all_windows, +[](test::PageRun& run) {
        run.desk->deliver({{}, "unheard", "1"});
        for (int i = 0; i < 300; i++) {
          // Every tenth is larger than one piece.
          run.desk->deliver({{}, "bytes", Bytes(i % 10 ? i : 200'000 + i, static_cast<uint8_t>(i))});
          run.desk->deliver({"main", "json", R"({"__proto__":)" + std::to_string(i) + "}"});
          run.desk->deliver({"another", "json", "0"});
        }
      });
  auto seen = run.run(R"js(
    const seen = [];
    const end = listen("bytes", (bytes) => seen.push([bytes.length % 200_000, bytes[bytes.length - 1] ?? 0]));
    const done = new Promise((resolve) => {
      listen("json", (value) => {
        seen.push(value["__proto__"]);
        if (seen.length === 600) resolve();
      });
    });
    listen("json", () => { throw new Error("the other listeners don't mind"); });
    await invoke("session_get_state");
    await done;
    end();
    await invoke("session_get_state");
    report(seen);
  )js");
  json::array expected;
  for (int i = 0; i < 300; i++) {
    expected.push_back({i, i % 256});
    expected.push_back(i);
  }
  seen.as_array().resize(std::min<size_t>(seen.as_array().size(), 600));
  EXPECT_EQ(json::serialize(seen), json::serialize(expected));
}

TEST(GtkDesk, KeepsHiddenPagesRunning) {
  test::PageRun run;
  auto seen = run.run(R"js(
    const begin = performance.now();
    for (let i = 0; i < 20; i++) await new Promise((resolve) => setTimeout(resolve, 10));
    report({ hidden: document.hidden, slow: performance.now() - begin > 5000, width: innerWidth });
  )js",
                      {.label = "main", .size = {900, 600}, .visible = false});
  EXPECT_EQ(json::serialize(seen), R"({"hidden":true,"slow":false,"width":900})");
}

TEST(GtkDesk, ReopensAWindowAtItsLastPosition) {
  test::PageRun run;
  auto file = run.folder / ".window-state.json";
  ASSERT_TRUE(write_file(file, as_bytes(R"({"main":{"x":40,"y":50,"width":910,"height":620,
                                                   "maximised":false,"fullscreen":false}})")));
  auto seen = run.run("report([innerWidth, innerHeight])",
                      {.label = "main", .size = {1280, 800}, .keeps_place = true});
  EXPECT_EQ(json::serialize(seen), "[910,620]");
  EXPECT_EQ(run.desk->find("main")->position, (Point{40, 50}));
  EXPECT_EQ(as_text(*read_file(file)),
            R"({"main":{"x":40,"y":50,"width":910,"height":620,"maximised":false,"fullscreen":false}})");
}

TEST(GtkDesk, OpensWindowsWithinTheMonitor) {
  test::PageRun run;
  ASSERT_TRUE(write_file(run.folder / ".window-state.json",
                         as_bytes(R"({"main":{"x":90000,"y":-50,"width":9000,"height":510,
                                              "maximised":false,"fullscreen":false}})")));
  auto seen =
      run.run("report([innerWidth === screen.width, innerHeight])", {.label = "main", .keeps_place = true});
  EXPECT_EQ(json::serialize(seen), "[true,510]");
  EXPECT_EQ(run.desk->find("main")->position, (Point{0, 0}));

  test::PageRun first;
  EXPECT_EQ(first.run("report(innerWidth === screen.width && innerHeight === screen.height)",
                      {.label = "main", .size = {9000, 9000}, .smallest = {8000, 8000}}),
            true);
}

// With borders and gaps between them.
TEST(GtkDesk, LetsFourWindowsFitBesideEachOther) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](Desk& desk) { desk.tell("main", window::Resize{{1, 1}}); });
  auto seen = run.run(R"js(
    const resized = new Promise((resolve) => addEventListener("resize", resolve, { once: true }));
    await invoke("system_os_label");
    await resized;
    report([innerWidth < screen.width / 4 - 40, innerHeight < screen.height / 4 - 40]);
  )js");
  EXPECT_EQ(json::serialize(seen), "[true,true]");
}

/// Reports whether the open window is maximized, as a window manager does.
void report_maximised(bool on) {
  GdkAtom states[] = {gdk_atom_intern("_NET_WM_STATE_MAXIMIZED_HORZ", false),
                      gdk_atom_intern("_NET_WM_STATE_MAXIMIZED_VERT", false)};
  gdk_property_change(gtk_widget_get_window(gtk_widget_get_toplevel(GTK_WIDGET(open_view()))),
                      gdk_atom_intern("_NET_WM_STATE", false), gdk_atom_intern("ATOM", false), 32,
                      GDK_PROP_MODE_REPLACE, reinterpret_cast<const guchar*>(states), on ? 2 : 0);
}

/// Enlarges the open window, and reports a moment later that it's maximized, as some window managers do.
void maximise_late() {
  auto resize = [](void*) -> gboolean {
    auto* window = GTK_WINDOW(gtk_widget_get_toplevel(GTK_WIDGET(open_view())));
    gtk_window_resize(window, 1000, 700);
    return G_SOURCE_REMOVE;
  };
  auto maximise = [](void*) -> gboolean { return report_maximised(true), G_SOURCE_REMOVE; };
  g_timeout_add(0, resize, nullptr);
  g_timeout_add(100, maximise, nullptr);
}

TEST(GtkDesk, SavesTheSizeFromBeforeAWindowWasMaximized) {
  test::PageRun run;
  ASSERT_TRUE(
      write_file(run.folder / ".window-state.json", as_bytes(R"({"main":{"x":0,"y":0,"width":910,"height":620,
                                              "maximised":false,"fullscreen":false}})")));
  run.commands.add("system_os_label", all_windows, maximise_late);
  run.commands.add(
      "session_get_state", all_windows,
      +[](test::PageRun& run) { return run.desk->find("main")->maximised; });
  run.run(R"js(
    setTimeout(() => invoke("system_os_label"), 500);
    while (!(await invoke("session_get_state"))) await new Promise((resolve) => setTimeout(resolve, 20));
    setTimeout(() => report(""), 500);
  )js",
          {.label = "main", .keeps_place = true});
  auto kept = json::parse(as_text(*read_file(run.folder / ".window-state.json"))).at("main");
  EXPECT_EQ(kept.at("width"), 910);
  EXPECT_EQ(kept.at("maximised"), true);
}

TEST(GtkDesk, FitsARestoredWindowOnAScreenThatBecameSmaller) {
  test::PageRun run;
  run.commands.add("system_os_label", all_windows,
                   +[](Desk& desk, double width) { desk.tell("main", window::Resize{{width, 500}}); },
                   {"width"});
  run.commands.add("session_get_state", all_windows,
                   +[](Desk& desk, bool maximised) -> Task<> {
                     auto report = [](void* maximised) -> gboolean {
                       return report_maximised(maximised), G_SOURCE_REMOVE;
                     };
                     g_idle_add(report, GINT_TO_POINTER(maximised));
                     while (desk.find("main")->maximised != maximised)
                       co_await rt::sleep_for(std::chrono::milliseconds(5));
                   },
                   {"maximised"});
  auto seen = run.run(R"js(
    const until = async (reached) => {
      while (!reached()) await new Promise((resolve) => setTimeout(resolve, 10));
    };
    await invoke("system_os_label", { width: screen.width + 50 });
    await until(() => innerWidth > screen.width);
    await invoke("session_get_state", { maximised: true });
    await invoke("session_get_state", { maximised: false });
    await until(() => innerWidth === screen.width);
    report(innerHeight);
  )js");
  EXPECT_EQ(seen, 500);
}

/// Gives the keyboard to a window of another program. There is no window manager.
void focus_another_window() {
  auto focus = [](void*) -> gboolean {
    static auto* other = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_present(GTK_WINDOW(other));
    return G_SOURCE_REMOVE;
  };
  g_idle_add(focus, nullptr);
}

TEST(GtkDesk, NoticesWhenAWindowLosesTheFocus) {
  test::PageRun run;
  run.commands.add(
      "session_get_state", all_windows, +[](test::PageRun& run) { return run.desk->find("main")->focused; });
  run.commands.add("system_os_label", all_windows, focus_another_window);
  auto seen = run.run(R"js(
    const until = async (focused) => {
      while ((await invoke("session_get_state")) !== focused) await new Promise((resolve) => setTimeout(resolve, 20));
    };
    await until(true);
    const taking = setInterval(() => invoke("system_os_label"), 100);
    await until(false);
    clearInterval(taking);
    report("lost");
  )js",
                      {.label = "main"});
  EXPECT_EQ(seen, "lost");
}

TEST(GtkDesk, ReloadsAPageWhoseProcessHasCrashed) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[] {
        static int pages = 0;
        auto end_process = [](void*) -> gboolean {
          webkit_web_view_terminate_web_process(open_view());
          return G_SOURCE_REMOVE;
        };
        if (++pages < 3) g_idle_add(end_process, nullptr);
        return pages;
      });
  EXPECT_EQ(run.run("if (await invoke('system_os_label') === 3) report('back')"), "back");
}

/// The engine would end the whole program if a page's process ended before it has introduced itself.
TEST(GtkDesk, ReloadsAPageWhoseProcessCouldNotReachTheDisplay) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](test::PageRun& run) -> Task<> {
        std::string display = getenv("DISPLAY");
        ::setenv("DISPLAY", ":none", true);
        EXPECT_TRUE(run.desk->open({.label = "detached-1", .page = "/?second"}));
        co_await rt::sleep_for(std::chrono::seconds(2));
        ::setenv("DISPLAY", display.c_str(), true);
      });
  EXPECT_EQ(run.run("location.search ? report('opened') : invoke('system_os_label')"), "opened");
}

TEST(GtkDesk, OpensPagesWhileTheSystemReplacesTheEngine) {
  auto opens = [] {
    if (unshare(CLONE_NEWNS) || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr))
      return true;  // only root can
    test::PageRun run;
    run.commands.add(
        "system_os_label", all_windows, +[](test::PageRun& run) {
          Dl_info engine;
          EXPECT_TRUE(dladdr(reinterpret_cast<void*>(webkit_get_major_version), &engine));
          EXPECT_EQ(mount("/dev/null", engine.dli_fname, nullptr, MS_BIND, nullptr), 0);
          EXPECT_TRUE(run.desk->open({.label = "detached-1", .page = "/?second"}));
        });
    return run.run("location.search ? report('opened') : invoke('system_os_label')") == "opened";
  };
  withdraw_libraries();  // of earlier tests, which the new process would take for the user's choice
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts the test in a new process
  EXPECT_EXIT(std::_Exit(!opens()), testing::ExitedWithCode(0), "");
}

// A page would wait for its response, and some desktops have one that never responds. Only our own process
// asks it, for the desktop's style, and doesn't wait.
TEST(GtkDesk, OpensPagesWithoutAskingTheDesktopPortal) {
  auto opens = [] {
    test::need_display();
    std::string display = ::getenv("DISPLAY");
    std::atomic<bool> asked = false;
    test::DesktopService portal("org.freedesktop.portal.Desktop", [&](auto* call) {
      if (g_dbus_message_get_member(call) != std::string_view("Read")) asked = true;
    });
    test::TempFolder sockets;
    ::setenv("DISPLAY", display.c_str(), true);  // the new bus has removed both
    ::setenv("XDG_RUNTIME_DIR", sockets.path().c_str(), true);
    test::PageRun().run("report(1)");
    std::_Exit(asked);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts the test in a new process
  EXPECT_EXIT(opens(), testing::ExitedWithCode(0), "");
}

/// The engine ends the whole program if it can't start a page's process.
TEST(GtkDesk, OpensAPageOnceItsSandboxHasRoom) {
  static fs::path disk, filler;
  auto opens = [] {
    test::TempFolder folder;
    disk = folder.path(), filler = disk / "filler";
    if (unshare(CLONE_NEWNS) || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
        mount("tmpfs", disk.c_str(), "tmpfs", 0, "size=1m"))
      return true;  // only root can mount a disk
    ::setenv("XDG_RUNTIME_DIR", disk.c_str(), true);
    test::PageRun run;
    run.commands.add(
        "system_os_label", all_windows, +[](test::PageRun& run) -> Task<> {
          std::ofstream(filler) << std::string(2 << 20, 'x');
          EXPECT_TRUE(run.desk->open({.label = "detached-1", .page = "/?second"}));
          run.desk->tell("detached-1", window::Show{});
          co_await rt::sleep_for(std::chrono::seconds(2));
          fs::remove(filler);
        });
    auto seen = run.run("location.search ? report('opened') : invoke('system_os_label')");
    umount2(disk.c_str(), MNT_DETACH);
    return seen == "opened";
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts the test in a new process
  EXPECT_EXIT(std::_Exit(!opens()), testing::ExitedWithCode(0), "");
}

/// Another program's window in the corner, from which a file can be dragged.
gboolean show_file(void*) {
  auto* window = gtk_window_new(GTK_WINDOW_POPUP);
  auto get = [](GtkWidget*, GdkDragContext*, GtkSelectionData* data, unsigned, unsigned, void*) {
    const char* addresses[] = {"file:///a%20b", nullptr};
    gtk_selection_data_set_uris(data, const_cast<char**>(addresses));
  };
  gtk_drag_source_set(window, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
  gtk_drag_source_add_uri_targets(window);
  g_signal_connect(window, "drag-data-get", G_CALLBACK(+get), nullptr);
  gtk_window_resize(GTK_WINDOW(window), 50, 50);
  gtk_widget_show(window);
  return G_SOURCE_REMOVE;
}

TEST(GtkDesk, ReportsThePathsOfDroppedFiles) {
  test::PageRun run;
  g_idle_add(show_file, nullptr);
  run.commands.add("system_os_label", all_windows,
                   +[](test::PageRun& run, std::string moves) {
                     auto command = "xdotool mousemove " + moves;
                     for (size_t at; (at = command.find(" > ")) != command.npos;)
                       command.replace(at, 3, " sleep 0.05 mousemove ");
                     EXPECT_EQ(std::system(command.c_str()), 0);
                     return run.dropped;
                   },
                   {"moves"});
  auto seen = run.run(R"js(
    document.body.innerHTML = "<p draggable=true style='margin: 200px; height: 100px'>text";
    document.querySelector("p").ondragstart = (event) => event.dataTransfer.setData("text/plain", "text");
    let accepted;
    window.ondragover = (event) => { event.preventDefault(); accepted += 1; };
    const drop = (moves) => new Promise(async (done) => {
      window.ondrop = (event) => { event.preventDefault(); done(invoke("system_os_label", { moves: "1 1" })); };
      await invoke("system_os_label", { moves });
      // The source hears that it may drop before it tells of another move.
      const [x, y] = moves.split(" ").slice(-2);
      for (accepted = 0; accepted < 3;) await invoke("system_os_label", { moves: `${x} ${y - 1} > ${x} ${y}` });
      invoke("system_os_label", { moves: `${x} ${y} mouseup 1` });
    });
    const hover = "20 20 mousedown 1 > 60 60 > 100 100 > 110 110";
    await invoke("system_os_label", { moves: hover + " > 60 60 > 20 20 mouseup 1 sleep 0.5" });
    report([await drop("250 250 mousedown 1 > 260 260 > 300 350 > 300 360 > 300 370"), await drop(hover)]);
  )js");
  EXPECT_EQ(json::serialize(seen), R"([[],["/a b"]])");
}

TEST(GtkDesk, RestartsAPageInANewProcess) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows,
      +[](test::PageRun& run) { run.desk->tell("main", window::Restart{"/?locked=1"}); });
  EXPECT_EQ(run.run("location.search ? report(location.search) : invoke('system_os_label')"), "?locked=1");
}

TEST(GtkDesk, ClosesAFileDialogWithThePageThatAsked) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows,
      +[](test::PageRun& run) { run.desk->tell("main", window::Restart{"/?locked=1"}); });
  run.commands.add(
      "generate_random_bytes", all_windows,
      +[] { return std::system("xdotool search --onlyvisible --name '^Choose a key$'") == 0; });
  auto is_open = run.run(R"js(
    const isOpen = () => invoke("generate_random_bytes");
    if (location.search) report(await isOpen());
    else {
      invoke("dialog.open", { options: { title: "Choose a key" } });
      while (!(await isOpen()));
      invoke("system_os_label");
    }
  )js");
  EXPECT_EQ(is_open, false);
}

/// On a network drive whose server is gone, reading would freeze all windows.
TEST(GtkDesk, AsksWithoutReadingTheHomeFolder) {
  static std::atomic<bool> is_read = false;
  auto asks = [] {
    static test::TempFolder home;
    ::setenv("HOME", home.path().c_str(), true);
    fs::create_directories(home / ".icons/default/cursors");
    g_set_application_name("Question");
    test::PageRun run;
    run.commands.add(
        "system_os_label", all_windows, +[] {
          for (auto* name : {".Xdefaults", ".icons/default/cursors/crosshair"}) {
            EXPECT_EQ(::mkfifo((home / name).c_str(), 0600), 0);
            std::thread([file = home / name] {
              ::close(::open(file.c_str(), O_WRONLY));  // returns when someone reads it
              is_read = true;
            }).detach();
          }
        });
    run.commands.add(
        "generate_random_bytes", all_windows, +[] {
          return std::system(
                     "xdotool mousemove 300 300 mousemove 1 1 search --onlyvisible --name '^Question$'") == 0;
        });
    run.run(R"js(
      document.documentElement.style.cssText = "height: 100%; cursor: crosshair";
      await invoke("system_os_label");
      invoke("dialog.message", { options: { message: "Quit?" } });
      while (!(await invoke("generate_random_bytes")));
      setTimeout(() => report(""), 500);
    )js");
    std::_Exit(is_read);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts the test in a new process
  EXPECT_EXIT(asks(), testing::ExitedWithCode(0), "");
}

/// Restarts the page until the sandbox's notes about its first process are gone.
TEST(GtkDesk, DeletesNotesAboutEndedPages) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](test::PageRun& run) {
        static auto notes = paths_in(fs::path(g_get_user_runtime_dir()) / ".flatpak");
        auto is_left = [](auto& path) { return fs::exists(path); };
        bool all_left = !notes.empty() && std::ranges::all_of(notes, is_left);
        if (all_left) run.desk->tell("main", window::Restart{"/"});
        return !all_left;
      });
  EXPECT_EQ(run.run("if (await invoke('system_os_label')) report('gone')"), "gone");
}

TEST(GtkDesk, KeepsPagesFromInheritingDescriptors) {
  int connection = ::dup(0);
  test::PageRun().run("report(1)");
  EXPECT_TRUE(::fcntl(connection, F_GETFD) & FD_CLOEXEC);
  ::close(connection);
}

std::string content(const fs::path& path) {
  std::ifstream stream(path);
  return std::string(std::istreambuf_iterator(stream), {});
}

/// Whether the browser engine in a descendant of a process has loaded a library. Ignores the display server,
/// which is a descendant too.
bool pages_use(std::string_view library, const std::string& process = "self") {
  for (auto& thread : fs::directory_iterator("/proc/" + process + "/task")) {
    std::istringstream children(content(thread.path() / "children"));
    for (std::string child; children >> child;) {
      auto memory = content("/proc/" + child + "/maps");
      if (memory.contains("libwebkit2gtk") && memory.contains(library)) return true;
      if (pages_use(library, child)) return true;
    }
  }
  return false;
}

TEST(GtkDesk, DrawsWithoutLoadingACompiler) {
  if (has_graphics_processor()) GTEST_SKIP() << "this computer draws with OpenGL";
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows,
      +[] { return content("/proc/self/maps").contains("libLLVM") || pages_use("libLLVM"); });
  auto seen = run.run(R"js(
    const canvas = document.createElement("canvas").getContext("2d");
    canvas.fillRect(0, 0, 9, 9);
    report([canvas.getImageData(5, 5, 1, 1).data[3], await invoke("system_os_label")]);
  )js");
  EXPECT_EQ(json::serialize(seen), "[255,false]");
}

TEST(GtkDesk, LoadsNoVoicesForItsPages) {
  test::PageRun run;
  run.commands.add("system_os_label", all_windows, +[] { return pages_use("/libflite"); });
  EXPECT_EQ(json::serialize(run.run("report(await invoke('system_os_label'))")), "false");
}

TEST(GtkDesk, FallsBackToTheSystemGraphicsDriver) {
  if (has_graphics_processor()) GTEST_SKIP() << "this computer draws with OpenGL";
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](test::PageRun& run) {
        std::ofstream(engine_folder(run.folder.path()) / "no_opengl.json") << "nothing";
        EXPECT_TRUE(run.desk->open({.label = "detached-1", .page = "/?second"}));
      });
  auto seen = run.run(R"js(
    if (location.search) report("drawn");
    else invoke("system_os_label");
  )js");
  EXPECT_EQ(json::serialize(seen), "\"drawn\"");
}

TEST(GtkDesk, HidesTheEnginesVariablesFromOtherPrograms) {
  test::PageRun().run("report(1)");
  EXPECT_STREQ(::getenv("JSC_useCodeCache"), "0");
  auto others = environment_of_others();
  for (auto* variable : {"JSC_useCodeCache=", "LD_LIBRARY_PATH="})
    EXPECT_TRUE(std::ranges::none_of(others, [&](char* entry) {
      return entry && std::string_view(entry).starts_with(variable);
    })) << variable;
  EXPECT_GT(others.size(), 2);
}

TEST(GtkDesk, ReportsThePointerOutsideItsWindows) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](Desk& desk) -> Task<std::vector<double>> {
        auto pointer = co_await desk.pointer();
        auto window = *desk.find("main");
        co_return std::vector{pointer->at.x, pointer->at.y, double(pointer->pressed), window.position.x};
      });
  auto seen = run.run("report(await invoke('system_os_label'))",
                      {.label = "main", .size = {900, 600}, .position = Point{30, 20}});
  EXPECT_EQ(seen.at(2).to_number<int>(), 0);
  EXPECT_EQ(seen.at(3).to_number<int>(), 30);
}

TEST(GtkDesk, FindsTheWindowThatTheUserSees) {
  test::PageRun run;
  g_idle_add(show_file, nullptr);  // another program's, over the corner of the main window
  run.commands.add(
      "system_os_label", all_windows, +[](Desk& desk) -> Task<std::vector<std::string>> {
        (void)desk.open({.label = "detached-1", .size = {800, 500}, .position = Point{400, 300}});
        (void)desk.open({.label = "detached-hidden", .visible = false});
        while (co_await desk.window_at({500, 400}, "") != "detached-1")
          co_await rt::sleep_for(std::chrono::milliseconds(10));
        struct {
          Point at;
          std::string except;
        } points[] = {{{100, 100}, ""},
                      {{500, 400}, ""},
                      {{1150, 750}, ""},
                      {{500, 400}, "detached-1"},
                      {{1150, 750}, "detached-1"},
                      {{20, 20}, ""},
                      {{20, 20}, "main"},
                      {{1500, 20}, ""}};
        std::vector<std::string> seen;
        for (auto& [at, except] : points) seen.push_back((co_await desk.window_at(at, except)).value_or("-"));
        co_return seen;
      });
  auto seen = run.run("report(await invoke('system_os_label'))",
                      {.label = "main", .size = {900, 600}, .position = Point{0, 0}});
  EXPECT_EQ(json::serialize(seen), R"(["main","detached-1","detached-1","main","-","-","-","-"])");
}

TEST(GtkDesk, FollowsThePointerUnderWaylandWhenADraggedWindowStepsAside) {
  test::need_display();
  ::setenv("WAYLAND_DISPLAY", "absent", true);
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](Desk& desk) -> Task<> {
        while (co_await desk.window_at({100, 100}, "") != "main")
          co_await rt::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(std::system("xdotool mousemove 100 100 mousedown 1 sleep 0.2"), 0);
        desk.tell("main", window::StepAside{});
        EXPECT_TRUE((co_await desk.pointer())->pressed);
        EXPECT_EQ(std::system("xdotool mousemove 1200 800 mouseup 1"), 0);
      });
  auto seen = run.run(R"js(
    const released = new Promise((resolve) => addEventListener("mouseup", resolve));
    setTimeout(report, 20_000, "never released");
    await invoke("system_os_label");
    const { screenX, screenY } = await released;
    report([screenX, screenY]);
  )js",
                      {.label = "main", .size = {900, 600}, .position = Point{0, 0}});
  ::unsetenv("WAYLAND_DISPLAY");
  EXPECT_EQ(json::serialize(seen), "[1200,800]");
}

TEST(GtkDesk, KnowsWhichWindowHasTheFocus) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](Desk& desk) -> Task<> {
        (void)desk.open({.label = "other", .page = "/?other"});
        for (std::string label : {"main", "other", "main"}) {
          auto focus = "xdotool search --sync --onlyvisible --name '^" + label + "$' windowfocus";
          while (std::system(focus.c_str()) != 0)  // the window may not be ready yet
            co_await rt::sleep_for(std::chrono::milliseconds(50));
          auto is_right = [&](const Window& window) { return window.focused == (window.label == label); };
          while (!std::ranges::all_of(desk.windows(), is_right))
            co_await rt::sleep_for(std::chrono::milliseconds(10));
        }
      });
  auto seen = run.run(R"js(
    document.title = location.search ? "other" : "main";
    if (!location.search) {
      setTimeout(report, 60_000, "another one");
      await invoke("system_os_label");
      report("the right one");
    }
  )js");
  EXPECT_EQ(seen, "the right one");
}

// As when the user starts the program again.
TEST(GtkDesk, GivesTheFocusToAWindowAfterAnotherProgramWasUsed) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[](Desk& desk) -> Task<> {
        auto until = [&](bool focused) -> Task<> {
          while (desk.find("main")->focused != focused) co_await rt::sleep_for(std::chrono::milliseconds(10));
        };
        EXPECT_EQ(std::system("xdotool search --sync --onlyvisible --name '^page$' windowfocus"), 0);
        co_await until(true);
        EXPECT_EQ(std::system("xdotool mousemove 100 100 click 1 sleep 0.2"), 0);
        EXPECT_EQ(
            std::system("xdotool mousemove 1500 900 windowfocus $(xdotool search --maxdepth 0 --name '')"),
            0);
        co_await until(false);
        desk.tell("main", window::Focus{});
        co_await until(true);
      });
  auto seen = run.run(R"js(
    setTimeout(report, 20_000, "in the background");
    await invoke("system_os_label");
    report("in front");
  )js",
                      {.label = "main", .position = Point{0, 0}});
  EXPECT_EQ(seen, "in front");
}

TEST(GtkDesk, RemovesASecretFromTheClipboard) {
  test::PageRun run;
  run.commands.add("system_os_label", all_windows, +[](Desk& desk) { desk.take_back_secret(); });
  auto seen = run.run(R"js(
    const copied = [];
    const look = async () => copied.push(await invoke("clipboard-manager.read_text"));
    await invoke("clipboard-manager.write_secret", { text: "words" });
    await look();
    await invoke("system_os_label");
    await look();
    await invoke("clipboard-manager.write_text", { text: "a text" });
    await invoke("system_os_label");
    await look();
    report(copied);
  )js");
  EXPECT_EQ(json::serialize(seen), R"(["words","","a text"])");
}

/// Plays the desktop's clipboard manager while a page copies something. Returns whether the program asks it
/// to save that at its end.
bool saves_what_is_copied(const char* command) {
  std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> display(xcb_connect(nullptr, nullptr),
                                                                       xcb_disconnect);
  auto* to = display.get();
  auto window = xcb_generate_id(to);
  auto* screen = xcb_setup_roots_iterator(xcb_get_setup(to)).data;
  xcb_create_window(to, 0, window, screen->root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                    screen->root_visual, 0, nullptr);
  std::string_view name = "CLIPBOARD_MANAGER";
  std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> manager(
      xcb_intern_atom_reply(to, xcb_intern_atom(to, false, uint16_t(name.size()), name.data()), nullptr),
      free);
  xcb_set_selection_owner(to, window, manager->atom, XCB_CURRENT_TIME);
  xcb_flush(to);

  std::atomic<bool> ended = false;
  auto asked = std::async(std::launch::async, [&] {
    for (; !ended; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
      std::unique_ptr<xcb_generic_event_t, decltype(&free)> event(xcb_poll_for_event(to), free);
      if (!event || (event->response_type & 0x7f) != XCB_SELECTION_REQUEST) continue;
      auto& request = reinterpret_cast<xcb_selection_request_event_t&>(*event);
      xcb_selection_notify_event_t done{.response_type = XCB_SELECTION_NOTIFY,
                                        .time = request.time,
                                        .requestor = request.requestor,
                                        .selection = request.selection,
                                        .target = request.target,
                                        .property = request.property};
      char message[32] = {};
      std::memcpy(message, &done, sizeof done);
      xcb_send_event(to, false, request.requestor, 0, message);
      xcb_flush(to);
      return true;
    }
    return false;
  });
  test::PageRun().run(fmt::format(R"js(await invoke("{}", {{ text: "a text" }}); report(1);)js", command));
  ended = true;
  return asked.get();
}

TEST(GtkDesk, LeavesCopiedTextsToTheClipboardManagerButNoSecrets) {
  EXPECT_TRUE(saves_what_is_copied("clipboard-manager.write_text"));
  EXPECT_FALSE(saves_what_is_copied("clipboard-manager.write_secret"));
}

TEST(GtkDesk, TellsScreenReadersWhatPagesAnnounce) {
  static std::string heard;
  auto hear = [](GSignalInvocationHint*, guint, const GValue* values, void*) -> gboolean {
    auto* from = ATK_OBJECT(g_value_get_object(values));
    if (atk_object_get_role(from) == ATK_ROLE_NOTIFICATION) heard = atk_object_get_name(from);
    return true;
  };
  test::PageRun run;
  auto signal = g_signal_lookup("state-change", ATK_TYPE_OBJECT);
  auto hook =
      g_signal_add_emission_hook(signal, g_quark_from_static_string("showing"), hear, nullptr, nullptr);
  run.run("invoke('window.announce', { text: 'Copied 3 files' }).then(report)");
  g_signal_remove_emission_hook(signal, hook);
  EXPECT_EQ(heard, "Copied 3 files");
}

// The back end may take a while to end.
TEST(GtkDesk, ClosesItsWindowsBeforeTheProgramEnds) {
  test::PageRun run;
  run.run("report(1)");
  EXPECT_NE(std::system("xdotool search --onlyvisible --name '^page$'"), 0);
}

TEST(GtkDesk, EndsOnSigterm) {
  test::PageRun run;
  run.commands.add("system_os_label", all_windows, +[] { ::kill(::getpid(), SIGTERM); });
  EXPECT_EQ(run.run("invoke('system_os_label')"), nullptr);
}

// A foreign page can't get into a window on its own, so the test loads one directly.
TEST(GtkDesk, TellsPagesTheirTitleAndMonitor) {
  test::PageRun run;
  auto seen = run.run(R"js(
    while ((await invoke("window.title")) !== "page");
    const monitor = await invoke("window.current_monitor");
    report([monitor.size.width === screen.width, await invoke("window.scale_factor") === devicePixelRatio]);
  )js");
  EXPECT_EQ(json::serialize(seen), "[true,true]");
}

TEST(GtkDesk, GivesTheFirstWindowAnIcon) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows, +[] {
        std::promise<int> size;
        auto read = [](void* size) -> gboolean {
          guchar* icon = nullptr;
          int length = 0;
          gdk_property_get(gtk_widget_get_window(gtk_widget_get_toplevel(GTK_WIDGET(open_view()))),
                           gdk_atom_intern("_NET_WM_ICON", false), GDK_NONE, 0, G_MAXINT16, false, nullptr,
                           nullptr, &length, &icon);
          g_free(icon);
          static_cast<std::promise<int>*>(size)->set_value(length);
          return G_SOURCE_REMOVE;
        };
        g_idle_add(read, &size);
        return size.get_future().get() > 0;
      });
  EXPECT_EQ(run.run("report(await invoke('system_os_label'))"), true);
}

TEST(GtkDesk, SavesThePlacesOfWindowsWhenAPageAsks) {
  test::PageRun run;
  run.commands.add(
      "system_os_label", all_windows,
      +[](test::PageRun& run) { return fs::exists(run.folder / ".window-state.json"); });
  auto seen = run.run(R"js(
    const before = await invoke("system_os_label");
    await invoke("window-state.save_window_state");
    report([before, await invoke("system_os_label")]);
  )js");
  EXPECT_EQ(json::serialize(seen), "[false,true]");
}

TEST(GtkDesk, RejectsCallsFromForeignPages) {
  struct Seen {
    test::PageRun run;
    std::string title;
  } seen;

  auto put_page = [](void* seen) -> gboolean {
    auto* view = open_view();
    if (!view || webkit_web_view_is_loading(view)) return G_SOURCE_CONTINUE;

    auto titled = [](WebKitWebView* view, GParamSpec*, Seen* seen) {
      std::string title = webkit_web_view_get_title(view);
      if (!title.contains(',')) return;
      seen->title = title;
      seen->run.desk->quit(0);
    };
    g_signal_connect(view, "notify::title", G_CALLBACK(+titled), seen);
    webkit_web_view_load_alternate_html(view, R"html(<script>
      const call = (text) => webkit.messageHandlers.vostel.postMessage(text).catch((error) => error.message);
      call("system_os_label\n{}").then((answer) => document.title = typeof __VOSTEL__ + ", " + answer);
    </script>)html",
                                        "https://evil.test.invalid/", nullptr);
    return G_SOURCE_REMOVE;
  };
  g_timeout_add(20, put_page, &seen);
  seen.run.run("");
  EXPECT_EQ(seen.title, "undefined, !other Command system_os_label not allowed by ACL");
}

}  // namespace
}  // namespace vostel::desk
