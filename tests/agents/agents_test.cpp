#include <gmock/gmock.h>

#include <sys/stat.h>

#include <fstream>

#include "base/file.h"
#include "sessions/root/swapper.h"
#include "support/agent_page.h"
#include "support/full_disk.h"
#include "support/relay.h"

namespace vostel::agents {
namespace {

using test::AgentPage;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

json::object command(std::string line) { return {{"server", "box"}, {"command", std::move(line)}}; }

json::value parsed(const AgentPage::Result& result) {
  EXPECT_FALSE(result.is_error) << result.text;
  return result.is_error ? json::object() : json::parse(result.text);
}

/// Waits for an agent's request to the user, and returns it.
json::value question(AgentPage& page) { return page.backend.next_payload("agents://approval-requested"); }
void answer(AgentPage& page, const json::value& question, std::string answer) {
  page.backend.call("agents_answer_approval", {{"id", question.at("id")}, {"answer", answer}});
}

std::string content(const fs::path& path) { return std::string(as_text(read_file(path).value())); }
fs::path path_in(const json::value& question) { return std::string(question.at("detail").as_string()); }

/// Gives the host's entry another address, at which its key is known as well. Agents' rights still name the
/// old one.
void move_host(AgentPage& page) {
  page.add_host("box", page.server.port(), {{"host", "localhost"}});
  page.connect("moved");
  page.backend.call("ssh_disconnect", {{"sessionId", "moved"}});
}

/// Gives the host a sudo that needs no password, and writes a line into "sudo-log" each time.
void install_sudo(const fs::path& home) {
  fs::create_directory(home / "bin");
  std::ofstream(home / "bin" / "sudo") << "#!/bin/sh\necho >>sudo-log\nshift 2\nexec \"$@\"\n";
  fs::permissions(home / "bin" / "sudo", fs::perms::owner_all);
  std::ofstream(home / ".bashrc") << "PATH=$HOME/bin:$PATH\n";
}

TEST(Agents, RunCommandsOnAConnectionOfTheirOwn) {
  AgentPage page;
  auto first = page.connect_and_call("run_command", command(" echo out; echo err >&2; exit 3 "));
  EXPECT_EQ(first.text, "exit_code: 3\nstdout:\nout\nstderr:\nerr\n");
  EXPECT_FALSE(first.is_error);
  EXPECT_EQ(page.call("run_command", {{"server", "BOX "}, {"command", "true"}}).text,
            "exit_code: 0\nstdout: (empty)\nstderr: (empty)\n");
  EXPECT_EQ(page.server.connections(), 1);

  auto long_output = page.call("run_command", command("head -c 100000 /dev/zero | tr '\\0' x")).text;
  EXPECT_THAT(long_output, HasSubstr("x\n…\nx"));
  EXPECT_THAT(long_output, HasSubstr("(34464 bytes of stdout were left out in the middle)"));
  auto sudo = "echo 'sudo: a terminal is required to read the password' >&2; exit 1";
  EXPECT_THAT(page.call("run_command", command(sudo)).text,
              HasSubstr("\nhint: sudo requires a password here"));
  auto background = command("sleep 9 & echo started");
  background["timeout_seconds"] = 1;
  EXPECT_THAT(page.call("run_command", background).text,
              AllOf(StartsWith("exit_code: 0\noutput_open: "), HasSubstr("\nstdout:\nstarted\n")));
  EXPECT_EQ(page.call("run_command", command("  ")).text, "The command is empty.");
  EXPECT_THAT(page.call("run_command", {{"server", "other"}, {"command", "id"}}).text,
              HasSubstr("Call list_servers."));
  EXPECT_EQ(page.call("Run_command").text, "vostel has no tool \"Run_command\".");
  EXPECT_THAT(page.call("run_command").text, StartsWith("Invalid arguments: missing field `server`"));
}

TEST(Agents, ReportALostConnectionAndOpenANewOne) {
  AgentPage page;
  page.connect_and_call("run_command", command("true"));
  auto lost = page.call("run_command", command("kill -KILL $PPID; sleep 5"));
  EXPECT_TRUE(lost.is_error);
  EXPECT_THAT(lost.text, StartsWith("exit_code: unknown\nconnection_lost: "));
  EXPECT_EQ(page.connect_and_call("run_command", command("echo again")).text,
            "exit_code: 0\nstdout:\nagain\nstderr: (empty)\n");
}

TEST(Agents, OpenANewConnectionWhenTheHostDoesNotRespond) {
  AgentPage page;
  test::Relay network(page.server.port());
  page.add_host("box", network.port());
  page.connect("known");
  page.connect_and_call("run_command", command("true"));
  network.pull();
  auto call = page.begin("run_command", command("echo again"));
  auto asked = page.backend.next_payload("agents://prepare-host");
  network.plug();
  page.backend.call("agents_bridge_answer",
                    {{"requestId", asked.at("requestId")}, {"value", json::object()}});
  EXPECT_THAT(call.get().text, HasSubstr("again"));
}

TEST(Agents, AreToldToUseATerminalWhenAPasswordIsNotStored) {
  AgentPage page;
  page.add_host("box", page.server.port(), {{"authType", "password"}});
  EXPECT_EQ(page.connect_and_call("run_command", command("true")).text,
            "Failed to connect: Authentication failed: Password authentication requires password field. "
            "Use open_terminal, where the user can type it.");
}

TEST(Agents, NeedAnAccessKeyAndAnUnlockedVault) {
  AgentPage page;
  auto status = [&](std::string key, std::map<std::string, std::string> fields = {}) {
    auto answer =
        AgentPage::post(page.port, key, R"({"jsonrpc":"2.0","id":1,"method":"ping"})", std::move(fields));
    return std::to_string(answer.result_int()) + " " + answer.body();
  };
  EXPECT_THAT(status(page.token), StartsWith("200 "));
  EXPECT_EQ(status(page.token, {{"Origin", "https://example.org"}}),
            "403 vostel's agent server does not answer web pages.");
  EXPECT_EQ(status(page.token, {{"Host", "rebound.example"}}), "403 Unexpected Host header.");
  EXPECT_THAT(status("vostel_wrong"), StartsWith("401 Unknown access key."));
  auto is_noted = [&] {
    return page.backend.call("agents_get_state").at("keys").at(0).as_object().contains("lastUsedAt");
  };
  for (int i = 0; i < 200 && !is_noted(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_TRUE(is_noted());

  page.backend.call("km_logout");
  EXPECT_EQ(status(page.token),
            "503 vostel is locked or signed out. Unlock it to let AI agents reach your servers.");
  EXPECT_EQ(status(page.token, {{"Origin", ""}}), "403 vostel's agent server does not answer web pages.");
  page.backend.call("km_local_vault_unlock", {{"input", {{"userId", page.user_id}, {"password", ""}}}});
  page.backend.call("agents_get_state");
  EXPECT_THAT(status(page.token), StartsWith("200 "));
  page.backend.call("agents_set_enabled", {{"enabled", false}});
  EXPECT_EQ(status(page.token), "0 ");
}

TEST(Agents, WaitForTheUserAndFetchTheResultLater) {
  AgentPage page({{"commands", "allowlist"}, {"files", "none"}, {"rules", {"id"}}});
  auto parked = page.call_once("run_command", command("echo\u200b hi"));
  EXPECT_THAT(parked.text, StartsWith("status: waiting_for_approval\nrequest_id: "));
  auto asked = question(page);
  EXPECT_EQ(asked.at("detail"), "echo⟨U+200B⟩ hi");
  EXPECT_EQ(asked.at("agentName"), "Agent");
  EXPECT_FALSE(asked.as_object().contains("rule"));
  EXPECT_THAT(
      page.backend.notifications().shown(),
      ElementsAre(
          "Agent needs your approval: It wants to run a command on Box. Open vostel to allow or deny it."));
  auto request = AgentPage::request_of(parked);
  answer(page, asked, "deny");
  EXPECT_EQ(page.call("await_request", request).text, "The user denied this in vostel.");
  EXPECT_THAT(page.call("await_request", request).text, StartsWith("No such request"));
  EXPECT_THAT(page.backend.notifications().shown(), ElementsAre(""));

  auto always = page.begin("run_command", command("echo hi"));
  asked = question(page);
  EXPECT_EQ(asked.at("rule"), "echo hi");
  answer(page, asked, "always");
  page.answer_window("agents://prepare-host");
  EXPECT_THAT(always.get().text, HasSubstr("hi\n"));
  EXPECT_THAT(page.call("run_command", command("echo  hi")).text, HasSubstr("hi\n"));
  auto state = page.backend.call("agents_get_state");
  EXPECT_EQ(state.at("hosts").at("box").at("rules"), (json::array{"id", "echo hi"}));

  auto log = page.backend.call("agents_list_activity").as_array();
  std::vector<std::string> outcomes;
  for (auto& entry : log) outcomes.emplace_back(entry.at("outcome").as_string());
  EXPECT_THAT(outcomes, ElementsAre("denied", "approved", "allowed"));
}

/// Calls don't return before their result is ready, however busy the computer is.
struct Patience {
  std::chrono::milliseconds usual =
      std::exchange(test::Backend::longest_agent_call, std::chrono::seconds(30));
  ~Patience() { test::Backend::longest_agent_call = usual; }
};

TEST(Agents, WithdrawARequestWhenTheyCancelTheirCall) {
  Patience patience;
  AgentPage page({{"commands", "ask"}, {"files", "none"}});
  auto cancel = [&] {
    AgentPage::post(page.port, page.token,
                    R"({"jsonrpc":"2.0","method":"notifications/cancelled","params":{"requestId":1}})");
    return page.backend.call("agents_get_state").at("approvals").as_array().size();
  };
  auto first = page.begin("run_command", command("touch first"));
  auto asked = question(page);
  auto second = page.begin("run_command", command("touch second"));
  question(page);
  EXPECT_EQ(cancel(), 2);  // both calls have this id
  answer(page, asked, "deny");
  first.get();
  EXPECT_EQ(cancel(), 0);
  EXPECT_EQ(second.get().text, "You cancelled this request.");
  auto log = page.backend.call("agents_list_activity").as_array();
  EXPECT_FALSE(log[0].as_object().contains("cancelled"));
  EXPECT_EQ(log[1].at("cancelled"), true);
  EXPECT_FALSE(log[1].as_object().contains("message"));
}

/// Waits until the log has `count` entries, and returns the last one.
json::value last_of_log(AgentPage& page, size_t count) {
  json::array log;
  while ((log = page.backend.call("agents_list_activity").as_array()).size() < count)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return log.back();
}

TEST(Agents, FetchAResultAfterLosingTheirConnection) {
  AgentPage page;
  page.connect_and_call("run_command", command("true"));
  auto parked = page.call_once("run_command", command("until [ -e end ]; do sleep 0.02; done; echo out"));
  auto request = AgentPage::request_of(parked);
  json::object message{{"jsonrpc", "2.0"},
                       {"id", 1},
                       {"method", "tools/call"},
                       {"params", {{"name", "await_request"}, {"arguments", request}}}};
  auto body = json::serialize(message);
  boost::asio::io_context context;
  boost::asio::ip::tcp::socket socket(context);
  socket.connect({boost::asio::ip::address_v4::loopback(), page.port});
  boost::asio::write(socket, boost::asio::buffer(fmt::format(
                                 "POST /mcp HTTP/1.1\r\nHost: localhost:{}\r\nAuthorization: Bearer {}\r\n"
                                 "Content-Length: {}\r\n\r\n{}",
                                 page.port, page.token, body.size(), body)));
  socket.close();
  std::ofstream(page.server.home() / "end");
  last_of_log(page, 2);
  EXPECT_THAT(page.call("await_request", request).text, HasSubstr("out"));
}

TEST(Agents, LearnThatACommandIsUnfinishedWhenVostelIsLockedOrQuits) {
  Patience patience;
  using End = std::function<void(AgentPage&)>;
  const auto told = "vostel was locked or quit before this was finished. The server may still finish it.";
  for (auto& end : {End([](auto& page) { page.backend.call("km_logout"); }),
                    End([](auto& page) { page.backend.restart(); })}) {
    AgentPage page;
    auto running = page.begin("run_command", command("touch begun; sleep 20"));
    page.answer_window("agents://prepare-host");
    while (!fs::exists(page.server.home() / "begun"))
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(page.backend.call("window.losses"),
              json::array{"What AI agents are doing on Box will be stopped."});
    end(page);
    EXPECT_EQ(running.get().text, told);
    page.backend.call("km_local_vault_unlock", {{"input", {{"userId", page.user_id}, {"password", ""}}}});
    auto entry = last_of_log(page, 1);
    EXPECT_EQ(entry.at("detail"), "touch begun; sleep 20");
    EXPECT_EQ(entry.at("outcome"), "failed");
    EXPECT_EQ(entry.at("message"), told);
  }
}

TEST(Agents, CannotBreakAConnectionThatOthersUse) {
  AgentPage page;
  auto file = [](std::string path, json::object more = {}) {
    more.insert({{"server", "box"}, {"path", path}});
    return more;
  };
  const std::string nul("a\0b", 3);
  page.connect_and_call("write_file", file("notes", {{"content", "x"}}));
  EXPECT_EQ(page.call("run_command", command(nul)).text, "The command cannot contain a NUL character.");
  for (std::string tool : {"list_directory", "read_file"})
    EXPECT_EQ(page.call(tool, file(nul)).text, "The path cannot contain a NUL character.");
  EXPECT_EQ(page.call("write_file", file(nul, {{"content", ""}})).text,
            "The path cannot contain a NUL character.");

  ASSERT_EQ(mkfifo((page.server.home() / "pipe").c_str(), 0600), 0);
  EXPECT_EQ(page.call("read_file", file("pipe")).text, "Could not open pipe: It is not a regular file.");
  EXPECT_EQ(page.call("write_file", file("pipe", {{"content", ""}})).text,
            "Could not open pipe: It is not a regular file.");
  EXPECT_EQ(parsed(page.call("read_file", file("notes"))).at("content"), "x");
  EXPECT_EQ(page.server.connections(), 1);
}

// The system never answers a reader of this file, though its mode says that it's a regular one.
TEST(Agents, ReadFilesWhileAnotherFileBlocksItsReader) {
  if (access("/proc/kmsg", R_OK) != 0) GTEST_SKIP() << "Only root can read /proc/kmsg";
  AgentPage page;
  auto find_reader = [&]() -> pid_t {
    for (auto& process : fs::directory_iterator("/proc")) {
      std::error_code ended;
      if (fs::read_symlink(process.path() / "cwd", ended) != page.server.home()) continue;
      for (auto& file : fs::directory_iterator(process.path() / "fd", ended))
        if (fs::read_symlink(file, ended) == "/proc/kmsg") return std::stoi(process.path().filename());
    }
    return 0;
  };
  page.connect_and_call("write_file", {{"server", "box"}, {"path", "notes"}, {"content", "x"}});
  auto blocked = page.begin("read_file", {{"server", "box"}, {"path", "/proc/kmsg"}});
  pid_t reader;
  while (!(reader = find_reader())) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(parsed(page.call("read_file", {{"server", "box"}, {"path", "notes"}})).at("content"), "x");
  kill(reader, SIGKILL);
  EXPECT_TRUE(blocked.get().is_error);
}

/// Commands that run until this is destroyed.
class RunningCommands {
 public:
  RunningCommands(AgentPage& page, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      auto pipe = page.server.home() / ("pipe" + std::to_string(i));
      EXPECT_EQ(mkfifo(pipe.c_str(), 0600), 0);
      results_.push_back(page.begin("run_command", command("cat " + pipe.filename().string())));
      pipes_.emplace_back(pipe);  // waits for the reader
    }
  }
  ~RunningCommands() { pipes_.clear(); }

 private:
  std::vector<std::future<AgentPage::Result>> results_;
  std::vector<std::ofstream> pipes_;
};

TEST(Agents, BeginCommandsOnlyWhileTheyAreStillAllowed) {
  json::object levels{{"commands", "allowlist"}, {"files", "read"}, {"rules", {"cat *", "touch late"}}};
  AgentPage page(levels);
  page.connect_and_call("run_command", command("cat /etc/hostname"));
  std::optional<RunningCommands> running(std::in_place, page, 4);
  auto waiting = page.call_once("run_command", command("touch late"));
  EXPECT_THAT(waiting.text, StartsWith("status: running"));

  // The user's approval is for now, so it waits for no other command.
  auto approved = page.begin("run_command", command("touch approved"));
  answer(page, question(page), "once");
  EXPECT_EQ(approved.wait_for(std::chrono::seconds(20)), std::future_status::ready);

  levels["rules"] = json::array{"cat *"};
  page.share(levels);
  running.reset();
  EXPECT_EQ(page.call("await_request", AgentPage::request_of(waiting)).text,
            "The rule that allowed this was removed before it began. Try again.");
  EXPECT_FALSE(fs::exists(page.server.home() / "late"));
  EXPECT_THAT(approved.get().text, StartsWith("exit_code: 0"));
}

TEST(Agents, WorkWithAnyLimitOfProgramsPerConnection) {
  for (size_t limit : {1, 2}) {
    SCOPED_TRACE(limit);
    AgentPage page({{"commands", "full"}, {"files", "readWrite"}, {"filesAsRoot", true}},
                   "MaxSessions " + std::to_string(limit));
    install_sudo(page.server.home());
    std::ofstream(page.server.home() / "notes") << "text";
    page.connect_and_call("run_command", command("true"));
    json::object notes{{"server", "box"}, {"path", "notes"}};
    {
      RunningCommands running(page, limit);
      EXPECT_EQ(parsed(page.call("read_file", notes)).at("content"), "text");
    }
    notes["as_root"] = true;
    EXPECT_EQ(parsed(page.call("read_file", notes)).at("content"), "text");
    EXPECT_THAT(page.call("run_command", command("cat notes")).text,
                StartsWith("exit_code: 0\nstdout:\ntext"));

    // Stopping an agent ends all connections.
    page.backend.call("agents_set_host_share", {{"hostId", "box"}, {"share", nullptr}});
    while (page.server.connections() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

// A file without a size may never answer its reader. For the login user, another channel is opened meanwhile.
TEST(Agents, BecomeRootOnceWhileFilesWithoutASizeAreRead) {
  AgentPage page({{"commands", "full"}, {"files", "read"}, {"filesAsRoot", true}});
  install_sudo(page.server.home());
  std::ofstream(page.server.home() / "empty");
  json::object empty{{"server", "box"}, {"path", "empty"}, {"as_root", true}};
  page.connect_and_call("read_file", empty);
  std::vector<std::future<AgentPage::Result>> readers;
  for (int i = 0; i < 20; ++i) readers.push_back(page.begin("read_file", empty));
  for (auto& reader : readers) EXPECT_EQ(parsed(reader.get()).at("bytes"), 0);
  EXPECT_EQ(content(page.server.home() / "sudo-log"), "\n");
}

TEST(Agents, CannotReadWhatProgramsWereGiven) {
  AgentPage page;
  static const std::string typed = "a passphrase";
  auto memory = "/proc/" + std::to_string(getpid()) + "/mem";
  page.connect_and_call("list_directory", {{"server", "box"}});
  json::object read{{"server", "box"},
                    {"path", memory},
                    {"offset", reinterpret_cast<uintptr_t>(typed.data())},
                    {"max_bytes", typed.size()}};
  EXPECT_THAT(page.call("read_file", read).text, HasSubstr("may contain passwords"));
  auto program = fs::path(memory).parent_path();
  fs::create_symlink(program, page.server.home() / "link");
  auto content = [&](std::string path) {
    return page.call("read_file", {{"server", "box"}, {"path", path}}).text;
  };
  for (std::string path :
       {(program / "environ").string(), (program / "task" / program.filename() / "cmdline").string(),
        std::string("/proc/self/environ"), std::string("link/environ")})
    EXPECT_THAT(content(path), HasSubstr("may contain passwords")) << path;
  EXPECT_THAT(content("link/status"), HasSubstr("VmRSS"));
  EXPECT_THAT(content("/proc/meminfo"), HasSubstr("MemTotal"));
  EXPECT_THAT(content("/proc/net/dev"), HasSubstr("lo:"));
}

// Rights are checked when they are used, not only when the request was made.
TEST(Agents, RunNothingAfterTheyLostTheRightMeanwhile) {
  Patience patience;
  struct Case {
    std::string name;
    std::function<void(AgentPage&)> take_away;
    std::string text;
  };
  for (auto& [name, take_away, text] : std::vector<Case>{
           {"key",
            [](auto& page) {
              auto key = page.backend.call("agents_get_state").at("keys").at(0).at("id");
              page.backend.call("agents_revoke_key", {{"id", key}});
            },
            "This access key was revoked in vostel."},
           {"share",
            [](auto& page) {
              page.backend.call("agents_set_host_share", {{"hostId", "box"}, {"share", nullptr}});
            },
            "This server is no longer shared with AI agents."},
           {"level", [](auto& page) { page.share({{"commands", "ask"}, {"files", "none"}}); },
            "The user lowered what AI agents may do on this server while being asked. Try again."},
           {"team",
            [](auto& page) {
              json::object label{{"name", "Box"},
                                 {"hostname", "127.0.0.1"},
                                 {"port", page.server.port()},
                                 {"teamId", "strict"}};
              page.backend.call("agents_update_labels", {{"labels", {{"box", label}}}});
            },
            "This server's team does not allow AI agents."},
           {"address",
            [](auto& page) {
              move_host(page);
              json::object label{{"name", "Box"}, {"hostname", "localhost"}, {"port", page.server.port()}};
              page.backend.call("agents_update_labels", {{"labels", {{"box", label}}}});
            },
            "This server changed while vostel was waiting for the user. Try again."},
           {"entry", move_host, "This server has just been changed in vostel. Try again."},
       }) {
    SCOPED_TRACE(name);
    AgentPage page;
    auto call = page.begin("run_command", command("touch done"));
    auto asked = page.backend.next_payload("agents://prepare-host");
    take_away(page);
    page.backend.call("agents_bridge_answer",
                      {{"requestId", asked.at("requestId")}, {"value", json::object()}});
    EXPECT_EQ(call.get().text, text);
    EXPECT_FALSE(fs::exists(page.server.home() / "done"));
  }
}

TEST(Agents, GoOnWhileTheirHostIsRenamed) {
  AgentPage page;
  auto home = page.server.home();
  page.connect_and_call("run_command", command("true"));
  auto call = page.begin("run_command", command("touch begun; until [ -e end ]; do sleep 0.02; done; id"));
  while (!fs::exists(home / "begun")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // An earlier version saved no way, and not the user name of an identity.
  json::object label{{"name", "New name"},
                     {"hostname", "127.0.0.1"},
                     {"port", page.server.port()},
                     {"way", ""},
                     {"username", test::Sshd::user}};
  page.backend.call("agents_update_labels", {{"labels", {{"box", label}}}});
  std::ofstream(home / "end");
  EXPECT_THAT(call.get().text, HasSubstr("uid="));
  EXPECT_THAT(page.call("run_command", {{"server", "New name"}, {"command", "id"}}).text, HasSubstr("uid="));
}

TEST(Agents, AskOnAHostWithANewAddressUntilTheUserConfirms) {
  AgentPage page({{"commands", "full"}, {"files", "read"}});
  page.connect_and_call("run_command", command("true"));
  move_host(page);
  json::object label{{"name", "Box"}, {"hostname", "localhost"}, {"port", page.server.port()}};
  page.backend.call("agents_update_labels", {{"labels", {{"box", label}}}});
  EXPECT_EQ(page.call("list_directory", {{"server", "box"}}).text,
            "Files on this server are not shared with AI agents.");
  auto running = page.begin("run_command", command("id"));
  answer(page, question(page), "deny");
  EXPECT_EQ(running.get().text, "The user denied this in vostel.");

  json::object box{{"hostIds", {"box"}}};
  EXPECT_EQ(page.backend.call("agents_acknowledge_hosts", box), json::array{"box"});
  EXPECT_EQ(page.backend.call("agents_acknowledge_hosts", box), json::array());
  EXPECT_THAT(page.connect_and_call("run_command", command("id")).text, HasSubstr("uid="));
}

/// An agent that believes that nothing was done would do it again.
TEST(Agents, LearnThatACommandIsUnfinishedWhenTheyLoseTheRightToIt) {
  Patience patience;
  AgentPage page;
  page.connect_and_call("run_command", command("true"));
  auto lose = [&](const std::function<void()>& take_away) {
    auto begun = page.server.home() / "begun";
    auto call = page.begin("run_command", command("touch begun; sleep 1000"));
    while (!fs::exists(begun)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    fs::remove(begun);
    take_away();
    EXPECT_EQ(call.get().text,
              "What you may do on this server was changed before this was finished. The server may still "
              "finish it.");
  };
  lose([&] { page.share({{"commands", "ask"}, {"files", "none"}}); });
  page.share({{"commands", "full"}, {"files", "none"}});
  page.connect_and_call("run_command", command("true"));
  lose([&] {
    auto key = page.backend.call("agents_get_state").at("keys").at(0).at("id");
    page.backend.call("agents_revoke_key", {{"id", key}});
  });
}

TEST(Agents, StopWorkingWhenTheUserSignsOut) {
  AgentPage page;
  page.connect_and_call("run_command", command("true"));
  auto running = page.begin("run_command", command("sleep 20; touch done"));
  auto asking = page.begin("open_terminal", {{"server", "box"}});
  auto asked = page.backend.next_payload("agents://open-terminal");
  page.backend.call("km_logout");
  EXPECT_TRUE(running.get().is_error);
  EXPECT_TRUE(asking.get().is_error);
  EXPECT_EQ(page.backend.call("agents_bridge_answer", {{"requestId", asked.at("requestId")}}), false);
  EXPECT_THAT(page.backend.error_of("agents_get_state"), StartsWith("vostel is locked"));
}

TEST(Agents, ListReadAndWriteFiles) {
  AgentPage page;
  auto file = [](std::string path, json::object more = {}) {
    more["server"] = "box";
    more["path"] = std::move(path);
    return more;
  };
  EXPECT_EQ(page.connect_and_call("write_file", file("notes", {{"content", "ein Ä"}})).text,
            "Wrote 6 bytes to notes.");
  EXPECT_EQ(page.call("write_file", file("notes", {{"content_base64", "/w=="}, {"append", true}})).text,
            "Appended 1 bytes to notes.");
  auto read = parsed(page.call("read_file", file("notes")));
  EXPECT_EQ(read.at("encoding"), "base64");
  EXPECT_EQ(read.at("fileSize"), 7);
  read = parsed(page.call("read_file", file("notes", {{"offset", 4}, {"max_bytes", 2}})));
  EXPECT_EQ(read.at("content"), "Ä");
  EXPECT_EQ(read.at("truncated"), true);
  read = parsed(page.call("read_file", file("notes", {{"max_bytes", 5}})));  // ends within the "Ä"
  EXPECT_EQ(read.at("content"), "ein ");
  EXPECT_EQ(read.at("bytes"), 4);
  EXPECT_EQ(parsed(page.call("read_file", file("notes", {{"offset", 4}, {"max_bytes", 1}}))).at("bytes"), 1);
  EXPECT_EQ(parsed(page.call("read_file", file("notes", {{"offset", 20}}))).at("bytes"), 0);
  EXPECT_EQ(parsed(page.call("read_file", file("notes", {{"offset", UINT64_MAX}}))).at("bytes"), 0);
  EXPECT_EQ(page.call("read_file", file("missing")).text, "Could not open missing: No such file");

  auto folder = page.server.home() / "many";
  fs::create_directory(folder);
  for (int i = 0; i < 1000; ++i) std::ofstream(folder / std::to_string(i));
  auto listing = parsed(page.call("list_directory", file("many")));
  EXPECT_EQ(listing.at("entries").as_array().size(), 1000);
  EXPECT_EQ(listing.at("truncated"), false);
  EXPECT_EQ(listing.at("entries").at(1).at("name"), "1");
  std::ofstream(folder / "one more");
  EXPECT_EQ(parsed(page.call("list_directory", file("many"))).at("truncated"), true);

  EXPECT_THAT(page.call("write_file", file("x")).text, StartsWith("Give the content"));
  EXPECT_THAT(page.call("write_file", file(" ", {{"content", ""}})).text, "The path is empty.");
  EXPECT_THAT(page.call("read_file", file("notes", {{"as_root", true}})).text,
              HasSubstr("not shared as root"));

  page.share({{"commands", "ask"}, {"files", "readWrite"}});
  for (bool append : {true, false}) {
    auto writing = page.begin("write_file", file("notes", {{"content", "x"}, {"append", append}}));
    if (append) page.answer_window("agents://prepare-host");
    auto asked = question(page);
    EXPECT_EQ(asked.as_object().contains("append"), append);
    answer(page, asked, "deny");
    writing.get();
  }
}

TEST(Agents, KeepAFilesOldContentWhenTheDiskIsFull) {
  AgentPage page({{"commands", "full"}, {"files", "readWrite"}}, "Subsystem sftp /bin/sh sftp");
  auto home = page.server.home();
  std::ofstream(home / "sftp") << "trap '' XFSZ; ulimit -f 1; exec /usr/lib/openssh/sftp-server\n";
  std::ofstream(home / "settings") << "old";
  json::object write{{"server", "box"}, {"path", "settings"}, {"content", std::string(5000, 'x')}};
  EXPECT_EQ(page.connect_and_call("write_file", write).text,
            "Could not write settings: Failure; the file has its old content.");
  EXPECT_EQ(content(home / "settings"), "old");
}

TEST(Agents, FinishAFileThatTheyAreWritingWhenVostelIsLockedOrQuits) {
  using End = std::function<void(AgentPage&)>;
  for (auto& end : {End([](auto& page) { page.backend.call("km_logout"); }),
                    End([](auto& page) { page.backend.restart(); })}) {
    AgentPage page({{"commands", "full"}, {"files", "readWrite"}}, "Subsystem sftp /bin/sh sftp");
    auto home = page.server.home();
    // The server gets the beginning of the new content, and the rest only later.
    std::ofstream(home / "sftp") << "{ dd bs=1 count=50000 status=none; until [ -e go-on ]; do sleep 0.01; "
                                    "done; cat; } | /usr/lib/openssh/sftp-server\n";
    std::ofstream(home / "settings") << "old";
    std::string text(200'000, 'x');
    auto writing = page.begin("write_file", {{"server", "box"}, {"path", "settings"}, {"content", text}});
    page.answer_window("agents://prepare-host");
    while (fs::file_size(home / "settings") == 3) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    auto ending = std::async(std::launch::async, [&] { end(page); });
    writing.get();
    std::ofstream(home / "go-on");
    ending.get();
    auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    while (content(home / "settings") != text && std::chrono::steady_clock::now() < latest)
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(fs::file_size(home / "settings"), text.size());
  }
}

TEST(Agents, WriteOnlyTheFileThatTheUserHasRead) {
  AgentPage page({{"commands", "ask"}, {"files", "readWrite"}});
  auto home = fs::canonical(page.server.home());
  fs::create_directory(home / "keys");
  std::ofstream(home / "keys" / "allowed") << "mine";
  fs::create_symlink("keys", home / "docs");
  fs::create_symlink("docs/allowed", home / "todo");
  page.connect_and_call("read_file", {{"server", "box"}, {"path", "todo"}});
  auto write = [&] {
    return page.begin("write_file", {{"server", "box"}, {"path", "todo"}, {"content", "x"}});
  };

  auto writing = write();
  auto asked = question(page);
  EXPECT_EQ(path_in(asked), home / "keys" / "allowed");
  fs::rename(home / "keys", home / "old");
  fs::create_directory(home / "keys");
  fs::create_symlink("../old/allowed", home / "keys" / "allowed");
  answer(page, asked, "once");
  EXPECT_THAT(writing.get().text, StartsWith("This path no longer leads to "));
  EXPECT_EQ(content(home / "old" / "allowed"), "mine");

  writing = write();
  answer(page, question(page), "once");
  EXPECT_EQ(writing.get().text, "Wrote 1 bytes to " + (home / "old" / "allowed").string() + ".");
  EXPECT_EQ(content(home / "old" / "allowed"), "x");
}

TEST(Agents, WriteAsRootOnlyWhereNoOtherAccountCanLeadThem) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files to another account";
  AgentPage page({{"commands", "full"}, {"files", "readWrite"}, {"filesAsRoot", true}});
  auto home = fs::canonical(page.server.home());
  install_sudo(home);
  constexpr uid_t other = 12345;
  auto site = home / "site";
  fs::create_directory(site);
  std::ofstream(home / "secret") << "root's";
  std::ofstream(site / "robots.txt") << "old";
  fs::create_symlink(home / "secret", site / "link");
  ASSERT_EQ(chown(site.c_str(), other, other), 0);
  ASSERT_EQ(lchown((site / "link").c_str(), other, other), 0);

  auto write = [&](std::string path, json::object more = {}) {
    more.insert({{"server", "box"}, {"path", path}, {"content", "new"}, {"as_root", true}});
    return page.begin("write_file", std::move(more));
  };
  auto linked = write("site/link");
  page.answer_window("agents://prepare-host");
  auto asked = question(page);
  EXPECT_EQ(path_in(asked), home / "secret");
  answer(page, asked, "deny");
  linked.get();

  // Appending changes the file in place.
  EXPECT_THAT(write("site/robots.txt", {{"append", true}}).get().text, StartsWith("Could not append to "));
  auto appending = write("secret", {{"append", true}});
  answer(page, question(page), "once");
  EXPECT_EQ(appending.get().text, "Appended 3 bytes to " + (home / "secret").string() + " as root.");
  EXPECT_EQ(content(home / "secret"), "root'snew");

  // Files that the system generates can only be changed in place.
  auto generated = write("/proc/" + std::to_string(getpid()) + "/oom_score_adj", {{"content", "0"}});
  answer(page, question(page), "once");
  EXPECT_THAT(generated.get().text, StartsWith("Wrote 1 bytes to /proc/"));

  for (int i = 0; i < 20; ++i) {
    auto writing = write("site/robots.txt");
    asked = question(page);
    EXPECT_EQ(path_in(asked), site / "robots.txt");
    {
      test::Swapper swapper(other, site / "robots.txt", site / "link");
      answer(page, asked, "once");
      writing.get();
    }
    ASSERT_EQ(content(home / "secret"), "root'snew");
    fs::remove(site / "robots.txt");
    fs::remove(site / "link");
    std::ofstream(site / "robots.txt") << "old";
    fs::create_symlink(home / "secret", site / "link");  // now it is root's own
  }
}

TEST(Agents, GetServerErrorsWithoutEscapeSequences) {
  AgentPage page({{"commands", "full"}, {"files", "read"}}, "Subsystem sftp /bin/sh sftp");
  // Responds to the first request, using its number, with an error in red.
  std::ofstream(page.server.home() / "sftp")
      << "head -c 9 >/dev/null; printf '\\0\\0\\0\\5\\2\\0\\0\\0\\3'\n"
         "head -c 5 >/dev/null; printf '\\0\\0\\0\\31\\145'; head -c 4\n"
         "printf '\\0\\0\\0\\4\\0\\0\\0\\10\\33[31mred\\0\\0\\0\\0'; cat >/dev/null\n";
  EXPECT_EQ(page.connect_and_call("list_directory", {{"server", "box"}}).text,
            "Could not list .: Failure: [31mred");
}

TEST(Agents, UseFilesAsRootWithoutSeeingThePassword) {
  AgentPage page({{"commands", "full"}, {"files", "read"}, {"filesAsRoot", true}});
  auto home = page.server.home();
  fs::create_directory(home / "bin");
  std::ofstream(home / "bin" / "sudo") << R"(#!/bin/sh
[ $1 = -n ] && exit 1
prompt=$(echo $3 | sed "s/%p/$(cat account || id -un)/")
shift 4
printf %s $prompt >&2
read -r password
[ $password = secret ] && exec "$@"
[ $password = echoed ] && echo "$password is wrong" >&2 && exit 1
printf %s "Sorry, try again. $prompt" >&2
read -r password  # like sudo, which waits for another one
)";
  fs::permissions(home / "bin" / "sudo", fs::perms::owner_all);
  std::ofstream(home / ".bashrc") << "PATH=$HOME/bin:$PATH\n";

  // The password is only for a host whose key the user has confirmed.
  auto read = page.begin("list_directory", {{"server", "box"}, {"as_root", true}});
  page.answer_window("agents://prepare-host");
  auto about_key = question(page);
  EXPECT_EQ(about_key.at("kind"), "hostKey");
  EXPECT_THAT(std::string(about_key.at("detail").as_string()), StartsWith("SHA256:"));
  answer(page, about_key, "deny");
  EXPECT_THAT(read.get().text, HasSubstr("did not confirm the server's host key"));

  // The host may print the password that was typed.
  read = page.begin("list_directory", {{"server", "box"}, {"as_root", true}});
  answer(page, question(page), "once");
  page.backend.call("agents_answer_password", {{"id", question(page).at("id")}, {"password", "echoed"}});
  EXPECT_THAT(read.get().text, testing::Not(HasSubstr("echoed")));

  // sudo may require another account's password. Then the user's own isn't sent.
  std::ofstream(home / "account") << "operator";
  read = page.begin("list_directory", {{"server", "box"}, {"as_root", true}});
  for (std::string password : {"own", "wrong", "secret"}) {
    auto asked = question(page);
    EXPECT_EQ(asked.at("kind"), "sudoPassword");
    EXPECT_EQ(asked.at("username"), password == "own" ? test::Sshd::user : "operator");
    EXPECT_EQ(asked.as_object().contains("wrongPassword"), password == "secret");
    page.backend.call("agents_answer_password", {{"id", asked.at("id")}, {"password", password}});
  }
  EXPECT_THAT(read.get().text, HasSubstr("\"name\": \"bin\""));
  EXPECT_THAT(page.call("list_directory", {{"server", "box"}, {"as_root", true}}).text, HasSubstr("\"bin\""));
}

TEST(Agents, ShareTerminalsWithTheUser) {
  AgentPage page;
  auto open = [&](std::string session) {
    auto opening = page.begin("open_terminal", {{"server", "box"}});
    auto asked = page.backend.next_payload("agents://open-terminal");
    page.connect(session);
    page.backend.call("ssh_resize_terminal", {{"sessionId", session}, {"cols", 120}, {"rows", 10}});
    page.type(session, "PS1='$ '; clear; echo re''ady\r");
    page.read_until(session, "ready");
    page.backend.call("agents_bridge_answer",
                      {{"requestId", asked.at("requestId")}, {"value", {{"sessionId", session}}}});
    auto opened = parsed(opening.get());
    EXPECT_THAT(std::string(opened.at("screen").as_string()), HasSubstr("ready"));
    return json::object{{"terminal_id", opened.at("terminal_id")}};
  };
  auto with = [](json::object terminal, json::object more) {
    terminal.insert(more.begin(), more.end());
    return terminal;
  };
  auto terminal = open("tab");
  EXPECT_EQ(page.call("terminal_send",
                      with(terminal, {{"text", "echo $((6*7)); printf %0110d 1"}, {"enter", true}}))
                .text,
            "Sent. Read the output with terminal_read.");
  std::string output;
  json::value read;
  while (!output.contains("0001")) {
    read = parsed(page.call("terminal_read", with(terminal, {{"screen", true}})));
    output += read.at("output").as_string();
  }
  EXPECT_THAT(output, HasSubstr("\n42\n"));
  EXPECT_THAT(std::string(read.at("screen").as_string()),
              HasSubstr(std::string(109, '0') + "1"));  // on one row
  EXPECT_EQ(page.call("terminal_send", with(terminal, {{"key", "Enter"}})).text, "Unknown key \"Enter\".");

  // Other agents' terminals aren't found.
  auto other = page.new_key("Other");
  EXPECT_EQ(page.call("terminal_read", terminal, other).text,
            "No such terminal. Open one with open_terminal.");

  auto reading = page.begin("terminal_read", with(terminal, {{"wait_ms", 10'000}}));
  EXPECT_EQ(page.backend.call("agents_terminal_take_over", {{"sessionId", "tab"}}), true);
  EXPECT_THAT(page.call("terminal_send", with(terminal, {{"text", "x"}})).text,
              StartsWith("The user took this terminal over"));
  EXPECT_EQ(page.backend.call("agents_terminal_info", {{"sessionId", "tab"}}).at("takenOver"), true);
  reading.get();
  EXPECT_EQ(page.call("close_terminal", terminal).text, "Closed.");
  page.type("tab", "echo still $((1+1))\r");
  page.read_until("tab", "still 2");

  // The last output is kept for an agent that reads it late.
  terminal = open("second");
  page.call("terminal_send", with(terminal, {{"text", "echo last words; exit"}, {"enter", true}}));
  page.end_of("second");
  read = parsed(page.call("terminal_read", terminal));
  EXPECT_THAT(std::string(read.at("output").as_string()), HasSubstr("last words"));
  EXPECT_EQ(read.at("closed"), true);
  EXPECT_EQ(page.call("terminal_send", with(terminal, {{"text", "x"}})).text, "This terminal was closed.");
}

/// Opens a terminal that no page shows, and returns its id.
json::value open_behind(AgentPage& page, const std::string& session) {
  auto opening = page.begin("open_terminal", {{"server", "box"}});
  auto asked = page.backend.next_payload("agents://open-terminal");
  page.connect(session);
  page.backend.call("agents_bridge_answer",
                    {{"requestId", asked.at("requestId")}, {"value", {{"sessionId", session}}}});
  return parsed(opening.get()).at("terminal_id");
}

TEST(Agents, GiveTheirTerminalsTheSizeOfTheirScreen) {
  AgentPage page;
  open_behind(page, "tab");
  page.type("tab", "stty size | tr ' ' x\r");
  EXPECT_THAT(page.read_until("tab", "24x80"), HasSubstr("24x80"));
}

TEST(Agents, LeaveAMarkOnTheirTerminalsWhenTheyLoseTheirAccess) {
  AgentPage page;
  auto key = page.backend.call("agents_get_state").at("keys").at(0).at("id");
  auto info = [&](std::string_view session) {
    return page.backend.call("agents_terminal_info", {{"sessionId", session}});
  };
  for (std::string_view session : {"dismissed", "ended", "taken over"})
    open_behind(page, std::string(session));
  page.backend.call("agents_terminal_take_over", {{"sessionId", "taken over"}});
  page.backend.call("agents_revoke_key", {{"id", key}});
  EXPECT_TRUE(info("taken over").is_null());
  EXPECT_EQ(info("ended").at("accessEnded"), true);
  page.type("ended", "exit\r");
  page.end_of("ended");
  EXPECT_TRUE(info("ended").is_null());
  EXPECT_EQ(info("dismissed").at("accessEnded"), true);
  EXPECT_EQ(page.backend.call("agents_terminal_take_over", {{"sessionId", "dismissed"}}), true);
  EXPECT_TRUE(info("dismissed").is_null());
}

TEST(Agents, TellTheUserToSignInForThem) {
  AgentPage page;
  auto opening = page.begin("open_terminal", {{"server", "box"}});
  auto id = page.backend.next_payload("agents://open-terminal").at("requestId");
  for (int i = 0; i < 2; ++i)
    page.backend.call("agents.ask_to_sign_in", {{"requestId", id}, {"tabId", "tab"}});
  EXPECT_EQ(page.backend.next_payload("agents://sign-in-requested"),
            (json::object{{"id", id}, {"tabId", "tab"}}));
  page.backend.call("agents_bridge_answer", {{"requestId", id}, {"error", "The user closed the terminal."}});
  EXPECT_EQ(page.backend.next_payload("agents://sign-in-resolved").at("id"), id);
  EXPECT_EQ(opening.get().text, "The user closed the terminal.");
}

TEST(Agents, TypeOnlyOnTheLineThatTheUserHasSeen) {
  AgentPage page({{"commands", "allowlist"}, {"files", "none"}});
  auto terminal = open_behind(page, "tab");
  auto type = [&](json::object input) {
    input["terminal_id"] = terminal;
    return page.begin("terminal_send", std::move(input));
  };
  constexpr auto changed = "The terminal has changed since the user was asked";
  json::object text{{"text", "touch ran"}, {"enter", true}};

  struct Case {
    std::string name, program;
    std::function<void()> end;
  };
  std::ofstream pipe;
  for (auto& [name, program, end] : std::vector<Case>{
           {"interrupted", "cat >notes", [&] { page.type("tab", "\x03"); }},
           {"ended by itself", "cat pipe >notes", [&] { pipe.close(); }},
       }) {
    SCOPED_TRACE(name);
    if (program.contains("pipe")) ASSERT_EQ(mkfifo((page.server.home() / "pipe").c_str(), 0600), 0);
    // Without a prompt, the shell's line looks like the program's.
    page.type("tab", "PS1=; clear; printf wai''ting; " + program + "\r");
    if (program.contains("pipe")) pipe.open(page.server.home() / "pipe");
    page.read_until("tab", "waiting");
    auto typing = type(text);
    auto asked = question(page);
    end();
    page.read_until("tab", "\x1b[?2004h");
    answer(page, asked, "once");
    EXPECT_THAT(typing.get().text, StartsWith(changed));
  }
  EXPECT_FALSE(fs::exists(page.server.home() / "ran"));

  auto typing = type(text);
  answer(page, question(page), "once");
  EXPECT_EQ(typing.get().text, "Sent. Read the output with terminal_read.");
  while (!fs::exists(page.server.home() / "ran")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

TEST(Agents, AskAboutInputWithTheLineThatItCompletes) {
  AgentPage page({{"commands", "ask"}, {"files", "none"}});
  auto terminal = open_behind(page, "tab");
  page.type("tab", "PS1='$ '; clear; echo re''ady\r");
  page.read_until("tab", "ready");
  auto folder = "/srv/" + std::string(200, 'x');
  page.type("tab", "rm -rf " + folder + " notes\x1b[D\x1b[D\x1b[D\x1b[D\x1b[D");
  auto typing = page.begin("terminal_send", {{"terminal_id", terminal}, {"enter", true}});
  auto asked = question(page);
  EXPECT_EQ(asked.at("before"), json::value("$ rm -rf " + folder + " "));
  EXPECT_EQ(asked.at("after"), "notes");
  answer(page, asked, "deny");
  typing.get();
}

TEST(Agents, TypeOnFarHostsWithoutLosingApprovals) {
  AgentPage page({{"commands", "allowlist"}, {"files", "none"}});
  test::Relay far(page.server.port(), std::chrono::milliseconds(250));
  page.add_host("box", far.port());
  auto terminal = open_behind(page, "tab");
  auto type = [&](std::string text) {
    return page.begin("terminal_send", {{"terminal_id", terminal}, {"text", text}, {"enter", true}});
  };
  auto allow = [&, columns = 100]() mutable {
    auto asked = question(page);
    // The user looks at the terminal, whose tab has another size.
    page.backend.call("ssh_resize_terminal", {{"sessionId", "tab"}, {"cols", ++columns}, {"rows", 40}});
    std::this_thread::sleep_for(std::chrono::seconds(1));
    answer(page, asked, "once");
  };
  constexpr auto sent = "Sent. Read the output with terminal_read.";

  // The agent doesn't wait for the results before it types more.
  auto first = type("sleep 1");
  auto second = type("printf notes:; cat >notes");
  allow();
  allow();
  EXPECT_EQ(first.get().text, sent);
  EXPECT_EQ(second.get().text, sent);

  // What interrupts the program is still on its way when the user answers.
  auto note = type("touch ran");
  auto asked = question(page);
  EXPECT_EQ(asked.at("noPrompt"), true);
  EXPECT_EQ(page.call("terminal_send", {{"terminal_id", terminal}, {"key", "ctrl_c"}}).text, sent);
  answer(page, asked, "once");
  constexpr auto changed = "The terminal has changed since the user was asked";
  EXPECT_THAT(note.get().text, StartsWith(changed));

  // So is the shell's prompt when the program has ended by itself.
  auto pipe = page.server.home() / "pipe";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  auto reading = type("printf notes:; cat pipe");
  allow();
  std::ofstream writer(pipe);
  EXPECT_EQ(reading.get().text, sent);
  note = type("touch ran");
  asked = question(page);
  writer.close();
  answer(page, asked, "once");
  EXPECT_THAT(note.get().text, StartsWith(changed));
}

// What runs may be the user's, or wait for the user's password.
TEST(Agents, EndNothingInATerminalAfterTheUserHasTyped) {
  AgentPage page({{"commands", "allowlist"}, {"files", "none"}});
  json::object terminal{{"terminal_id", open_behind(page, "tab")}};
  auto interrupt = terminal;
  interrupt["key"] = "ctrl_c";
  page.read_until("tab", "\x1b[?2004h");  // Ctrl+C would end a shell that is still starting
  page.type("tab", "\x1b[I");             // sent by the screen, and ignored by the shell
  EXPECT_EQ(page.call("terminal_send", interrupt).text, "Sent. Read the output with terminal_read.");

  page.type("tab", " cat\r");  // the space ends the sequence if Ctrl+C has interrupted it
  page.read_until("tab", "cat\r\n\x1b[?2004l");
  auto asking = page.begin("terminal_send", interrupt);
  answer(page, question(page), "deny");
  EXPECT_EQ(asking.get().text, "The user denied this in vostel.");
  EXPECT_EQ(page.call("close_terminal", terminal).text, "Closed.");
  EXPECT_THAT(page.call("terminal_read", terminal).text, StartsWith("No such terminal."));
  EXPECT_EQ(page.backend.call("agents_terminal_info", {{"sessionId", "tab"}}).at("accessEnded"), true);
  page.type("tab", "still\r");
  page.read_until("tab", "still\r\nstill");
}

TEST(Agents, LoseRequestsWhenTheirTerminalOrTeamRightsEnd) {
  AgentPage page;
  json::object label{
      {"name", "Box"}, {"hostname", "127.0.0.1"}, {"port", page.server.port()}, {"teamId", "team"}};
  auto set_limit = [&](std::string_view files) {
    json::object limits{{"commands", "full"}, {"files", files}};
    page.backend.call("agents_set_team_policy", {{"teams", {{{"id", "team"}, {"limits", limits}}}}});
  };
  auto type = [&](const json::value& terminal) {
    return page.begin("terminal_send", {{"terminal_id", terminal}, {"text", "id"}});
  };
  struct Case {
    std::string name;
    std::function<void()> end;
    std::string told = "vostel withdrew the request; nothing was done.";
  };
  int sessions = 0;
  std::string session;
  for (auto& [name, end, told] : std::vector<Case>{
           {"taken over", [&] { page.backend.call("agents_terminal_take_over", {{"sessionId", session}}); }},
           {"closed", [&] { page.backend.call("ssh_disconnect", {{"sessionId", session}}); }},
           {"ended", [&] { page.type(session, "exit\r"); }},
           {"not shared",
            [&] { page.backend.call("agents_set_host_share", {{"hostId", "box"}, {"share", nullptr}}); },
            "This server is no longer shared with AI agents."},
           {"lowered", [&] { page.share({{"commands", "ask"}, {"files", "none"}}); },
            "The user lowered what AI agents may do on this server while being asked. Try again."},
       }) {
    SCOPED_TRACE(name);
    page.share({{"commands", "ask"}, {"files", "read"}});
    session = std::to_string(++sessions);
    auto terminal = open_behind(page, session);
    auto typing = type(terminal);
    auto asked = question(page);
    EXPECT_EQ(asked.at("terminalId"), terminal);
    end();
    EXPECT_EQ(page.backend.next_payload("agents://approval-resolved").at("id"), asked.at("id"));
    EXPECT_EQ(typing.get().text, told);
  }

  page.share({{"commands", "ask"}, {"files", "read"}});
  set_limit("read");
  page.backend.call("agents_update_labels", {{"labels", {{"box", label}}}});
  page.backend.call("agents_acknowledge_hosts", {{"hostIds", {"box"}}});
  auto lose = [&](std::function<void()> end) {
    auto running = page.begin("run_command", command("id"));
    auto asked = question(page);
    end();
    EXPECT_EQ(page.backend.next_payload("agents://approval-resolved").at("id"), asked.at("id"));
    return running.get().text;
  };
  EXPECT_EQ(lose([&] { set_limit("none"); }),
            "The organization of this server's team lowered what AI agents may do here while the user was "
            "asked. Try again.");
  EXPECT_EQ(lose([&] { page.backend.call("agents_set_team_policy", {{"teams", json::array()}}); }),
            "This server's team does not allow AI agents.");
}

TEST(Agents, GetResponsesWhileATerminalPrintsEndlessly) {
  AgentPage page;
  auto terminal = open_behind(page, "tab");
  page.call(
      "terminal_send",
      {{"terminal_id", terminal}, {"text", "touch begun; timeout 30 yes; touch ended"}, {"enter", true}});
  while (!fs::exists(page.server.home() / "begun")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  page.call("terminal_send", {{"terminal_id", terminal}, {"key", "ctrl_c"}});
  EXPECT_FALSE(fs::exists(page.server.home() / "ended"));
}

TEST(Agents, AreLimitedTo16OpenTerminals) {
  AgentPage page;
  std::vector<std::future<AgentPage::Result>> opening;
  for (size_t i = 0; i < 16; ++i) opening.push_back(page.begin("open_terminal", {{"server", "box"}}));
  for (size_t i = 0; i < 16; ++i) page.backend.next_event("agents://open-terminal");
  EXPECT_THAT(page.call("open_terminal", {{"server", "box"}}).text,
              StartsWith("You already have 16 terminals open."));
  page.backend.call("km_logout");
}

TEST(Agents, StopWaitingForTheUserWhenTheHostIsDeleted) {
  AgentPage page({{"commands", "ask"}, {"files", "none"}});
  json::object label{{"name", "Box"}, {"hostname", "h"}, {"port", 22}};
  json::object tree{{"folders", json::object()}, {"hosts", {{"box", {{"label", label}}}}}};
  page.backend.call("agents_set_tree", {{"tree", tree}});
  auto running = page.begin("run_command", command("id"));
  question(page);
  tree["hosts"] = json::object();
  page.backend.call("agents_set_tree", {{"tree", tree}});
  EXPECT_EQ(running.get().text, "vostel withdrew the request; nothing was done.");
}

// Blocking a host must not make its folder's grant apply, not even for a moment.
TEST(Agents, CannotUseABlockedHostThroughItsFolder) {
  AgentPage page;
  json::object tree{
      {"folders", {{"f", {{"name", "Folder"}}}}},
      {"hosts",
       {{"box", {{"folderId", "f"}, {"label", {{"name", "Box"}, {"hostname", "h"}, {"port", 22}}}}}}}};
  page.backend.call("agents_set_tree", {{"tree", tree}});
  page.backend.call("agents_set_folder_grant",
                    {{"folderId", "f"}, {"grant", {{"commands", "full"}, {"label", {{"name", "Folder"}}}}}});
  auto state = page.backend.call("agents_set_host_blocked", {{"hostId", "box"}, {"blocked", true}});
  EXPECT_EQ(state.at("resolved"), json::object());
  EXPECT_EQ(state.at("hosts"), json::object());
  EXPECT_THAT(page.call("list_servers").text, StartsWith("No servers are shared"));
  state = page.backend.call("agents_set_host_blocked", {{"hostId", "box"}, {"blocked", false}});
  EXPECT_EQ(state.at("resolved").at("box").at("folder"), "f");
  EXPECT_EQ(parsed(page.call("list_servers")).at("servers").at(0).at("commands"), "full");
}

TEST(Agents, AskOnAHostThatHasMovedWhileTheDiskWasFull) {
  AgentPage page;
  auto tree_with = [](std::string address) {
    json::object label{{"name", "New"}, {"hostname", address}, {"port", 22}};
    json::object tree{{"folders", {{"f", {{"name", "Folder"}}}}},
                      {"hosts", {{"new", {{"folderId", "f"}, {"label", label}}}}}};
    return json::object{{"tree", tree}};
  };
  page.backend.call("agents_set_tree", tree_with("one"));
  page.backend.call("agents_set_folder_grant",
                    {{"folderId", "f"}, {"grant", {{"commands", "full"}, {"label", {{"name", "Folder"}}}}}});
  auto share = [&] { return page.backend.call("agents_get_state").at("resolved").at("new"); };
  EXPECT_EQ(share().at("unacknowledged"), false);
  {
    test::FullDisk full;
    page.backend.error_of("agents_set_tree", tree_with("two"));
  }
  EXPECT_EQ(share().at("label").at("hostname"), "one");
  page.backend.call("agents_set_tree", tree_with("two"));
  EXPECT_EQ(share().at("unacknowledged"), true);
}

TEST(Agents, ReportLostSettingsUntilTheyAreTurnedOnAgain) {
  AgentPage page;
  page.backend.call("agents_set_host_blocked", {{"hostId", "other"}, {"blocked", true}});
  for (auto& entry : fs::directory_iterator(page.backend.folder() / "data" / "agent-access"))
    if (entry.path().string().ends_with(".grants.bin")) std::ofstream(entry.path()) << "damaged";
  page.backend.restart();
  page.backend.call("km_local_vault_unlock", {{"input", {{"userId", page.user_id}, {"password", ""}}}});
  auto state = page.backend.call("agents_get_state");
  EXPECT_EQ(state.at("enabled"), false);
  EXPECT_EQ(state.at("settingsLost"), true);
  state = page.backend.call("agents_set_enabled", {{"enabled", true}});
  EXPECT_FALSE(state.as_object().contains("settingsLost"));
}

TEST(Agents, AreServedAgainAfterARestart) {
  AgentPage page;
  page.backend.restart();
  page.backend.call("km_local_vault_unlock", {{"input", {{"userId", page.user_id}, {"password", ""}}}});
  EXPECT_EQ(page.backend.call("agents_get_state").at("running"), true);
  EXPECT_EQ(parsed(page.call("list_servers")).at("servers").at(0).at("id"), "box");
  EXPECT_EQ(page.backend.error_of("agents_set_port", {{"port", 1023}}), "Pick a port from 1024 to 65535.");
  boost::asio::io_context context;
  boost::asio::ip::tcp::acceptor taken(context, {boost::asio::ip::address_v4::loopback(), 0});
  auto state = page.backend.call("agents_set_port", {{"port", taken.local_endpoint().port()}});
  EXPECT_EQ(state.at("running"), false);
  EXPECT_THAT(std::string(state.at("listenError").as_string()), HasSubstr("is taken"));
}

}  // namespace
}  // namespace vostel::agents
