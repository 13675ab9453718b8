// needs: sessions/files wire/sftp wire/ssh wire/keys
//
// The program's transfers, including checksums, compared with OpenSSH's sftp: uploads and downloads of 5,000
// small files and of one with 1 GiB, over loopback, through a jump host and with a round trip of 20 ms. Also
// a single upload of 100 MB, with signing in, and one on the connection of a terminal, through a jump host
// with a round trip of 60 ms.

#include <fstream>

#include "base/file.h"
#include "distant_port.h"
#include "peer.h"
#include "sessions/files/prepare_folder.h"
#include "sessions/files/remote_files.h"
#include "support/must.h"
#include "wire/keys/key_file.h"
#include "wire/ssh/connection.h"

namespace vostel::bench {
namespace {

using namespace wire;
using namespace sessions;
using namespace std::chrono_literals;
using test::must;

constexpr int small_files = 5000, distant_small_files = 500;  // sftp needs 40 s for these
constexpr size_t small_size = 4096;

// What a Session needs to connect: key is the text of the private key, and beside_terminal asks
// the SFTP client for a light load.
struct Login {
  uint16_t port;
  std::string key;
  uint16_t jump_port = 0;  ///< of a jump host; 0 if there is none
  bool beside_terminal = false;
};

// Takes over the connection and returns it once it is signed in. The key is passed by value, so
// that the coroutine has its own copy while it is suspended.
Task<std::unique_ptr<ssh::Connection>> signed_in(std::unique_ptr<ssh::Connection> connection,
                                                 std::string key) {
  ssh::Key proof{must(parse_private_key(key))};
  must(co_await connection->sign_in(test::Sshd::user, std::move(proof)));
  co_return connection;
}

/// A file session with a transfer queue, as in the program.
class Session {
 public:
  explicit Session(const Login& login) {
    // The coroutine gets its data as parameters, which live in its frame, while captures would
    // belong to the lambda object.
    rt::run([](Session& self, Login login) -> Task<> {
      std::string host = "127.0.0.1";
      auto first = login.jump_port ? login.jump_port : login.port;
      self.connection_ = co_await signed_in(must(co_await ssh::Connection::connect(host, first)), login.key);
      if (login.jump_port) {
        // The first connection leads to the jump host. It opens a TCP channel to the real port,
        // and a second SSH connection with its own sign-in runs inside that channel.
        self.jump_host_ = std::move(self.connection_);
        auto way = must(co_await self.jump_host_->open_tcp(host, login.port));
        self.connection_ =
            co_await signed_in(must(co_await ssh::Connection::over(std::move(way))), login.key);
      }
      auto channel = must(co_await self.connection_->open_session());
      must(co_await channel->request_subsystem("sftp"));
      self.client_ =
          must(co_await sftp::Client::start(std::move(channel), {.light_load = login.beside_terminal}));
    }(*this, login));
  }

  /// With a shell, the host computes checksums. Without one, files are read back.
  void use_shell(bool use) { files_ = std::make_shared<RemoteFiles>(client_, use ? connection_ : nullptr); }

  /// Copies a folder or a file, and waits until that is complete.
  void copy(TransferDirection direction, std::string local, std::string remote) {
    rt::run([](Session& self, TransferDirection direction, std::string local, std::string remote) -> Task<> {
      auto back_end = co_await rt::asio::this_coro::executor;
      rt::Signal changed(back_end);
      // Declared before the queue, as is the signal, because the queue uses them until it is
      // destroyed.
      bridge::Events events([&](bridge::Event event) {
        if (event.name.starts_with("sftp-job-status-")) changed.notify_all();
      });
      auto spawn = [=](Task<> task) { rt::spawn(back_end, std::move(task)); };
      TransferQueue queue({back_end, events, spawn, [&](auto&, bool) { return self.files_; }});
      bool uploads = direction == TransferDirection::upload;
      // The remote path can be checked locally, because the server runs on this computer and
      // shares its file system.
      if (fs::is_directory(uploads ? local : remote)) {
        auto folder =
            co_await rt::on(file_strand(), prepare_folder(self.files_, {"s", direction, local, remote}));
        if (!folder) throw std::runtime_error(folder.error().text());
        co_await queue.add(std::move(folder->batch), std::move(folder->files));
      } else {
        queue.add("s", direction, {.local_path = local, .remote_path = remote});
      }
      while (queue.unfinished() > 0) co_await changed.wait();
      // A failed job is finished too, and would otherwise pass for a fast transfer.
      for (auto& job : queue.jobs("s"))
        if (job.status != JobStatus::completed) throw std::runtime_error(job.errorMessage.value_or("?"));
    }(*this, direction, std::move(local), std::move(remote)));
  }

