// The order in which jobs run.
#include <csignal>

#include "file_test.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;

/// The server is stopped, so that running jobs never end.
class QueueTest : public TransferTest {
 protected:
  // With the usual limit of 60 seconds, the stopped server doesn't make any job fail as stalled
  // while a test looks at the order.
  explicit QueueTest(std::chrono::seconds longest_standstill = 60s)
      : TransferTest(openssh, longest_standstill) {
    sessions["other"] = remote;
    // Comes last, as a stopped server can't answer anything that is still needed to set up the
    // sessions.
    kill(server, SIGSTOP);
  }
  void TearDown() override {
    // The queue is closed while the server still stands, so no waiting job gets to run. The server
    // then has to continue before the base class cleans up.
    queue.close();
    kill(server, SIGCONT);
    TransferTest::TearDown();
  }

  std::string add(std::string session, uint64_t size) {
    std::string name = std::to_string(next_++);
    // The size is given along with the job because the server couldn't be asked for it. The files
    // are named "0", "1" and so on, and needn't exist.
    return queue.add(
        std::move(session), TransferDirection::download,
        {.local_path = here(name), .remote_path = there(name), .source = Attributes{.size = size}});
  }
  std::vector<JobStatus> statuses(std::initializer_list<std::string> ids) {
    std::vector<JobStatus> found;
    for (auto& id : ids) found.push_back(job(id).status);
    return found;
  }
  size_t count_running(const std::string& session) {
    return size_t(std::ranges::count(queue.jobs(session), running, &TransferJob::status));
  }

  // One byte more than a small file may have, so it needs a slot of its own.
  static constexpr uint64_t large = small_file + 1;

 private:
  int next_ = 0;
};

TEST_F(QueueTest, GivesASlotToAnotherSessionThatWaits) {
  auto a = add("s", large), b = add("s", large), c = add("s", large), d = add("other", large);
  // Both slots are taken by the first two jobs, so the third waits, and so does the other session.
  EXPECT_THAT(statuses({a, b, c, d}), ElementsAre(running, running, queued, queued));
  must(queue.cancel(b));
  // The slot goes to `d` although `c` has waited longer, because "s" still has a running job.
  wait_for(d, {running});
  EXPECT_THAT(statuses({a, b, c, d}), ElementsAre(running, cancelled, queued, running));
  must(queue.pause(a));
  wait_for(c, {running});
  must(queue.resume(a));
  // Resuming doesn't take a slot back: both are in use again, so `a` has to wait.
  EXPECT_THAT(statuses({a, b, c, d}), ElementsAre(queued, cancelled, running, running));
}

TEST_F(QueueTest, RunsManySmallFilesInOneSlot) {
  for (int i = 0; i < 300; ++i) add("s", 4096);
  EXPECT_EQ(count_running("s"), 300);
  for (int i = 0; i < 300; ++i) add("s", 4096);
  // The number of files is limited too, however small they are: of 600, 88 have to wait.
  EXPECT_EQ(count_running("s"), 512);
}

TEST_F(QueueTest, LimitsTheTotalSizeOfFilesInOneSlot) {
  // The first two are together larger than small_file, so they take both slots, and the third
  // still fits in beside them. The large one finds no slot, and the last, though only one byte,
  // doesn't overtake it.
  auto first = add("s", small_file / 2), second = add("s", small_file / 2 + 1), third = add("s", 1),
       fourth = add("s", large), fifth = add("s", 1);
  EXPECT_THAT(statuses({first, second, third, fourth, fifth}),
              ElementsAre(running, running, running, queued, queued));
}

struct ImpatientQueue : QueueTest {
  ImpatientQueue() : QueueTest(1s) {}
};

TEST_F(ImpatientQueue, FailsATransferWithoutProgressUntilTheHostAnswers) {
  // "0" is the name that the first add() uses. This job is meant to complete in the end, so its
  // file must exist.
  write_text(there("0"), "content");
  auto stuck = add("s", large);
  EXPECT_THAT(finished(stuck).errorMessage,
              testing::Optional(testing::StartsWith("IO error: Transfer stalled: no progress for ")));
  kill(server, SIGCONT);
  // Nobody calls retry() here: the job has to complete by itself once the server answers.
  wait_for(stuck, {completed});
  EXPECT_EQ(read_text(here("0")), "content");
}

TEST_F(QueueTest, ReportsAStalledTransferWhenTheClientTimesOutFirst) {
  // This session gets a server and a client of its own, whose limit of one second ends long before
  // the queue's 60. The message must be the same as if the queue had noticed it.
  auto stream = std::make_unique<test::ProcessStream>(openssh.command);
  pid_t other_server = stream->process();
  auto client = run(wire::sftp::Client::start(std::move(stream), {.answer_limit = 1s})).value();
  sessions["other"] = std::make_shared<RemoteFiles>(client);
  // Only stopped now, since the client needs its answers to start.
  kill(other_server, SIGSTOP);
  EXPECT_THAT(finished(add("other", large)).errorMessage,
              testing::Optional(testing::StartsWith("IO error: Transfer stalled: no progress for ")));
  // TearDown() wakes only the fixture's own server.
  kill(other_server, SIGCONT);
}

TEST_F(QueueTest, FailsASessionsJobsWhenTheSessionEnds) {
  auto a = add("s", large), b = add("s", 1), c = add("s", 1), d = add("other", 1);
  // The session thus ends with a paused job as well as with others that aren't.
  must(queue.pause(c));
  run([](TransferQueue& queue) -> Task<bool> {
    co_await queue.end_session("s");
    co_return true;
  }(queue));
  // Only the other session's job is left. Those of "s" are gone rather than failed, so they can't
  // be retried either.
  EXPECT_EQ(queue.unfinished(), 1);
  EXPECT_EQ(job(d).status, running);
  EXPECT_THAT(queue.jobs("s"), IsEmpty());
  for (auto& id : {a, b, c}) EXPECT_FALSE(queue.retry(id));
}

/// Collects a job's own events, in their order.
TEST_F(TransferTest, SendsPagesEveryChangeOfAJob) {
  write_text(here("file"), "12345");
  auto id = upload("file", "file");
  finished(id);
  while (events_sent.back().name != "sftp-jobs-changed") context.run_one();
  // The list of changed jobs is sent separately and may come after the job is finished, which is
  // why the loop above runs on until it is the last event. It is left out here and checked below.
  std::vector<std::string> heard;
  for (auto& event : events_sent)
    if (event.name != "sftp-jobs-changed") heard.push_back(std::get<std::string>(event.payload));
  EXPECT_THAT(heard, ElementsAre(R"({"status":"running"})", R"({"transferredBytes":5})",
                                 R"({"status":"completed"})"));
  auto last = json::parse(std::get<std::string>(events_sent.back().payload));
  EXPECT_EQ(last.at(0).at("jobId").as_string(), id);
  EXPECT_EQ(last.at(0).at("status"), "completed");
}

}  // namespace
}  // namespace vostel::sessions
