// The client against servers that misbehave.
#include <gtest/gtest.h>

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <ranges>

#include "rt/race.h"
#include "rt/threads.h"
#include "scripted_server.h"
#include "wire/sftp/client.h"

namespace vostel::wire::sftp {
namespace {

using namespace std::chrono_literals;

/// Answers the client's version packet without extensions, and passes all other requests to the test.
ScriptedServer::Script greeted(ScriptedServer::Script rest) {
  return [rest = std::move(rest)](ScriptedServer& server, Question question) {
    // A version packet has the version number where others have the id, so `answer` can send it
    // with the number in place of an id.
    if (question.type == Type::init)
      server.answer(protocol_version, Type::version);
    else
      rest(server, question);
  };
}

TEST(ScriptedSftp, FailsToStartWhenTheVersionPacketIsInvalid) {
  // These scripts get the client's version packet themselves, without `greeted`. They reply with
  // an older version, with plain text, with a status packet, with an extension that has a name but
  // no value, and not at all.
  struct Case {
    ScriptedServer::Script script;
    std::string_view text;
  } cases[] = {
      {[](auto& server, auto) { server.answer(2, Type::version); },
       "The SFTP server speaks version 2 of the protocol"},
      {[](auto& server, auto) { server.send_raw(as_bytes("Welcome!\n")); },
       "The host printed text in place of an SFTP packet"},
      {[](auto& server, auto) { server.accept(3); }, "Unexpected packet"},
      {[](auto& server, auto) { server.answer(3, Type::version, std::string_view("name without version")); },
       "Unexpected packet"},
      {[](auto&, auto) {}, "Timeout"},
  };
  for (auto& [script, text] : cases) {
    ScriptedServer server(script);
    // Only the silent server gets a short limit. The others have a minute, so that a slow machine
    // doesn't turn their errors into a timeout.
    auto limit = text == "Timeout" ? 50ms : 1min;
    auto client = rt::run(Client::start(server.stream(), {.start_limit = limit}));
    EXPECT_EQ(client.error().text(), text);
  }
}

TEST(ScriptedSftp, EndsTheChannelWhenAPacketHasAnInvalidLength) {
  // Each length is just outside what is allowed. 4,194,305 is one more than 4 MiB. The type and
  // the id alone take 5 bytes, so 4 is too short. 266 is 1 for the type, 4 for the id, 4 for the
  // length of the string and 257 for the handle, one byte too many.
  struct Case {
    uint32_t length;
    Type type;
    std::string_view text;
  } cases[] = {
      {4'194'305, Type::data, "SFTP server sent a 4194305 byte packet, more than the 4194304 allowed"},
      {4, Type::data, "SFTP server sent a 4 byte packet, too short"},
      {266, Type::handle, "SFTP server sent a handle longer than the 256 bytes allowed"},
  };
  for (auto& [length, type, text] : cases) {
    ScriptedServer server(greeted([&](auto& server, Question question) {
      // Sends the length, the type and the id, but nothing of the body. The client has to fail
      // from these 9 bytes, without waiting for the rest.
      Bytes start;
      BlobWriter(start).u32(length).u8(uint8_t(type)).u32(question.id);
      server.send_raw(start);
    }));
    auto client = rt::run(Client::start(server.stream())).value();
    // The second call shows that the channel stays ended, and that later calls get the original
    // reason too.
    for (int call = 0; call < 2; ++call) {
      auto error = rt::run(client->open_reader("file")).error();
      EXPECT_EQ(error.kind, Failure::Kind::channel);
      EXPECT_EQ(error.text(), text);
    }
  }
}

TEST(ScriptedSftp, FailsOnlyTheRequestWhoseAnswerIsInvalid) {
  // The first answer announces a size in its flags but doesn't contain it. The others are a handle
  // in place of attributes, a status without a code, a success without the attributes, and a type
  // that the protocol doesn't have.
  std::vector<std::function<void(ScriptedServer&, uint32_t)>> answers{
      [](auto& server, uint32_t id) { server.answer(id, Type::attrs, uint32_t{1}); },  // ends too early
      [](auto& server, uint32_t id) { server.answer(id, Type::handle, std::string_view("h")); },
      [](auto& server, uint32_t id) { server.answer(id, Type::status); },
      [](auto& server, uint32_t id) { server.accept(id); },
      [](auto& server, uint32_t id) { server.answer(id, Type{77}, std::string_view("?")); },
  };
  size_t next = 0;
  ScriptedServer server(greeted([&](auto& server, Question question) {
    // No request has this id, so the client has to drop the answer and still match the real one
    // that follows.
    server.answer(question.id + 1000, Type::attrs, Attributes{.size = 1});  // an answer without a request
    if (next < answers.size()) return answers[next++](server, question.id);
    server.answer(question.id, Type::attrs, Attributes{.size = 5});
  }));
  auto client = rt::run(Client::start(server.stream())).value();
  for (size_t i = 0; i < answers.size(); ++i)
    EXPECT_EQ(rt::run(client->stat("file")).error().kind, Failure::Kind::unexpected) << i;
  // After five invalid answers the sixth request gets a good one, which shows that the session is
  // still in use.
  EXPECT_EQ(rt::run(client->stat("file"))->size, 5);
}

/// A directory that is read in `pages` with `names` entries each. `length`, if set, is the length of each
/// packet.
struct Directory {
  size_t pages, names, length = 0;
};

// Builds one page and sends it for each `readdir`, with just the id changed. `closed` is held by
// reference and counted on the server's thread, so it must be declared before the server and
// outlive it.
ScriptedServer::Script serve(Directory directory, std::atomic<int>& closed) {
  Bytes page = packet(Type::name, uint32_t(directory.names));
  page.reserve(directory.length + 4);
  for (size_t i = 0; i < directory.names; ++i) {
    // Fills the packet up to `length` plus the 4 bytes of the length field. The 13 are the rest of
    // the entry: 5 for "n" with its length, 4 for the length of the padded string and 4 for the
    // empty attributes. The first entry takes all the room, so a directory with a length has one
    // name.
    size_t padding = directory.length ? directory.length + 4 - page.size() - 13 : 0;
    BlobWriter(page).string("n").string(std::string(padding, '-')).u32(0);
  }
  // The lambda is mutable because it counts the pages in its own `sent`. `opendir` sets that back
  // to 0, so a second listing starts from the first page.
  return greeted([=, &closed, sent = size_t{0}](ScriptedServer& server, Question question) mutable {
    if (question.type == Type::close) ++closed;
    if (question.type == Type::opendir) {
      sent = 0;
      return server.answer(question.id, Type::handle, std::string_view("d"));
    }
    // `sent` grows only for `readdir`, as the first condition settles all other requests. Those,
    // `close` and `stat` among them, get the end-of-file status too.
    if (question.type != Type::readdir || sent++ >= directory.pages)
      return server.refuse(question.id, Status::eof);
    seal(page, question.id);
    server.send_raw(page);
  });
}

TEST(ScriptedSftp, EndsListingsThatExceedTheLimits) {
  constexpr size_t MiB = 1024 * 1024;
  // The cases lie on both sides of three limits. For names, 100,002 in two pages pass and 100,005
  // in three don't. For pages, 4096 pass and 4097 don't, which also stops a server that sends
  // empty pages forever. For bytes, 16 packets of 4 MiB pass and 17 don't.
  struct Case {
    Directory directory;
    bool fits;
  } cases[] = {
      {{100, 1000}, true}, {{2, 50'001}, true},    {{3, 33'335}, false},     {{4096, 1}, true},
      {{4097, 1}, false},  {{SIZE_MAX, 0}, false}, {{16, 1, 4 * MiB}, true}, {{17, 1, 4 * MiB}, false},
  };
  for (auto [directory, fits] : cases) {
    SCOPED_TRACE(
        fmt::format("{} pages of {} names and {} bytes", directory.pages, directory.names, directory.length));
    std::atomic<int> closed = 0;
    ScriptedServer server(serve(directory, closed));
    auto client = rt::run(Client::start(server.stream())).value();
    int calls = directory.length ? 1 : 2;  // the limits apply to each listing separately
    for (int call = 0; call < calls; ++call) {
      auto entries = rt::run(client->read_directory("."));
      ASSERT_EQ(entries.has_value(), fits);
      if (fits) {
        EXPECT_EQ(entries->size(), directory.pages * directory.names);
      } else {
        EXPECT_TRUE(entries.error().is(Status::failure));
        EXPECT_EQ(entries.error().message, listing_too_large);
      }
    }
    // The script handles requests in order, so once this one is answered, the `close` sent before
    // it has been counted. The answer itself doesn't matter.
    rt::run(client->stat("."));
    EXPECT_EQ(closed, calls);
  }
}

TEST(ScriptedSftp, StopsAListingWhenItHasEnoughEntries) {
  std::atomic<int> closed = 0;
  ScriptedServer server(serve({SIZE_MAX, 100}, closed));
  auto client = rt::run(Client::start(server.stream())).value();
  auto entries = rt::run(client->read_directory(".", 1001)).value();
  // At 100 names a page, 1001 entries need 11 pages, which hold 1100. Fewer than 1200 means that
  // no twelfth whole page was added to a listing that would otherwise go on without end.
  EXPECT_GE(entries.size(), 1001);
  EXPECT_LT(entries.size(), 1200);
}

TEST(ScriptedSftp, FailsAListingWhenTheSessionEndsBeforeItsFirstRequest) {
  ScriptedServer server(greeted([](auto& server, Question question) {
    Bytes packets = packet(Type::handle, std::string_view("d"));
    seal(packets, question.id);
    BlobWriter(packets).u32(4).u8(uint8_t(Type::data)).u32(0);  // too short, which ends the session
    // Both packets leave in one call, so the session can end while the client has a handle but
    // hasn't asked for a page yet.
    server.send_raw(packets);
  }));
  auto client = rt::run(Client::start(server.stream())).value();
  EXPECT_EQ(rt::run(client->read_directory(".")).error().kind, Failure::Kind::channel);
  EXPECT_EQ(rt::run(client->stat(".")).error().kind, Failure::Kind::channel);  // its thread still responds
}

TEST(ScriptedSftp, TimesOutOnlyWhenNoByteArrives) {
  std::atomic<int> closed = 0;
  std::optional<uint32_t> unanswered;
  ScriptedServer server(greeted([&](ScriptedServer& server, Question question) {
    switch (question.type) {
      case Type::stat:  // slow, but responding: an unrelated packet arrives byte by byte
        // The nine bytes take 720 ms, longer than the limit of 500 ms, but the gaps of 80 ms stay
        // below it. They are a length of 5, the type 77 and the id 0.
        for (uint8_t byte : {0, 0, 0, 5, 77, 0, 0, 0, 0}) {
          std::this_thread::sleep_for(80ms);
          server.send_raw({&byte, 1});
        }
        return server.answer(question.id, Type::attrs, Attributes{});
      case Type::open:
        unanswered = question.id;
        return;
      case Type::close:
        ++closed;
        return server.accept(question.id);
      default:
        // Sends the handle for the `open` that timed out, just before the answer to the request at
        // hand, so the client sees it while it still waits for `remove`.
        if (unanswered) server.answer(*unanswered, Type::handle, std::string_view("late"));
        return server.accept(question.id);
    }
  }));
  auto client = rt::run(Client::start(server.stream(), {.answer_limit = 500ms})).value();
  EXPECT_EQ(rt::run(client->open_reader("file")).error().kind, Failure::Kind::timed_out);
  // The late answer opens a file that is no longer needed, so the client must close it.
  EXPECT_TRUE(rt::run(client->remove("file")));
  // The first `remove` brought the late handle, and the client then closes it. This second request
  // comes after that `close`, so the count is final when it returns.
  EXPECT_TRUE(rt::run(client->remove("file")));
  EXPECT_EQ(closed, 1);
  unanswered.reset();
  EXPECT_TRUE(rt::run(client->stat("file")));
}

TEST(ScriptedSftp, SurvivesASilenceThatIsLongerThanTheStartMayBe) {
  ScriptedServer server(greeted([](ScriptedServer& server, Question question) {
    // Three times the start limit, but the version packet was answered at once by `greeted`. The
    // start limit must end with the start and not apply to this request.
    std::this_thread::sleep_for(300ms);
    server.accept(question.id);
  }));
  auto client = rt::run(Client::start(server.stream(), {.start_limit = 100ms})).value();
  EXPECT_TRUE(rt::run(client->rename("file", "other")));
}

TEST(ScriptedSftp, WaitsLongerWhileTheServerSyncsItsDisk) {
  // The version packet has to announce the sync extension as a pair of name and version, so
  // `greeted` doesn't fit here. The sync then takes 300 ms, between the answer limit of 100 ms and
  // the sync limit of 5 s.
  ScriptedServer server([&](ScriptedServer& server, Question question) {
    switch (question.type) {
      case Type::init:
        return server.answer(protocol_version, Type::version, std::string_view("fsync@openssh.com"),
                             std::string_view("1"));
      case Type::open:
        return server.answer(question.id, Type::handle, std::string_view("f"));
      case Type::extended:
        std::this_thread::sleep_for(300ms);
        return server.accept(question.id);
      case Type::stat:
        // Stays unanswered, to show below that the short limit applies again after the sync.
        return;
      default:
        return server.accept(question.id);
    }
  });
  auto client = rt::run(Client::start(server.stream(), {.answer_limit = 100ms, .sync_limit = 5s})).value();
  rt::run([](std::shared_ptr<Client> client) -> Task<> {
    using namespace rt::asio::experimental::awaitable_operators;
    auto file = (co_await client->open_writer("file", Write::replace)).value();
    // Other requests to the same server also wait that long.
    auto [flushed, removed] = co_await (file.flush() && client->remove("other"));
    EXPECT_TRUE(flushed);
    EXPECT_TRUE(removed);
    EXPECT_EQ((co_await client->stat("file")).error().kind, Failure::Kind::timed_out);
  }(client));
}

TEST(ScriptedSftp, FlushesNoFileBeforeItsWrites) {
  constexpr size_t size = 1'000'000;
  // Runs in both modes, since the rule must hold however the client spreads its writes.
  for (bool light_load : {false, true}) {
    size_t written = 0, written_before_flush = 0;
    ScriptedServer server([&](ScriptedServer& server, Question question) {
      switch (question.type) {
        case Type::init:
          return server.answer(protocol_version, Type::version, std::string_view("fsync@openssh.com"),
                               std::string_view("1"));
        case Type::open:
          return server.answer(question.id, Type::handle, std::string_view("f"));
        case Type::write:
          // The fields have to be read in their order on the wire. The handle and the offset are
          // skipped to get to the data, whose size is counted.
          question.fields.string(), question.fields.u64();
          written += question.fields.string().size();
          return server.accept(question.id);
        case Type::extended:
          // Records what had arrived when the sync request came. If the client sent that request
          // ahead of some writes, the value would be below 1,000,000.
          written_before_flush = written;
          return server.accept(question.id);
        default:
          return server.accept(question.id);
      }
    });
    auto client = rt::run(Client::start(server.stream(), {.light_load = light_load})).value();
    rt::run([](std::shared_ptr<Client> client) -> Task<> {
      auto file = (co_await client->open_writer("file", Write::replace)).value();
      EXPECT_TRUE(co_await file.write(Bytes(size)));
      EXPECT_TRUE(co_await file.flush());
    }(client));
    EXPECT_EQ(written_before_flush, size);
  }
}

TEST(ScriptedSftp, ReadsTheWholeFileFromShortAnswersInAnyOrder) {
  Bytes content(300'000);
  for (size_t i = 0; i < content.size(); ++i) content[i] = uint8_t(i * i >> 7);
  struct Read {
    uint32_t id;
    uint64_t offset;
    uint32_t length;
  };
  std::vector<Read> held;
  ScriptedServer server(greeted([&](ScriptedServer& server, Question question) {
    if (question.type == Type::open) return server.answer(question.id, Type::handle, std::string_view("f"));
    if (question.type != Type::read) return server.refuse(question.id, Status::unsupported);
    question.fields.string();
    // A braced list is evaluated from left to right, so the offset is read before the length, as
    // the packet has them.
    held.push_back({question.id, question.fields.u64(), question.fields.u32()});
    // Collects up to five reads as long as more bytes are waiting. When nothing waits, it has to
    // answer those it holds, or client and server would wait for each other.
    if (held.size() < 5 && server.more_waits()) return;
    for (auto& [id, offset, length] : std::views::reverse(held)) {
      // Answers the newest read first and gives at most 9,999 bytes, so the client must ask again
      // for what is missing and put the pieces in order. At offset 299,990 just the last 10 bytes
      // are left, and from 300,000 on the answer is end of file.
      if (offset >= content.size())
        server.refuse(id, Status::eof);
      else
        server.answer(id, Type::data,
                      ByteView(content).subspan(
                          offset, std::min({size_t{length}, size_t{9'999}, content.size() - offset})));
    }
    held.clear();
  }));
  auto client = rt::run(Client::start(server.stream())).value();
  rt::run([](std::shared_ptr<Client> client, ByteView content) -> Task<> {
    auto file = (co_await client->open_reader("file")).value();
    // The buffer matches neither the size of an answer nor a fraction of the file, so pieces have
    // to be split and joined across calls.
    Bytes got, buffer(77'777);
    while (size_t count = (co_await file.read(buffer)).value()) append(got, ByteView(buffer).first(count));
    EXPECT_TRUE(std::ranges::equal(got, content));
  }(client, content));
}

// Like Erlang's server.
TEST(ScriptedSftp, OpensNoMoreFilesThanItMay) {
  int open = 0, most_open = 0;
  ScriptedServer server([&](ScriptedServer& server, Question question) {
    switch (question.type) {
      case Type::init:
        return server.answer(protocol_version, Type::version);
      case Type::opendir:
      case Type::open:
        // Directories count as open handles but don't raise the maximum, which is taken for files
        // alone. The 1 is for the handle that this request is about to get.
        if (question.type == Type::open) most_open = std::max(most_open, open + 1);
        return server.answer(question.id, Type::handle, std::string_view(open++ ? "1" : "0"));
      case Type::close:
        --open;
        return server.accept(question.id);
      default:
        return server.refuse(question.id, Status::eof);
    }
  });
  auto client = rt::run(Client::start(server.stream(), {.most_handles = 2})).value();
  rt::run([](std::shared_ptr<Client> client) -> Task<> {
    using namespace rt::asio::experimental::awaitable_operators;
    auto read = [&]() -> Task<> {
      for (int i = 0; i < 5; ++i) {
        auto file = (co_await client->open_reader("file")).value();
        uint8_t byte;
        EXPECT_EQ(co_await file.read({&byte, 1}), 0);
      }
    };
    // Four tasks with five files each compete for two handles, so 20 opens have to take turns. The
    // maximum must be exactly 2: more would break the limit, and less would mean that the tasks
    // didn't overlap.
    co_await (read() && read() && read() && read());
  }(client));
  EXPECT_EQ(most_open, 2);
}

TEST(ScriptedSftp, ReportsARefusedWriteInEveryLaterCall) {
  int writes = 0;
  std::atomic<int> closed = 0;
  ScriptedServer server(greeted([&](ScriptedServer& server, Question question) {
    if (question.type == Type::open) return server.answer(question.id, Type::handle, std::string_view("f"));
    if (question.type == Type::close) ++closed;
    // `writes` grows for write requests only, and just the third is refused. Those after it are
    // accepted again, but the client must still keep the failure.
    if (question.type == Type::write && ++writes == 3)
      return server.refuse(question.id, Status::failure, "disk full");
    server.accept(question.id);
  }));
  auto client = rt::run(Client::start(server.stream())).value();
  rt::run([](std::shared_ptr<Client> client) -> Task<> {
    auto file = (co_await client->open_writer("file", Write::replace)).value();
    // Succeeds although one of its pieces is refused, since the failure is reported from the next
    // call on.
    EXPECT_TRUE(co_await file.write(Bytes(90'000)));
    EXPECT_EQ((co_await file.flush()).error().text(), "Failure: disk full");
    EXPECT_EQ((co_await file.write(Bytes(1))).error().text(), "Failure: disk full");
    EXPECT_EQ((co_await file.close()).error().text(), "Failure: disk full");
  }(client));
  // `close` reports the failed write, yet it must still release the handle on the server, and do
  // so once.
  EXPECT_EQ(closed, 1);
}

// Some servers write each piece at the offset in its request.
TEST(ScriptedSftp, SendsAppendedPiecesOneByOne) {
  Bytes content(5, 7);
  ScriptedServer server(greeted([&](ScriptedServer& server, Question question) {
    if (question.type == Type::open) return server.answer(question.id, Type::handle, std::string_view("f"));
    // Tells the client that the file has 5 bytes, so the first piece is expected at offset 5.
    if (question.type == Type::fstat)
      return server.answer(question.id, Type::attrs, Attributes{.size = content.size()});
    if (question.type == Type::write) {
      std::this_thread::sleep_for(5ms);
      // Waits a little to give a further request time to arrive. None may be there, because the
      // offset of the next piece depends on this one being written.
      EXPECT_FALSE(server.more_waits());
      question.fields.string();
      // Each piece must start where the content ends so far, which fails if one is sent with an
      // outdated offset.
      EXPECT_EQ(question.fields.u64(), content.size());
      append(content, question.fields.string());
    }
    server.accept(question.id);
  }));
  auto client = rt::run(Client::start(server.stream())).value();
  rt::run([](std::shared_ptr<Client> client) -> Task<> {
    auto file = (co_await client->open_writer("file", Write::append)).value();
    EXPECT_TRUE(co_await file.write(Bytes(100'000, 7)));
    EXPECT_TRUE(co_await file.close());
  }(client));
  EXPECT_EQ(content, Bytes(100'005, 7));
}

}  // namespace
}  // namespace vostel::wire::sftp
