/*
 * Checks how root access to a host's files is obtained through sudo or doas, and which error
 * explains a failure. Small shell scripts in the home directory of a test server play the tools,
 * and each test decides what they do when run without a password. `open` signs in, opens the files
 * through the given tools, uses both the file client and a script, and returns the name of the
 * tool or the error text. The last test looks for the real tools of the host and parses their
 * paths.
 */
#include "connect/programs/root_access.h"

#include <fstream>

#include "../../wire/ssh/connecting.h"
#include "rt/threads.h"

namespace vostel::connect {
namespace {

using test::must;
using testing::HasSubstr;
using wire::ssh::connect_and_sign_in;

/// Accepts sudo's options. The test defines what it does then.
constexpr std::string_view tool = R"(#!/bin/sh
case $1 in
  -n) shift 2; without_password ;;
  -S) prompt=$3; shift 4
      for attempt in 1 2; do
        printf %s "$prompt" >&2
        read -r password
        [ "$password" = secret ] && exec "$@"
        echo 'Sorry, try again.' >&2
      done ;;
esac
exit 1
)";

class ElevationTest : public testing::Test {
 protected:
  /// Creates a tool that runs `without_password` if it gets no password.
  std::string make(std::string name, std::string without_password) {
    // A copy, because the template is shared by the tools of all tests.
    std::string text(tool);
    // 16 is the length of "without_password", which stands in the branch for "-n". The branch that
    // asks for a password stays the same.
    text.replace(text.find("without_password"), 16, without_password);
    auto path = server.home() / name;
    std::ofstream(path) << text;
    fs::permissions(path, fs::perms::owner_all);
    return path;
  }
  std::string sudo(std::string without_password) { return make("sudo", std::move(without_password)); }

  /// Returns the tool that gave root access, or the error.
  std::string open(RootTools tools, std::optional<std::string> password = {}) {
    // Opening files needs a path to the server program, which the tests would otherwise have to
    // repeat.
    if (!tools.sftp_server) tools.sftp_server = "/usr/lib/openssh/sftp-server";
    // The values are parameters and not captures, so they live in the coroutine itself and outlast
    // the lambda.
    return rt::run([](auto& self, RootTools tools, std::optional<std::string> password) -> Task<std::string> {
      auto connection = co_await connect_and_sign_in(self.server);
      SudoPassword secret{SecureString(password.value_or(""))};
      // A null pointer says that there is no password, which differs from an empty one.
      auto opened = co_await open_root_files(*connection, tools, password ? &secret : nullptr);
      if (!opened) co_return opened.error().text;
      // A successful answer shows that the file server really runs behind the tool.
      EXPECT_TRUE(co_await opened->client->real_path("."));
      auto script = []() -> Task<std::string> { co_return "echo as root"; };
      // The same access must also run scripts. The 8 bytes of output are well within the limit of
      // 100.
      auto whole = co_await opened->access.run(*connection, script(), {100, std::chrono::seconds(5)});
      EXPECT_EQ(must(std::move(whole)).output, "as root\n");
      co_return std::string(opened->access.tool);
    }(*this, std::move(tools), std::move(password)));
  }

 public:
  test::Sshd server;
};

constexpr const char* refuses = "echo 'a password is required' >&2; exit 1";
// Replaces the tool with the command it was given, so its input and output go straight to that
// command.
constexpr const char* runs = "exec \"$@\"";

TEST_F(ElevationTest, PrefersToolsThatNeedNoPassword) {
  EXPECT_EQ(open({.sudo = sudo(runs)}), "sudo");
  // doas is taken as soon as it works without a password, and sudo isn't asked for one.
  EXPECT_EQ(open({.sudo = sudo(refuses), .doas = make("doas", runs)}), "doas");
}

TEST_F(ElevationTest, SendsThePasswordOnlyToSudo) {
  EXPECT_EQ(open({.sudo = sudo(refuses)}), "sudo needs your password.");
  EXPECT_EQ(open({.sudo = sudo(refuses)}, "secret"), "sudo");
  // The tool asks again after the wrong password, and this is reported as a refusal.
  EXPECT_EQ(open({.sudo = sudo(refuses)}, "wrong"), "sudo did not accept the password.");
  // The tool reads one line, so it would get just "a" and take the rest for another input.
  EXPECT_EQ(open({.sudo = sudo(refuses)}, "a\nb"),
            "The password contains a line break, which sudo cannot read.");
  // doas fails without being given the password, although there is one, and its own message is
  // quoted.
  EXPECT_THAT(open({.doas = make("doas", refuses)}, "secret"),
              HasSubstr("doas said: \"a password is required\""));
}

TEST_F(ElevationTest, ReportsWhyNoServerStarted) {
  // The text comes before the first answer of the file server and would be taken for a part of it,
  // so it is named in the error.
  EXPECT_THAT(open({.sudo = sudo("echo welcome; exec \"$@\"")}),
              HasSubstr("the host printed \"welcome\" first"));
  EXPECT_EQ(open({}), "Neither sudo nor doas is installed on this host.");
}

TEST_F(ElevationTest, FindsToolsWithAbsolutePaths) {
  // Searches the test server's own system and not the scripts in its home directory.
  auto tools = rt::run([](auto& self) -> Task<RootTools> {
    auto connection = co_await connect_and_sign_in(self.server);
    co_return must(co_await find_root_tools(*connection));
  }(*this));
  EXPECT_EQ(tools.sftp_server, "/usr/lib/openssh/sftp-server");

  // A path must be absolute and free of quotes, so the first two lines are skipped. The third is
  // valid once its carriage return is removed, and it wins over "/second". "sudoers" is another
  // name, and an empty path means that doas is absent.
  auto parsed =
      parse_root_tools("sudo=relative\nsudo=/a'b\nsudo=/usr/bin/sudo\r\nsudo=/second\nsudoers=/x\ndoas=\n");
  EXPECT_EQ(parsed.sudo, "/usr/bin/sudo");
  EXPECT_EQ(parsed.doas, std::nullopt);
}

}  // namespace
}  // namespace vostel::connect
