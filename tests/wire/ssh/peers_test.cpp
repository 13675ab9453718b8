/*
 * Runs the client against AsyncSSH and Dropbear, each started by Inetd with a command line that
 * the fixtures put together. A fixture first creates its keys and account files in a temporary
 * folder and then starts the server, since the command refers to those files. The tests connect to
 * the fixture's port, sign in and, in the session tests, push data through a channel and compare
 * what comes back.
 */
#include <unistd.h>

#include <fstream>

#include "connecting.h"
#include "rt/threads.h"

// Tests against other servers than OpenSSH: for features that it lacks, and for differences in behavior.
namespace vostel::wire::ssh {
namespace {

using test::Inetd;
using testing::HasSubstr;

/// The files that a server needs.
struct Keys {
  // The folder is a member and exists before this body runs. Derived fixtures can rely on both key
  // pairs in their own constructors, because a base is constructed first.
  Keys() {
    test::make_key(folder / "host");
    test::make_key(folder / "user", "rsa-2048");
  }
  // Being in the base, the folder is destroyed after the server member of a derived fixture, so
  // the files outlast the server that uses them.
  test::TempFolder folder;
};

/// A server for one connection, on standard input; its arguments are its host key, the authorized keys, and
/// perhaps the one algorithm with which user keys may sign. Its sessions echo their input. The user "guest"
/// needs no proof; "alice" has the key, or the password "old", which has expired.
constexpr const char* async_ssh = R"python(
import asyncio
import socket
import sys
import warnings

warnings.simplefilter("ignore")  # the cipher library's own, about old ciphers
import asyncssh


class Server(asyncssh.SSHServer):
    def begin_auth(self, username):
        return username != "guest"

    def password_auth_supported(self):
        return True

