/*
 * Registers small functions as commands and calls them by name with JSON, as a page would. The
 * type of a parameter decides where its value comes from: a reference is a shared state, a Caller
 * tells the calling window, and others are taken from the payload by the names given to add(). The
 * result is JSON text or an error. Further tests cover the log lines attached to commands, the
 * windows that may call them, and how long a call keeps its states.
 */
#include "bridge/commands.h"

#include <gtest/gtest.h>

#include "rt/threads.h"
#include "support/captured_log.h"

namespace vostel::bridge {
namespace {

struct Store {
  std::vector<std::string> names;
};
// Not shared with the commands, so that a command that needs it fails.
struct Missing {};

// Waits first, so that the answer comes from a coroutine that was suspended. The name is taken by
// value, since it has to outlive that pause. Without `times` it is added once, and the result is
// the number of all names so far.
Task<Result<uint64_t>> store_add(Store& store, std::string name, std::optional<uint32_t> times) {
  co_await rt::sleep_for(std::chrono::milliseconds(1));
  if (name.empty()) co_return fail("A name is needed.");
  store.names.insert(store.names.end(), times.value_or(1), name);
  co_return store.names.size();
}
std::string who(Caller caller) { return caller.window; }
void nothing(Store&) {}
void stateless(Missing&) {}
Task<> throws() {
  throw std::runtime_error("no");
  // Not reached, but it makes the function a coroutine. So the exception appears when the task is
  // awaited, not when the function is called.
  co_return;
}

TEST(Commands, AlwaysAnswerEvenAfterExceptions) {
  Store store;
  Commands commands;
  commands.share(store);
  // Names only the parameters that come from the payload, so the Store isn't among them.
  commands.add("store_add", all_windows, store_add, {"name", "times"});
  commands.add("who", all_windows, who);
  commands.add("nothing", all_windows, nothing);
  commands.add("stateless", all_windows, stateless);
  commands.add("throws", all_windows, throws);

  struct Case {
    std::string_view name, payload, answer;
  };
  // The cases share one store and depend on their order: two names are added, then one because
  // `times` is null, which makes three. Unknown entries are ignored, and an array counts as having
  // no entries. With two wrong values, the first parameter is the one reported.
  for (auto [name, payload, answer] : {
           Case{"store_add", R"({"name":"a","times":2,"other":1})", "2"},
           Case{"store_add", R"({"name":"a","times":null})", "3"},
           Case{"store_add", R"({"name":""})", "A name is needed."},
           Case{"store_add", "{}",
                "invalid args `name` for command `store_add`: command store_add missing required key name"},
           Case{"store_add", "[]",
                "invalid args `name` for command `store_add`: command store_add missing required key name"},
           Case{"store_add", R"({"name":1,"times":-1})",
                "invalid args `name` for command `store_add`: invalid type: integer, expected a string"},
           Case{"who", "null", "\"main\""},
           Case{"nothing", "null", "null"},
           Case{"other", "{}", "Command other not found"},
           Case{"throws", "{}", "Command throws failed because of an internal error"},
       }) {
    auto given = rt::run(commands.call({"main"}, std::string(name), record::parse(payload).value()));
    EXPECT_EQ(given ? *given : given.error().text, answer) << name << payload;
  }
  auto given = rt::run(commands.call({"main"}, "stateless", {}));
  EXPECT_TRUE(given.error().text.starts_with("state not managed for field `")) << given.error().text;
}

TEST(Commands, KeepTheKindOfAnError) {
  Commands commands;
  // The plus sign turns the lambda into a function pointer, so that it is added like the named
  // functions.
  commands.add(
      "open", all_windows, +[]() -> Result<void> {
        return fail_with("Not opened: no key", Error{"no key", "", ErrorKind::keyMissing});
      });
  EXPECT_EQ(rt::run(commands.call({"main"}, "open", {})).error().kind, ErrorKind::keyMissing);
}

struct Login {
  std::string host;
  std::optional<std::string> team;
  std::vector<uint32_t> ports;
  SecureString password;
};
// Makes the members known by name, so a new member has to be listed here as well.
BOOST_DESCRIBE_STRUCT(Login, (), (host, team, ports, password))

Result<Login> log_in(Login login, std::string note) {
  // The second text is the detail for the log, which comes before the message there: "empty (No
  // note)".
  if (note.empty()) return fail("No note", "empty");
  return login;
}

TEST(Commands, LogOnlyTheValuesThatTheirLinesName) {
  constexpr Log log{"desk"};
  Commands commands;
  commands.add("log_in", all_windows, log_in, {"login", "note"});
  using enum LogLine::When;
  using enum Log::Level;
  // `result` has a value only after success and `error` only after a failure. A list is logged as
  // its length, so the two ports give "2 ports".
  commands.add_log(log, {{"log_in", begins, info, "{login.host} (team: {login.team}, {login.ports} ports)"},
                         {"log_in", succeeds, debug, "at {result.host}"},
                         {"log_in", fails, error, "not at {login.host}: {error}"}});

  test::CapturedLog written;
  // The host looks like a placeholder, to show that inserted values aren't searched for
  // placeholders again.
  json::object login{{"host", "{a}"}, {"team", "t"}, {"ports", {1, 2}}, {"password", "pass"}};
  ASSERT_TRUE(rt::run(commands.call({"main"}, "log_in", {{"login", login}, {"note", "note"}})));
  login.erase("team");
  EXPECT_FALSE(rt::run(commands.call({"main"}, "log_in", {{"login", login}, {"note", ""}})));
  EXPECT_EQ(written.text(),
            "info desk {a} (team: Some(\"t\"), 2 ports)\n"
            "debug desk at {a}\n"
            "info desk {a} (team: None, 2 ports)\n"
            "error desk not at {a}: empty (No note)\n");
}

TEST(Commands, RefuseLogLinesWithSecretOrUnknownValues) {
  Commands commands;
  commands.add("log_in", all_windows, log_in, {"login", "note"});
  // Lines are checked when they are added, not when the command runs. A secret is refused by
  // itself, within the whole login and within the result. `port` isn't a member, `user` isn't a
  // parameter, and there is no error after success.
  for (auto text : {"{login.password}", "{login}", "{login.port}", "{user}", "{result.password}", "{error}"})
    EXPECT_THROW(commands.add_log(Log{"desk"}, {{"log_in", LogLine::succeeds, Log::Level::info, text}}),
                 std::logic_error)
        << text;
  // A command that is just beginning has no result yet.
  EXPECT_THROW(
      commands.add_log(Log{"desk"}, {{"log_in", LogLine::begins, Log::Level::info, "{result.host}"}}),
      std::logic_error);
  EXPECT_THROW(commands.add_log(Log{"desk"}, {{"log_out", LogLine::begins, Log::Level::info, "out"}}),
               std::logic_error);
}

/// Text from servers and files may be invalid UTF-8.
TEST(Commands, AnswerInValidUtf8) {
  Commands commands;
  commands.add(
      "comment", all_windows, +[] {
        // Split in two because "b" is a hexadecimal digit, which would otherwise become part of
        // the escape sequence before it.
        return std::string(
            "a\xff"
            "b");
      });
  commands.add("refuse", all_windows, +[]() -> Result<void> { return fail("no \xc3"); });
  EXPECT_EQ(*rt::run(commands.call({"main"}, "comment", {})), "\"a\uFFFDb\"");
  // The byte c3 begins a character of two bytes, but the second is missing, so it is replaced as
  // well.
  EXPECT_EQ(rt::run(commands.call({"main"}, "refuse", {})).error().text, "no \uFFFD");
}

TEST(Commands, CanOnlyBeCalledFromTheirWindows) {
  Commands commands;
  commands.add("who", all_windows, who);
  commands.add("throws", main_window, throws);
  struct Case {
    std::string_view window, name;
    bool allowed;
  };
  // Detached windows are recognized by "detached-" with its hyphen, while "main" has to match
  // entirely, with the same case. An empty name is no command, so even the main window may not
  // call it.
  for (auto [window, name, allowed] : {
           Case{"main", "throws", true},
           Case{"detached-1", "throws", false},
           Case{"detached-", "who", true},
           Case{"detached", "who", false},
           Case{"Main", "who", false},
           Case{"main2", "who", false},
           Case{"main", "", false},
       })
    EXPECT_EQ(commands.may_call(window, name), allowed) << window << " " << name;
}

/// A call that began before the states were replaced continues with the old ones.
TEST(Commands, KeepTheirStatesWhenThoseAreReplaced) {
  struct Changing : States {
    void* find(const std::type_info& type) override { return type == typeid(Store) ? &store : nullptr; }
    Store store;
  };
  auto now = std::make_shared<Changing>();
  std::weak_ptr<Changing> first = now;
  Commands commands;
  // Returns a copy of the pointer, so a call can own the states it began with while `now` moves
  // on.
  commands.share_current([&] { return now; });
  // Static because the command below must not capture anything to be usable as a function pointer.
  static bool may_end = false;
  commands.add(
      "store_wait", all_windows, +[](Store& store) -> Task<size_t> {
        while (!may_end) co_await rt::sleep_for(std::chrono::milliseconds(1));
        store.names.emplace_back("a");
        co_return store.names.size();
      });
  rt::run([&]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    std::optional<Answer> answer;
    // The coroutine gets references as parameters instead of captures, because the lambda is a
    // temporary that is gone before the coroutine ends.
    rt::spawn(executor, [](Commands& commands, std::optional<Answer>& answer) -> Task<> {
      answer = co_await commands.call({"main"}, "store_wait", json::object());
    }(commands, answer));
    // Lets the spawned call begin and take the first states. Without this pause they could be
    // replaced before it had them.
    co_await rt::sleep_for({});
    now = std::make_shared<Changing>();
    // `now` holds the new states already, so it must be the waiting call that keeps the old ones.
    EXPECT_FALSE(first.expired());
    may_end = true;
    while (!answer) co_await rt::sleep_for(std::chrono::milliseconds(1));
    // The call added its name to the old store, making one there, and the new store stays empty.
    // Once the call has ended, nothing holds the old states.
    EXPECT_EQ(**answer, "1");
    EXPECT_TRUE(now->store.names.empty());
    EXPECT_TRUE(first.expired());
  }());
}

}  // namespace
}  // namespace vostel::bridge
