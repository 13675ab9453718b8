/*
 * Connects a terminal to an SSH server in Python that behaves like a switch: it aborts the
 * connection on an environment variable, a window change or a second session. The fixture has
 * Inetd run the script and registers its port as a host. The test then has the page ask for the
 * things that would lead to such requests, and checks that the shell still answers afterwards.
 */
#include <gmock/gmock.h>

#include "support/terminal_page.h"

/// Terminals on network devices, whose servers do less than those of computers.
namespace vostel {
namespace {

using testing::HasSubstr;

/// A switch for one connection, on standard input; its argument is its host key. It ends the connection when
/// it gets variables, another size or a second channel. Each line is answered with the terminal's size.
constexpr const char* device = R"python(
import asyncio
import socket
import sys
import warnings

warnings.simplefilter("ignore")  # the cipher library's own, about old ciphers
import asyncssh
from asyncssh.channel import SSHServerChannel


def hang_up(channel, packet):
    channel._conn.abort()


SSHServerChannel._process_env_request = hang_up
SSHServerChannel._process_window_change_request = hang_up


class Shell(asyncssh.SSHServerSession):
    def connection_made(self, channel):
        self.channel = channel

    def shell_requested(self):
        return True

    def session_started(self):
        self.channel.write(b"switch#")

    def data_received(self, data, kind):
        columns, rows, *_ = self.channel.get_terminal_size()
        self.channel.write(b"%s\r\n%dx%d\r\nswitch#" % (data, columns, rows))


class Server(asyncssh.SSHServer):
    sessions = 0

    def connection_made(self, connection):
        self.connection = connection

    def begin_auth(self, username):
        return False

    def session_requested(self):
        self.sessions += 1
        if self.sessions > 1:
            self.connection.abort()
        return Shell()


async def main():
    options = asyncssh.SSHServerConnectionOptions(
        server_factory=Server, server_host_keys=sys.argv[1:], encoding=None, line_editor=False
    )
    loop = asyncio.get_running_loop()
    _, connection = await loop.connect_accepted_socket(
        lambda: asyncssh.SSHServerConnection(loop, options), socket.socket(fileno=0)
    )
    await connection.wait_closed()


asyncio.run(main())
)python";

struct NetworkDevice : testing::Test, test::TerminalPage {
  NetworkDevice() : switch_({"/usr/bin/python3", "-c", device, server.key()}) {
    // This has to be set before connecting. If the variable were sent, the script would abort the
    // connection and the reads in the test would fail.
    setenv("LC_TEST", "so that there is a variable to send", 1);
    add_host("switch", switch_.port());
  }
  test::Inetd switch_;
};

TEST_F(NetworkDevice, KeepsItsTerminalWhateverThePageAsksFor) {
  connect("s1", {{"hostEntryId", "switch"}, {"cols", 91}, {"rows", 17}});
  read_until("s1", "switch#");
  // This repeats the size from connecting. Passed on as a window change, it would make the script
  // hang up.
  backend.call("ssh_resize_terminal", {{"sessionId", "s1"}, {"cols", 91}, {"rows", 17}});
  // Both commands would need a second channel, so they have to fail with an error before they
  // reach the host.
  EXPECT_THAT(backend.error_of("ssh_detect_os", {{"sessionId", "s1"}, {"carefully", true}}),
              HasSubstr("might end the session"));
  EXPECT_THAT(backend.error_of("sftp_open_session",
                               {{"input", {{"hostEntryId", "switch"}, {"terminalSessionId", "s1"}}}}),
              HasSubstr("SFTP"));
  type("s1", "show\r");
  // The script returns "show\r" as it came, then its own "\r\n", then columns before rows.
  EXPECT_EQ(read_until("s1", "switch#"), "show\r\r\n91x17\r\nswitch#");
}

}  // namespace
}  // namespace vostel