  /// Only sends a file: without a checksum, a temporary name or a check of the disk.
  void send(std::string local, std::string remote) {
    rt::run([](sftp::Client& client, std::string local, std::string remote) -> Task<> {
      std::ifstream from(local, std::ios::binary);
      auto to = must(co_await client.open_writer(remote, sftp::Write::replace));
      std::vector<char> piece(128 * 1024);
      // The last, shorter read fails but leaves its bytes in gcount(): a file of 200 KiB gives
      // pieces of 128 and 72 KiB, and then an empty read ends the loop.
      while (from.read(piece.data(), std::streamsize(piece.size())) || from.gcount() > 0)
        must(co_await to.write(as_bytes({piece.data(), size_t(from.gcount())})));
      must(co_await to.close());
    }(*client_, std::move(local), std::move(remote)));
  }

 private:
  // Members are destroyed in reverse order, so the connection to the jump host outlives the one
  // that runs through it.
  std::shared_ptr<ssh::Connection> jump_host_, connection_;
  std::shared_ptr<sftp::Client> client_;
  // Null until use_shell is called, which must happen before copy. send does without it.
  std::shared_ptr<Files> files_;
};

/// Returns new, unused paths, and deletes the earlier ones to save space.
class Fresh {
 public:
  explicit Fresh(fs::path folder) : folder_(std::move(folder)) {}
  std::string operator()() {
    // Callers also use this alone, ignoring the new path, to delete the last copy. In the measured
    // functions, this deletion is part of the time on both sides.
    fs::remove_all(last_);
    return last_ = folder_ / ("copy-" + std::to_string(next_++));
  }

