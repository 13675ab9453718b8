/*
 * Runs file sessions, uploads and tunnels against a small Python SSH server whose behaviour at a
 * second program is chosen by its first argument. `command()` builds the command line,
 * `test::Inetd` offers it on a port, and `add_host` makes it known to the backend as "other". The
 * tests then act through backend commands, as a page would. Several end by typing into the
 * terminal, because work on files must not cost the user the connection that the terminal runs on.
 */
#include <gmock/gmock.h>

#include "support/must.h"
#include "support/reserved_port.h"
#include "support/terminal_page.h"

/// File sessions on servers that nothing is known of, and that may run only one program on a connection.
namespace vostel {
namespace {

/// A server for one connection, on standard input. Its arguments are what it does at a second program, its
/// host key, and the file with its one-time code, if it asks for one.
constexpr const char* other_server = R"python(
import asyncio
import os
import socket
import subprocess
import sys
import warnings

warnings.simplefilter("ignore")  # the cipher library's own, about old ciphers
import asyncssh
from asyncssh.connection import SSHServerConnection

habit, key, code = sys.argv[1:]
open_session = SSHServerConnection._process_session_open
sessions = 0


def limited(connection, packet):
    global sessions
    sessions += 1
    channel, session = open_session(connection, packet)
    if sessions > 1 and habit == "hangs up":
        connection.abort()
    if sessions > 1 and habit == "stays silent":
        session = asyncio.sleep(1000)
    return channel, session


SSHServerConnection._process_session_open = limited


async def run(process):
    pipe = subprocess.PIPE
    program = subprocess.Popen(process.command or "cat", shell=True, stdin=pipe, stdout=pipe, stderr=pipe)
    await process.redirect(stdin=program.stdin, stdout=program.stdout, stderr=program.stderr)
    await process.stdout.drain()
    process.exit(0)
    if habit == "hangs up after it":
        process.channel.get_connection().close()


class Files(asyncssh.SFTPServer):
    def rename(self, oldpath, newpath):
        os.replace(self.map_path(oldpath), self.map_path(newpath))


class Server(asyncssh.SSHServer):
    def begin_auth(self, user):
        return bool(code)

    def kbdint_auth_supported(self):
        return True

    def get_kbdint_challenge(self, user, language, methods):
        return "", "", "", [("Verification code: ", False)]

