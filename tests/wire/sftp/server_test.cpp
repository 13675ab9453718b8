// The client against OpenSSH's sftp-server.
#include <gtest/gtest.h>
#include <pwd.h>

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <fstream>
#include <random>
#include <thread>

#include "base/file.h"
#include "rt/race.h"
#include "rt/threads.h"
#include "support/process_stream.h"
#include "support/temp_folder.h"
#include "wire/sftp/client.h"
#include "wire/sftp/light_load.h"
#include "wire/sftp/pace.h"

namespace vostel::wire::sftp {
namespace {

using namespace std::chrono_literals;

// A real server for one test, which works in a temporary folder. The folder is its start
// directory, so a relative path such as "file" is also found at `folder / "file"`, where tests can
// check or change it without the client.
struct Server {
  test::TempFolder folder;
  pid_t process = 0;

  Task<std::shared_ptr<Client>> connect(std::vector<std::string> prefix = {}, Options options = {}) {
    // The prefix comes first, so `{"prlimit", "--nofile=12"}` starts the server with that limit.
    // prlimit then becomes the server by `exec` and keeps its process id, so `process` fits in
    // both cases.
    std::vector<std::string> command = std::move(prefix);
    command.insert(command.end(), {"/usr/lib/openssh/sftp-server", "-d", folder.path()});
    auto stream = std::make_unique<test::ProcessStream>(std::move(command));
    process = stream->process();
    co_return (co_await Client::start(std::move(stream), std::move(options))).value();
  }
};

Bytes random_content(size_t size) {
  Bytes content(size);
  // The seed comes from the size, so the same size gives the same content in each run.
  std::minstd_rand random(unsigned(size) + 1);
  for (auto& byte : content) byte = uint8_t(random() >> 8);
  return content;
}

// Writes the content in pieces of at most `buffer` bytes: 65,535 bytes with a buffer of 1000 make
// 65 full pieces and one of 535. Empty content skips the loop but still creates the file. The
// arguments are taken by value, so the coroutine owns them for as long as it runs.
Task<Result<void, Failure>> put(std::shared_ptr<Client> client, std::string path, Bytes content,
                                size_t buffer) {
  auto file = CO_TRY(co_await client->open_writer(path, Write::replace));
  for (ByteView rest = content; !rest.empty(); rest = rest.subspan(std::min(buffer, rest.size())))
    CO_TRY(co_await file.write(rest.first(std::min(buffer, rest.size()))));
  CO_TRY(co_await file.flush());
  co_return co_await file.close();
}

// Reads until a call returns 0 bytes. A shorter piece isn't taken as the end, and just the bytes
// that were read are appended.
Task<Result<Bytes, Failure>> get(std::shared_ptr<Client> client, std::string path, size_t buffer) {
  auto file = CO_TRY(co_await client->open_reader(path));
  Bytes content, piece(buffer);
  while (size_t count = CO_TRY(co_await file.read(piece))) append(content, ByteView(piece).first(count));
  co_return content;
}

TEST(SftpServer, TransfersFilesOfAllSizesUnchanged) {
  rt::run([]() -> Task<> {
    Server server;
    auto client = co_await server.connect();
    // The sizes include an empty file, ones just below, at and above multiples of 64 KiB, and one
    // that takes many requests. The buffers range from a single byte to more than a whole small
    // file.
    for (auto [size, buffer] : {std::pair<size_t, size_t>{0, 10},
                                {1, 1},
                                {65'535, 1000},
                                {65'536, 65'536},
                                {131'073, 131'072},
                                {9'000'001, 300'000}}) {
      SCOPED_TRACE(size);
      Bytes content = random_content(size);
      EXPECT_TRUE(co_await put(client, "file", content, buffer));
      EXPECT_TRUE(read_file(server.folder / "file") == content);
      EXPECT_TRUE(co_await get(client, "file", buffer) == content);
    }
    // Files that the kernel generates have size 0 but aren't empty.
    EXPECT_EQ(co_await get(client, "/proc/sys/kernel/ostype", 100), to_bytes("Linux\n"));
  }());
}

TEST(SftpServer, StaysOpenWhenAPathContainsNul) {
  rt::run([]() -> Task<> {
    Server server;
    auto client = co_await server.connect();
    // The length is given because the constructor would otherwise stop at the NUL and make just
    // "a".
    std::string bad("a\0b", 3);
    std::vector<std::optional<Failure>> failures;
    // The calls return different types, so the lambda is generic and keeps only the failure. A
    // call that succeeded leaves an empty entry, so the list still has one for each call.
    auto add = [&](auto result) {
      failures.push_back(result ? std::nullopt : std::optional(std::move(result.error())));
    };
    add(co_await client->stat(bad));
    add(co_await client->open_reader(bad));
    add(co_await client->open_writer(bad, Write::create));
    add(co_await client->read_directory(bad));
    add(co_await client->set_stat(bad, {.permissions = 0600}));
    add(co_await client->rename("a", bad));
    add(co_await client->posix_rename("a", bad));
    for (auto& failure : failures) EXPECT_EQ(failure.value_or(Failure()).kind, Failure::Kind::bad_path);
    // Returns nothing that could be checked. The `stat` after it shows that neither this nor the
    // calls before it ended the session.
    client->discard(bad);
    EXPECT_TRUE(co_await client->stat("."));
  }());
}

TEST(SftpServer, SeeksInFilesAndCreatesReplacesAndAppends) {
  rt::run([]() -> Task<> {
    Server server;
    auto client = co_await server.connect();
    auto write = [&](Write how, std::string_view text) -> Task<Result<void, Failure>> {
      auto file = CO_TRY(co_await client->open_writer("file", how));
      CO_TRY(co_await file.write(as_bytes(text)));
      co_return co_await file.close();
    };
    EXPECT_TRUE(co_await write(Write::create, "something long"));
    // The file exists by now, so `create` must refuse it rather than empty it.
    EXPECT_EQ((co_await write(Write::create, "")).error().status, Status::failure);
    // The new text is shorter than the old one, so anything left of "something long" would show up
    // in the final comparison.
    EXPECT_TRUE(co_await write(Write::replace, "short"));
    EXPECT_TRUE(co_await write(Write::append, " and sweet"));
    EXPECT_EQ(co_await get(client, "file", 100), to_bytes("short and sweet"));

    auto file = (co_await client->open_reader("file")).value();
    Bytes buffer(5);
    // The text has 15 characters. Offset 10 starts "sweet", 0 goes back to the beginning, 13
    // leaves two characters for a buffer of five, and 20 is past the end and gives none.
    for (auto [offset, expected] : {std::pair{10, "sweet"}, {0, "short"}, {13, "et"}, {20, ""}}) {
      file.seek(offset);
      auto count = (co_await file.read(buffer)).value();
      // The buffer still holds bytes from the read before, so just the first `count` are compared.
      EXPECT_EQ(as_text(buffer).substr(0, count), expected);
    }
  }());
}

TEST(SftpServer, ChangesOnlyTheGivenAttributes) {
  rt::run([]() -> Task<> {
    Server server;
    auto client = co_await server.connect();
    auto file = (co_await client->open_writer("file", Write::create, {.permissions = 0600})).value();
    EXPECT_TRUE(co_await file.write(as_bytes("1234")));
    auto before = (co_await file.stat()).value();
    EXPECT_TRUE(before.is_regular());
    // 0100000 marks a regular file, and 0600 are the permissions that were asked for.
    EXPECT_EQ(before.permissions, 0100600u);
    EXPECT_EQ(before.owner, (Attributes::Owner{getuid(), getgid()}));

    // Starts from the attributes as they were, so the last comparison also fails if a call changes
    // something it wasn't given, such as the owner.
    auto expected = before;
    expected.size = 2;
    expected.times = {{11, 22}};
    expected.permissions = 0100751;
    EXPECT_TRUE(co_await file.set_stat({.size = 2}));
    EXPECT_TRUE(co_await file.set_stat({.permissions = 0751}));
    // Comes after the size was changed, because truncating a file sets its modification time to
    // the present.
    EXPECT_TRUE(co_await client->set_stat("file", {.times = {{11, 22}}}));
    EXPECT_EQ((co_await client->stat("file")).value(), expected);
  }());
}

TEST(SftpServer, ListsEveryEntryWhateverBytesItsNameHas) {
  rt::run([]() -> Task<> {
    Server server;
    auto client = co_await server.connect();
    // One name isn't valid UTF-8 and another contains a line break, so names have to pass through
    // as plain bytes.
    std::set<std::string> names{".hidden", "\xff\xfe", "line\nbreak", "ü"};
    for (int i = 0; i < 2500; ++i) names.insert(fmt::format("file {}", i));
    EXPECT_TRUE(co_await client->make_directory("many"));
    // Creates the files directly on disk, so the names don't depend on how the client sends them.
    for (const auto& name : names) std::ofstream(server.folder / "many" / name);

    std::set<std::string> seen;
    for (Entry& entry : (co_await client->read_directory("many")).value()) {
      EXPECT_TRUE(entry.attributes.is_regular());
      EXPECT_EQ(entry.owner, getpwuid(getuid())->pw_name);
      // `insert` reports whether the name is new, so an entry that is listed twice fails here. The
      // comparison with `names` below also fails if "." or ".." is in the list.
      EXPECT_TRUE(seen.insert(entry.name).second);
    }
    EXPECT_EQ(seen, names);
    // The directory still has its files, and the server reports that with its general failure.
    EXPECT_EQ((co_await client->remove_directory("many")).error().status, Status::failure);
    EXPECT_TRUE(co_await client->make_directory("empty"));
    EXPECT_EQ((co_await client->read_directory("empty")).value().size(), 0);
    EXPECT_TRUE(co_await client->remove_directory("empty"));
  }());
}

TEST(SftpServer, ResolvesLinksAndRenamesFiles) {
  rt::run([]() -> Task<> {
    Server server;
    auto client = co_await server.connect();
    // The server returns paths with all links resolved, so the expected path must be resolved as
    // well.
    std::string home = fs::canonical(server.folder.path());
    EXPECT_EQ(co_await client->real_path(""), home);
    EXPECT_EQ(co_await client->expand_path("a"), home + "/a");
    EXPECT_TRUE(co_await put(client, "a", to_bytes("a"), 1));
    EXPECT_TRUE(co_await put(client, "b", to_bytes("b"), 1));
    EXPECT_TRUE(co_await client->hard_link("a", "a too"));
    // A plain rename refuses to replace "b", while the POSIX one does replace it. The content "a"
    // in "c" then shows which of the two files survived.
    EXPECT_FALSE(co_await client->rename("a", "b"));
    EXPECT_TRUE(co_await client->posix_rename("a", "b"));
    EXPECT_TRUE(co_await client->rename("b", "c"));
    EXPECT_EQ(co_await get(client, "c", 9), to_bytes("a"));
    // "a too" and "c" are two names of one file, which shows that it was moved and not copied.
    EXPECT_EQ(fs::hard_link_count(server.folder / "c"), 2);
    EXPECT_TRUE(co_await client->remove("c"));

    fs::create_directory_symlink(home, server.folder / "link");
    EXPECT_TRUE((co_await client->stat("link"))->is_directory());
    // `stat` follows the link to the directory, while `lstat` describes the link itself.
    EXPECT_TRUE((co_await client->lstat("link"))->is_symlink());
    EXPECT_EQ(co_await client->read_link("link"), home);
    auto system = (co_await client->file_system(".")).value();
    // The number of blocks is counted in units of the fragment size, so that is the factor which
    // gives the capacity in bytes.
    EXPECT_EQ(system.blocks * system.fragment_size, fs::space(home).capacity);

    auto missing = (co_await client->stat("c")).error();
    EXPECT_TRUE(missing.is(Status::no_such_file));
    EXPECT_EQ(missing.text(), "No such file");
  }());
}

/// Opens "file" until the server allows no more open files.
Task<std::vector<FileReader>> take_all_handles(std::shared_ptr<Client> client) {
  std::vector<FileReader> files;
  for (;;) {
    auto file = co_await client->open_reader("file");
    if (!file) {
      EXPECT_EQ(file.error().text(), "Limit exceeded: handle limit reached");
      // The handles stay open as long as the caller keeps the readers. Where a caller takes just
      // the size of the result, the handles are counted and then given back.
      co_return files;
    }
    files.push_back(std::move(*file));
  }
}

TEST(SftpServer, OpensNoMoreFilesThanTheServerAllows) {
  rt::run([]() -> Task<> {
    Server server;
    // The 12 descriptors include those the server needs for itself, so fewer files can be open.
    // That is why the test asks for more than 2 and no exact number.
    auto client = co_await server.connect({"prlimit", "--nofile=12"}, {.answer_limit = 1s});
    EXPECT_TRUE(co_await put(client, "file", {}, 1));
    auto files = co_await take_all_handles(client);
    EXPECT_GT(files.size(), 2);
    // The next one waits for a closed file. A failed open doesn't count.
    auto close_one = [&]() -> Task<> {
      co_await rt::sleep_for(50ms);
      files.pop_back();
    };
    using namespace rt::asio::experimental::awaitable_operators;
    // Both run at the same time: the open finds no free handle and waits, until 50 ms later a
    // reader is dropped and its handle becomes free. The new reader is dropped too, so one handle
    // is left for the next calls.
    EXPECT_TRUE(co_await (client->open_reader("file") && close_one()));
    EXPECT_FALSE(co_await client->open_reader("missing"));
    EXPECT_TRUE(co_await client->open_reader("file"));
    // A listing needs a handle as well, so this also shows that the reader from the line before
    // has given its own back.
    EXPECT_TRUE(co_await client->read_directory("."));
  }());
}

// The parameter is `light_load`, so each of these tests runs once with it and once without.
class SharedClient : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, SharedClient, testing::Bool());

TEST_P(SharedClient, ServesTasksOnSeveralThreads) {
  Server server;
  auto client = rt::run(server.connect({}, {.light_load = GetParam()}));
  // Declared after the server and the client, so it's destroyed first. Its threads are joined
  // then, while both still exist.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 6; ++i)
    threads.emplace_back([&, i] {
      // Each task has a file of its own, from 100,000 bytes for the first to 3,600,000 for the
      // sixth, so answers that reach the wrong task show up as a wrong size or content.
      rt::run([](std::shared_ptr<Client> client, std::string name, size_t size) -> Task<> {
        Bytes content = random_content(size);
        for (int round = 0; round < 3; ++round) {
          EXPECT_TRUE(co_await put(client, name, content, 50'000));
          EXPECT_EQ((co_await client->stat(name))->size, size);
          EXPECT_TRUE(co_await get(client, name, 70'000) == content);
          // The other threads create files meanwhile, so no more than the task's own entry can be
          // relied on.
          EXPECT_GE((co_await client->read_directory("."))->size(), 1);
        }
      }(client, fmt::format("file {}", i), 100'000 + 700'000 * i));
    });
}

TEST_P(SharedClient, NoticesThatAFileChangesWhileItIsRead) {
  rt::run([](Options options) -> Task<> {
    Server server;
    auto client = co_await server.connect({}, options);
    constexpr size_t size = 3 * FileWriter::most_unanswered;
    for (bool changes : {false, true}) {
      EXPECT_TRUE(co_await put(client, "file", Bytes(size), size));
      auto file = (co_await client->open_reader("file", size)).value();
      file.watch();
      Bytes piece(100'000);
      EXPECT_TRUE(co_await file.read(piece));
      // Goes back a whole hour, since SFTP sends times in full seconds and a smaller change might
      // not show.
      if (changes) fs::last_write_time(server.folder / "file", fs::file_time_type::clock::now() - 1h);
      while ((co_await file.read(piece)).value() > 0) continue;
      auto seen = (co_await file.seen()).value();
      // Must hold both ways: a change is noticed, and a file that was left alone doesn't look
      // changed.
      EXPECT_EQ(seen.first.times->modified != seen.last.times->modified, changes);
    }
  }({.light_load = GetParam()}));
}

TEST_P(SharedClient, ClosesFilesOfCancelledCalls) {
  rt::run([](Options options) -> Task<> {
    Server server;
    // Leaves room for fewer than 40 open files, so handles that cancelled calls lose would soon be
    // missing over 200 rounds.
    auto client = co_await server.connect({"prlimit", "--nofile=40"}, options);
    Bytes content = random_content(3'000'000);
    EXPECT_TRUE(co_await put(client, "file", content, 100'000));
    size_t before = (co_await take_all_handles(client)).size();

    std::minstd_rand random(7);
    int finished = 0, rounds = 200;
    for (int i = 0; i < rounds; ++i) {
      // From 0 to 2999 microseconds, so calls are cancelled at different stages, such as while
      // opening, transferring or closing. The fixed seed repeats the same limits in each run.
      auto limit = std::chrono::microseconds(random() % 3000);
      switch (i % 3) {
        case 0:
          finished += (co_await rt::within(limit, get(client, "file", 100'000))).has_value();
          break;
        case 1:
          // Writes to another file, so that "file" stays whole for the comparison after the loop.
          finished += (co_await rt::within(limit, put(client, "other", content, 99'999))).has_value();
          break;
        case 2:
          finished += (co_await rt::within(limit, client->read_directory("."))).has_value();
          break;
      }
    }
    // If all calls finished in time, nothing would have been cancelled and the count of handles
    // below would prove nothing.
    EXPECT_LT(finished, rounds);
    EXPECT_TRUE(co_await get(client, "file", 100'000) == content);
    EXPECT_EQ((co_await take_all_handles(client)).size(), before);
  }({.answer_limit = 2s, .light_load = GetParam()}));
}

TEST(SftpServer, EndsPendingCallsWhenClosedOrCrashed) {
  rt::run([]() -> Task<> {
    for (bool crash : {false, true}) {
      Server server;
      auto client = co_await server.connect();
      EXPECT_TRUE(co_await put(client, "file", random_content(3'000'000), 100'000));
      auto file = (co_await client->open_reader("file")).value();
      Bytes buffer(100);
      EXPECT_TRUE(co_await file.read(buffer));

      // A stopped server keeps its pipes open but answers nothing, so `ends` uses up what has
      // already arrived and then waits.
      kill(server.process, SIGSTOP);
      auto ends = [&]() -> Task<Result<void, Failure>> {
        while (CO_TRY(co_await file.read(buffer))) {
        }
        co_return Result<void, Failure>();
      };
      auto end = [&]() -> Task<> {
        co_await rt::sleep_for(20ms);
        // SIGKILL also ends a stopped process. Whether the server dies or the client closes, the
        // waiting read must return with the same kind of failure.
        crash ? (void)kill(server.process, SIGKILL) : client->close();
      };
      using namespace rt::asio::experimental::awaitable_operators;
      auto result = co_await (ends() && end());
      EXPECT_EQ(result.error().kind, Failure::Kind::channel);
      EXPECT_EQ((co_await client->stat("file")).error().kind, Failure::Kind::channel);
      // After `close` the server is still stopped and can't exit by itself, so it has to be
      // killed.
      kill(server.process, SIGKILL);
    }
  }());
}

TEST(Pace, KeepsUploadsInFlightOnlyAsFarAsTheDistanceRequires) {
  constexpr uint64_t mebibyte = 1 << 20;
  EXPECT_EQ(useful_window(200us), mebibyte);
  // 2,000,000 bytes in 5 ms are 400 per microsecond. At that rate 200 us would give just 80,000,
  // so the lower bound of 1 MiB applies, and 20 ms would give 8,000,000, so the upper bound of 4
  // MiB does.
  EXPECT_EQ(useful_window(5ms), 2'000'000);
  for (Pace::Duration distant : {20ms, 100ms}) EXPECT_EQ(useful_window(distant), 4 * mebibyte);
  // The longest possible duration must end at the same bound and not overflow on the way.
  EXPECT_EQ(useful_window(Pace::Duration::max()), 4 * mebibyte);  // no answer yet
}

TEST(LightLoad, KeepsTheNetworkBusyWithAShortQueue) {
  struct Line {
    double speed;        ///< in bytes per millisecond
    double way;          ///< the round trip, in milliseconds
    bool holds = false;  ///< whether a jump host holds back most answers for another round trip
  };
  LightLoad load;
  auto answer = [&](const Line& line, double bytes, bool held = false) {
    // An answer takes the round trip or the time the line needs for the bytes in flight, whichever
    // is longer. At 1250 bytes/ms and 20 ms, 25,000 bytes just fill the line, while 50,000 take 40
    // ms, the rest of which is spent in a queue. A held answer takes two round trips at least.
    double took = std::max(held ? 2 * line.way : line.way, bytes / line.speed);
    load.answered(std::min<uint64_t>(load.longest_piece(), 128 * 1024), uint64_t(bytes),
                  std::chrono::microseconds(int64_t(took * 1000)));
  };
  // The same connection throughout, on a changing network.
  for (Line line :
       {Line{1250, 20}, {12'500, 20}, {12'500, 90}, {1250, 5}, {12'500, 60, true}, {1250, 60, true}}) {
    SCOPED_TRACE(fmt::format("{} bytes/ms, {} ms", line.speed, line.way));
    answer(line, 8192);
    double windows = 0;
    for (int answers = 0; answers < 3000; ++answers) {
      // On a line that holds, two of three answers are delayed. The load must not take their
      // longer time for the true round trip or for a queue.
      answer(line, double(load.window()), line.holds && answers % 3 > 0);
      // The first 2000 answers are for adapting to the new line. The last 1000 are averaged, so a
      // short swing of the window doesn't fail the test.
      if (answers >= 2000) windows += double(load.window());
    }
    double filled = windows / 1000 / line.speed;  // in milliseconds
    // The window must fill at least 80% of the round trip and queue less than 60 ms beyond it. For
    // 1250 bytes/ms and 20 ms that is between 16 and 80 ms, or 20,000 to 100,000 bytes.
    EXPECT_GT(filled, line.way * 0.8);
    EXPECT_LT(filled, line.way + 60);
  }
}

}  // namespace
}  // namespace vostel::wire::sftp
