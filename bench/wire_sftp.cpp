// needs: wire/sftp wire/ssh wire/keys
//
// Files of 1 GiB over SFTP, compared with OpenSSH's sftp: over loopback, and with a round trip of 50 ms.

#include <fcntl.h>
#include <unistd.h>

#include "base/file.h"
#include "distant_port.h"
#include "peer.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/relay.h"
#include "wire/keys/key_file.h"
#include "wire/sftp/client.h"
#include "wire/ssh/connection.h"

namespace vostel::bench {
namespace {

using namespace wire;
using test::must;
using namespace std::chrono_literals;

/// An open file on this computer.
struct LocalFile {
  int file;
  LocalFile(const char* path, int flags) : file(open(path, flags)) {}
  ~LocalFile() { close(file); }
};

// `key` is the text of the key file, which with_client parses on each call. Login is passed by
// value, so the coroutine has its own copy even when the caller passes a temporary.
struct Login {
  uint16_t port;
  std::string key;
};

/// Signs in, runs `work` with an SFTP client, and disconnects.
Task<> with_client(Login login, Task<> (*work)(sftp::Client&, std::string), std::string path) {
  auto connection = must(co_await ssh::Connection::connect("127.0.0.1", login.port));
  ssh::Key key{must(parse_private_key(login.key))};
  if (!must(co_await connection->sign_in(test::Sshd::user, std::move(key))).signed_in)
    throw std::runtime_error("The server doesn't take the key");
  auto channel = must(co_await connection->open_session());
  must(co_await channel->request_subsystem("sftp"));
  must(co_await channel->answered());
  // The client takes over the channel. It is declared after the connection, so it is destroyed
  // before it.
  auto client = must(co_await sftp::Client::start(std::move(channel)));
  co_await work(*client, path);
}

constexpr size_t buffer_size = 128 * 1024;

// The server writes to its null device, so the speed of a disk at the far end doesn't count.
Task<> upload(sftp::Client& client, std::string path) {
  LocalFile from(path.c_str(), O_RDONLY);
  auto to = must(co_await client.open_writer("/dev/null", sftp::Write::replace));
  Bytes buffer(buffer_size);
  // A read of 0 bytes at the end of the file ends the loop. The last part is usually shorter than
  // the buffer, hence first(count).
  while (ssize_t count = read(from.file, buffer.data(), buffer.size()))
    must(co_await to.write(ByteView(buffer).first(size_t(count))));
  must(co_await to.close());
}

// The server runs on this computer, so `path` names the same file for both sides, and its size
// here tells how much must arrive.
Task<> download(sftp::Client& client, std::string path) {
  LocalFile to("/dev/null", O_WRONLY);
  auto from = must(co_await client.open_reader(path));
  Bytes buffer(buffer_size);
  size_t total = 0;
  while (size_t count = must(co_await from.read(buffer)))
    total += size_t(write(to.file, buffer.data(), count));
  if (total != std::filesystem::file_size(path)) throw std::runtime_error("Not everything arrived");
}

void measure() {
  test::Sshd server;
  // Delays each direction by 25 ms, which makes a round trip of 50 ms.
  test::Relay distant(server.port(), 25ms);
  test::TempFolder folder;
  std::string key(as_text(must(read_file(server.key()))));

  struct Line {
    const char* suffix;
    uint16_t port;
    uint64_t size;
    int rounds;
  };
  // The distant line gets half the size and 2 rounds instead of 5, which keeps the slower
  // measurement short.
  for (auto [suffix, port, size, rounds] :
       {Line{"", server.port(), transfer_size, 5}, Line{"-50ms", distant.port(), transfer_size / 2, 2}}) {
    std::string file = empty_file(folder, size);
    // ssh uses the first value of an option.
    std::string sftp =
        openssh(server, fmt::format("sftp -o Port={}", port), "-b - alice@127.0.0.1 >/dev/null");
    // Pairs the command for OpenSSH's sftp with the function here that does the same.
    struct Direction {
      const char *name, *command;
      Task<> (*work)(sftp::Client&, std::string);
    };
    // `-b -` makes sftp read its commands from standard input, so echo hands it one line such as
    // `put FILE /dev/null`. Both sides sign in anew for each run.
    for (auto [name, command, work] :
         {Direction{"upload", "put", upload}, Direction{"download", "get", download}})
      compare_speed(
          fmt::format("sftp-{}{}", name, suffix), size,
          [&] { rt::run(with_client({port, key}, work, file)); }, "openssh",
          [&] { shell(fmt::format("echo '{} {} /dev/null' | {}", command, file, sftp)); }, rounds);
  }
}

}  // namespace
}  // namespace vostel::bench

int main() { vostel::bench::measure(); }