    def validate_kbdint_response(self, user, responses):
        try:
            os.remove(code + responses[0])
            return True
        except OSError:
            return False


async def main():
    options = asyncssh.SSHServerConnectionOptions(
        server_factory=Server, server_host_keys=[key], process_factory=run, sftp_factory=Files, encoding=None
    )
    loop = asyncio.get_running_loop()
    _, connection = await loop.connect_accepted_socket(
        lambda: SSHServerConnection(loop, options), socket.socket(fileno=0)
    )
    await connection.wait_closed()


asyncio.run(main())
)python";

struct OtherServer : testing::TestWithParam<const char*>, test::TerminalPage {
  // An empty `code` makes `begin_auth` return false, so the server lets anyone in without a
  // question. Otherwise `code` is a path prefix: the server appends the answer and removes that
  // file, so each code works once.
  std::vector<std::string> command(std::string habit, std::string code = {}) {
    return {"/usr/bin/python3", "-c", other_server, std::move(habit), server.key(), std::move(code)};
  }
  // Returns only the session's id, as the start of the arguments for later calls; callers add
  // their own paths to it.
  json::object open(json::object more = {}) {
    more["hostEntryId"] = "other";
    auto state = backend.call("sftp_open_session", {{"input", more}});
    return {{"sessionId", state.at("sessionId")}};
  }
  // Takes the session by value, so that "path" does not end up in the caller's later calls.
  void list(json::object session) {
    session["path"] = "/";
    EXPECT_FALSE(backend.call("sftp_list_dir", session).at("entries").as_array().empty());
  }
};

TEST_P(OtherServer, ShowsFilesAndRunsPrograms) {
  test::Inetd other(command(GetParam()));
  add_host("other", other.port());
  connect("s1", {{"hostEntryId", "other"}});
  // The second round opens a session after the first one has already met the server's habit.
  for (int i = 0; i < 2; ++i) {
    auto session = open({{"terminalSessionId", "s1"}});
    list(session);
    EXPECT_EQ(backend.call("sftp_archive_probe_capabilities", session).at("canExtractTar"), true);
    // The probe needs a program of its own, at which the server may hang up or fall silent. Files
    // must still be listed afterwards.
    list(session);
    test::TempFolder folder;
    for (auto name : {"a", "b", "B"}) test::must(write_file(folder / name, as_bytes(name)));
    session["to"] = (folder / "b").string();
    // The server renames with `os.replace`, which overwrites, so the refusal cannot come from its
    // rename. "B" differs from "b" only in case, and must not pass for the same file.
    for (auto name : {"a", "B"}) {
      session["from"] = (folder / name).string();
      EXPECT_THAT(backend.error_of("sftp_rename", session), testing::HasSubstr("File exists"));
    }
  }
  // With no command the server runs `cat`, which sends the line back. A second program on the
  // terminal's own connection would have ended it under "hangs up".
  backend.wait(type("s1", "still here\n"));
  EXPECT_EQ(read_until("s1", "here"), "still here");
}

// The script compares its argument with the last three texts; "runs it" matches none of them and
// so leaves the server's behaviour plain.
INSTANTIATE_TEST_SUITE_P(AtASecondProgram, OtherServer,
                         testing::Values("runs it", "hangs up", "hangs up after it", "stays silent"));

// This test and the next fix the habit themselves, as `GetParam()` has no value in a `TEST_F`.
TEST_F(OtherServer, ReplacesNoFileThatWasCreatedMeanwhile) {
  test::Inetd other(command("runs it"));
  add_host("other", other.port());
  auto upload = open();
  test::TempFolder from, to;
  // Large enough that the upload is still running when the test sees its first trace in the target
  // folder.
  test::must(write_file(from / "film", Bytes(20'000'000)));
  upload.insert({{"localPath", (from / "film").string()}, {"remotePath", (to / "film").string()}});
  auto job = std::string(backend.call("sftp_enqueue_upload", upload).as_string());
  while (fs::is_empty(to.path())) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Takes the final name while the upload is under way, so a check made only at its start would
  // miss this file.
  test::must(write_file(to / "film", as_bytes("theirs")));
  json::value status;
  // Ends at either outcome, so an upload that wrongly completes fails the test instead of leaving
  // it waiting.
  while (status != "completed" && status != "conflict")
    status = backend.next_payload("sftp-job-status-" + job).at("status");
  EXPECT_EQ(status, "conflict");
}

TEST_F(OtherServer, AsksForNoSecondCodeBesideATerminal) {
  test::TempFolder codes;
  test::ReservedPort port;
  // The name of this empty file is the code. Only one exists, so the server accepts a single
  // sign-in.
  std::ofstream(codes / "123456") << "";
  // Joining with "" leaves a slash at the end, so the server's `code + responses[0]` gives the
  // path of the file in this folder.
  test::Inetd other(command("runs it", (codes / "").string()));
  add_host("other", other.port(), {{"authType", "password"}});
  auto type_code = [&] {
    backend.call("host.type_password", {{"hostId", "other"}, {"identityId", ""}, {"password", "123456"}});
  };
  type_code();  // as the password: nothing shows yet that the host asks for a code
  // Runs in the background because the connection waits for an answer about the unknown host key,
  // which the test gives below.
  auto first = backend.begin("ssh_connect_with_vault_entry", to_box("s1", {{"hostEntryId", "other"}}));
  auto question = backend.next_payload("ssh-fingerprint-mismatch-c-s1").at("questionId");
  backend.call("ssh_confirm_fingerprint",
               {{"connectionId", "c-s1"}, {"questionId", question}, {"accept", true}});
  EXPECT_FALSE(backend.wait(first));
  // The failed attempt must not have used up the code, since this one signs in with the same file.
  type_code();
  connect("s1", {{"hostEntryId", "other"}});
  // From here on the code is spent. The session, the probe and the tunnel can work only over the
  // connection that the terminal has already signed in.
  auto session = open({{"terminalSessionId", "s1"}});
  list(session);
  EXPECT_EQ(backend.call("sftp_archive_probe_capabilities", session).at("canExtractTar"), true);
  json::object forward{
      {"id", "a"}, {"localPort", uint16_t(port)}, {"targetHost", "localhost"}, {"targetPort", 1}};
  json::object tunnel{{"hostEntryId", "other"}, {"sessionId", "s1"}, {"forwards", json::array{forward}}};
  backend.call("tunnel_start", {{"input", tunnel}});
  EXPECT_EQ(other.connections(), 1);
  // Stopping the tunnel must leave the shared connection open, as the terminal still runs on it.
  backend.call("tunnel_stop_host", {{"hostEntryId", "other"}});
  backend.wait(type("s1", "still here\n"));
  EXPECT_EQ(read_until("s1", "here"), "still here");
}

}  // namespace
}  // namespace vostel