 private:
  fs::path folder_, last_;
  int next_ = 0;
};

/// Runs both alternately, and prints the best time of each.
void compare_time(const std::string& name, int rounds, const std::function<void()>& ours,
                  const std::string& peer, const std::function<void()>& theirs) {
  double our_time = 1e9, their_time = 1e9;
  for (int round = 0; round < rounds; ++round) {
    our_time = std::min(our_time, seconds(ours));
    their_time = std::min(their_time, seconds(theirs));
  }
  fmt::print("{} vostel {:.2f} s {} {:.2f} s ratio {:.2f}\n", name, our_time, peer, their_time,
             their_time / our_time);
  // Output to a pipe or a file is buffered, and the next result can take long.
  std::fflush(stdout);
}

void measure() {
  test::Sshd server;
  // The delay applies in each direction, so this makes a round trip of 20 ms.
  DistantPort distant(server.port(), 10ms);
  std::string key(as_text(must(read_file(server.key()))));
  test::TempFolder folder;
  std::string large = folder / "large";
  // Random data can't be compressed, so compression can't speed up either side.
  shell("head -c 1G /dev/urandom > " + large);
  std::string first = folder / "first";
  shell(fmt::format("head -c 100M {} > {}", large, first));
  for (int count : {small_files, distant_small_files}) {
    auto files = folder / ("small-" + std::to_string(count));
    fs::create_directory(files);
    for (int i = 0; i < count; ++i)
      std::ofstream(files / fmt::format("file {}.txt", i)) << std::string(small_size, char('a' + i % 26));
  }
  Fresh here(folder.path()), there(server.home());
  // The commands become the format of the shell's printf, which turns the characters \n into line
  // breaks, so they must not contain quotes or percent signs. The port is given along with the
  // program's name because OpenSSH uses the first value of an option, and openssh() adds the
  // server's own port after it.
  auto run_sftp = [&](const Login& login, const std::string& commands) {
    auto way = login.jump_port ? through_jump_host(server, login.jump_port) : "";
    shell(fmt::format("printf '{}\\n' | {}", commands,
                      openssh(server, fmt::format("sftp -o Port={}", login.port),
                              way + "-b - alice@127.0.0.1 >/dev/null")));
  };

  struct Line {
    const char* suffix;
    Login login;
    int rounds, small_files;
  };
  // The fixture's server is its own jump host here. The distant line uses fewer files and a single
  // round.
  for (auto& [suffix, login, rounds, count] :
       {Line{"", {server.port(), key}, 3, small_files},
        Line{"-jump", {server.port(), key, server.port()}, 3, small_files},
        Line{"-20ms", {distant.port(), key}, 1, distant_small_files}}) {
    std::string small = folder / ("small-" + std::to_string(count));
    auto sftp = [&](const std::string& commands) { run_sftp(login, commands); };
    compare_time(
        fmt::format("files-first-upload{}", suffix), 3,
        [&] {
          // A new session in each round includes signing in, as each run of sftp does.
          Session session(login);
          session.use_shell(true);
          session.copy(TransferDirection::upload, first, there());
        },
        "openssh", [&] { sftp(fmt::format("put {} {}", first, there())); });
    // From here on, one session serves all rounds. Its sign-in isn't measured, while sftp still
    // signs in on each run.
    Session session(login);
    session.use_shell(true);
    for (auto& [name, source] : {std::pair{"large", large}, {"small", small}}) {
      bool is_folder = source == small;
      auto name_of = [&](const char* direction) {
        return fmt::format("files-{}-{}{}", name, direction, suffix);
      };
      compare_time(
          name_of("upload"), rounds, [&] { session.copy(TransferDirection::upload, source, there()); },
          "openssh",
          [&] {
            auto target = there();
            // A folder takes two commands: mkdir creates the target, and put -r then copies into
            // it.
            sftp(is_folder ? fmt::format("mkdir {1}\\nput -r {0} {1}", source, target)
                           : fmt::format("put {} {}", source, target));
          });
      // Deletes the last upload.
      there();
      // Copied directly and outside the measured time, so the downloads don't depend on an earlier
      // upload.
      std::string uploaded = server.home() / name;
      fs::copy(source, uploaded, fs::copy_options::recursive);
      compare_time(
          name_of("download"), rounds, [&] { session.copy(TransferDirection::download, here(), uploaded); },
          "openssh", [&] { sftp(fmt::format("get -r {} {}", uploaded, here())); });
      here();
      fs::remove_all(uploaded);
    }
  }

  // Only the way to the jump host is delayed, by 30 ms in each direction. From there, the server
  // is reached directly.
  DistantPort jump_host(server.port(), 30ms);
  Login beside_terminal{server.port(), key, jump_host.port(), true};
  Session shared(beside_terminal);
  shared.use_shell(true);
  compare_time(
      "files-upload-beside-terminal-jump-60ms", 3,
      [&] { shared.copy(TransferDirection::upload, first, there()); }, "openssh",
      [&] { run_sftp(beside_terminal, fmt::format("put {} {}", first, there())); });

  Session session({server.port(), key});
  // Compares vostel with itself: send moves the same file without the checks, so a ratio of 0.75
  // means that a checked upload takes a third longer.
  for (bool use_shell : {true, false}) {
    session.use_shell(use_shell);
    compare_time(
        use_shell ? "files-check-by-host" : "files-check-by-reading", 3,
        [&] { session.copy(TransferDirection::upload, large, there()); }, "unchecked",
        [&] { session.send(large, there()); });
  }
}

}  // namespace
}  // namespace vostel::bench

int main() {
  // The last argument keeps a TMPDIR that is already set. This has to happen before measure
  // creates its folders.
  setenv("TMPDIR", "/dev/shm", 0);  // on a disk, its speed would decide
  vostel::bench::measure();
}