    def validate_password(self, username, password):
        if password == "old":
            raise asyncssh.PasswordChangeRequired("Choose a new one")
        return False


async def echo(process):
    process.stdout.write(await process.stdin.read())
    process.stdout.write_eof()
    process.exit_with_signal("USR1", True, "as you wished")


async def main():
    host_key, authorized_keys, *algorithms = sys.argv[1:]
    options = asyncssh.SSHServerConnectionOptions(
        server_factory=Server,
        server_host_keys=[host_key],
        authorized_client_keys=authorized_keys,
        process_factory=echo,
        encoding=None,
        **({"signature_algs": algorithms} if algorithms else {}),
    )
    loop = asyncio.get_running_loop()
    _, connection = await loop.connect_accepted_socket(
        lambda: asyncssh.SSHServerConnection(loop, options), socket.socket(fileno=0)
    )
    await connection.wait_closed()


asyncio.run(main())
)python";

struct AsyncSsh : Keys {
  explicit AsyncSsh(std::string algorithm = {}) {
    // With -c, Python puts the following arguments from sys.argv[1] on, in the order in which main
    // unpacks them.
    std::vector<std::string> command{"/usr/bin/python3", "-c", async_ssh, folder / "host",
                                     folder / "user.pub"};
    // Without this argument the script's algorithms list is empty and AsyncSSH keeps its default
    // set; an empty string would be passed on as a name.
    if (!algorithm.empty()) command.push_back(algorithm);
    server.emplace(command);
  }
  uint16_t port() const { return server->port(); }
  // Optional because the command can be built only in the constructor's body, when the files
  // exist.
  std::optional<Inetd> server;
};

// Opens a connection of its own for each attempt and drops it on return, so that earlier attempts
// can't influence later ones. An answer that refuses the user is a normal result; must is there
// for attempts that end in an error.
Task<SignInAnswer> sign_in(uint16_t port, std::string user, auto proof) {
  auto connection = co_await connect(port);
  co_return must(co_await connection->sign_in(user, std::move(proof)));
}

TEST(Peers, SignsWithTheRsaAlgorithmThatTheServerAccepts) {
  // The key stays an RSA key in all three rounds. Only the signature algorithm that the server
  // takes changes, so a client that insisted on one of them would fail the other rounds.
  for (std::string algorithm : {"rsa-sha2-512", "rsa-sha2-256", "ssh-rsa"}) {
    AsyncSsh server(algorithm);
    EXPECT_TRUE(rt::run(sign_in(server.port(), "alice", Key{read_key(server.folder / "user")})).signed_in)
        << algorithm;
  }
}

TEST(Peers, SignsInWithoutProofAndReportsExpiredPasswords) {
  AsyncSsh server;
  EXPECT_TRUE(rt::run(sign_in(server.port(), "guest", NoProof{})).signed_in);
  // The script raises PasswordChangeRequired for this password, and its text must come back in the
  // answer although the sign-in itself has failed.
  auto answer = rt::run(sign_in(server.port(), "alice", Password{SecureString::copy_of("old")}));
  EXPECT_FALSE(answer.signed_in);
  EXPECT_EQ(answer.password_change, "Choose a new one");
}

TEST(Peers, RunsASessionOnAsyncSsh) {
  AsyncSsh server;
  rt::run([](uint16_t port) -> Task<> {
    auto connection = co_await connect(port);
    EXPECT_TRUE(must(co_await connection->sign_in("guest", NoProof{})).signed_in);
    auto channel = must(co_await connection->open_session());
    must(co_await channel->request_shell());
    const std::string sent(300'000, 'x');
    must(co_await channel->write(as_bytes(sent)));
    // The script's echo reads to the end of its input before it writes anything. Without this
    // call, both sides would wait for each other.
    co_await channel->finish_writing();
    Told told = co_await listen(*channel);
    // Comparing inside EXPECT_TRUE keeps a failure from printing 300,000 characters twice.
    EXPECT_TRUE(told.output == sent);
    EXPECT_EQ(told.signal->name, "USR1");
    EXPECT_TRUE(told.signal->core_dumped);
    EXPECT_EQ(told.signal->message, "as you wished");
  }(server.port()));
}

/// Dropbear looks for keys in the account's home. As with test::Sshd, the account exists only for this
/// server.
struct Dropbear : Keys {
  Dropbear() {
    // Dropbear gets a host key made by its own tool; of the base's files, this fixture uses the
    // user key.
    test::run_program({"dropbearkey", "-t", "ed25519", "-f", folder / "dropbear"});
    std::filesystem::create_directory(folder / ".ssh");
    std::filesystem::copy(folder / "user.pub", folder / ".ssh/authorized_keys");
    // Taking the IDs of the running process lets the server start sessions without having to
    // become another user. With user and group 1000, the entry reads
    // alice:x:1000:1000::<folder>:/bin/sh, which makes the temporary folder the home.
    std::string ids = fmt::format("{}:{}", geteuid(), getegid());
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // the server starts.
    std::ofstream(folder / "passwd") << fmt::format("alice:x:{}::{}:/bin/sh\n", ids, folder.path().string());
    std::ofstream(folder / "group") << fmt::format("alice:x:{}:\n", getegid());
    // Setting the variable through env preloads the wrapper library into Dropbear alone, not into
    // env itself.
    server.emplace(std::vector<std::string>{"/usr/bin/env", "LD_PRELOAD=libnss_wrapper.so",
                                            "/usr/sbin/dropbear", "-i", "-r", folder / "dropbear"},
                   std::vector<std::string>{"NSS_WRAPPER_PASSWD=" + (folder / "passwd").string(),
                                            "NSS_WRAPPER_GROUP=" + (folder / "group").string()});
  }
  std::optional<Inetd> server;
};

TEST(Peers, RunsASessionOnDropbear) {
  Dropbear server;
  rt::run([](Dropbear& server) -> Task<> {
    auto connection = co_await connect(server.server->port());
    EXPECT_THAT(connection->server_identification(), HasSubstr("dropbear"));
    EXPECT_TRUE(must(co_await connection->sign_in("alice", Key{read_key(server.folder / "user")})).signed_in);
    // These three million bytes stay in a pipe on the server and just the count crosses the
    // connection. The second half of the test sends as many through the channel.
    EXPECT_EQ((co_await run_command(*connection, "head -c 3000000 /dev/zero | wc -c; exit 3")).output,
              "3000000\n");

    auto channel = must(co_await connection->open_session());
    must(co_await channel->request_exec("wc -c"));
    must(co_await channel->write(Bytes(3'000'000)));
    // wc prints its count at the end of its input, so this must come before listening.
    co_await channel->finish_writing();
    EXPECT_EQ((co_await listen(*channel)).output, "3000000\n");
  }(server));
}

}  // namespace
}  // namespace vostel::wire::ssh
