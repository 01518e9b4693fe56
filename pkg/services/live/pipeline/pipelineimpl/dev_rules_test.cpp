/*
 * Runs TestDataPoster against a local server that breaks off the first request, and compares what
 * arrives. A manual clock sets off each round, and a queue carries a summary of each request from
 * the server to the test.
 */
#include "pkg/services/live/pipeline/pipelineimpl/dev_rules.h"

#include <atomic>

#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::pipeline {
namespace {

TEST(TestDataPosterTest, SendsEachSampleToThreeChannelsAndTriesAgainWhatFailed) {
  const lumeris::testkit::ScopedEnv token("ZQ_TOKEN", "secret");
  // At most seven requests come, 1 + 3 + 3, so the handler never waits for room.
  tasks::Queue<std::string> received(16);
  std::atomic<bool> isFirst = true;
  http::testkit::TestServer server([&](http::ResponseWriter&, http::Request& request) {
    EXPECT_EQ(request.Header.Get("Authorization"), "Bearer secret");
    const json::Value sample = MUST(json::Parse(MUST(io::ReadAll(*request.Body))));
    MUST(received.Send({}, text::Format("%s %s %s %s", request.URL.Path, MUST(json::Marshal(sample["value3"])),
                                        sample["value4"].String(), sample["annotation"].String())));
    // Only the first request sees true. It is in the queue already, so the test sees the failed
    // attempt too.
    if (isFirst.exchange(false)) {
      http::Abort();
    }
  });
  lumeris::testkit::ManualClock clock;
  TestDataPoster poster(clock, server.URL());

  // Sample 0 fails at the first channel, is sent again to all three, and then sample 1 follows, of
  // which only the first request is checked.
  const std::vector<std::string_view> expected[] = {
      {"auto null 0 even"}, {"auto null 0 even", "tip null 0 even", "exact null 0 even"}, {"auto 4 1 odd"}};
  for (const auto& requests : expected) {
    clock.Advance(1s);
    for (const std::string_view request : requests) {
      EXPECT_EQ(MUST(received.Receive({})), text::Format("/api/live/pipeline/push/stream/json/%s", request));
    }
  }
}

}  // namespace
}  // namespace lumeris::pipeline
