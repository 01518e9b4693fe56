#include "pkg/infra/tracing/tracingimpl/sampler.h"

#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/tracing/tracingimpl/remote_sampler.h"

namespace lumeris::tracing::tracingimpl {
namespace {

/// How many are sampled of a hundred traces whose ids are spread evenly, the highest first.
int Sampled(Sampler& sampler, std::string_view operation = "") {
  int count = 0;
  for (uint64_t i = 0; i < 100; ++i) {
    count += sampler.Decide({.Low = UINT64_MAX - 1'000'000 - i * (UINT64_MAX / 100)}, operation).IsSampled ? 1 : 0;
  }
  return count;
}

TEST(ProbabilisticSampler, SamplesItsShare) {
  EXPECT_EQ(Sampled(*NewProbabilisticSampler(0)), 0);
  EXPECT_EQ(Sampled(*NewProbabilisticSampler(0.25)), 25);
  EXPECT_TRUE(NewProbabilisticSampler(1)->Decide({.Low = UINT64_MAX}, "").IsSampled);
}

TEST(RateLimitingSampler, SavesUpOneSecondOrOneTrace) {
  lumeris::testkit::ManualClock clock;
  const auto fast = NewRateLimitingSampler(4, clock);
  const auto slow = NewRateLimitingSampler(0.5, clock);
  const std::tuple<Duration, int, int> steps[] = {{0s, 4, 1}, {500ms, 2, 0}, {1500ms, 4, 1}, {1h, 4, 1}};
  for (const auto& [pause, ofFast, ofSlow] : steps) {
    clock.Advance(pause);
    EXPECT_EQ(Sampled(*fast), ofFast);
    EXPECT_EQ(Sampled(*slow), ofSlow);
  }
  EXPECT_EQ(Sampled(*NewRateLimitingSampler(0, clock)), 0);
}

class RemoteSamplerTest : public testing::Test {
 protected:
  Result<> Serve(std::string strategy) {
    strategies.Offer(std::move(strategy));
    return sampler.Refresh(Context());
  }

  lumeris::testkit::ManualClock clock;
  tasks::Queue<std::string> strategies{1};
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request& request) {
    EXPECT_EQ(request.RequestURI, "/sampling?service=my+server");
    const std::optional<std::string> strategy = strategies.Poll();
    writer.WriteHeader(strategy ? 200 : 500);
    writer.Write(strategy.value_or(R"({"probabilisticSampling": {}})")).Ignore();
  }};
  RemoteSampler sampler{{MUST(url::Parse(server.URL() + "/sampling")), "my server", 0.1, 2}, clock};
};

TEST_F(RemoteSamplerTest, KeepsTheLastStrategyThatItUnderstood) {
  EXPECT_EQ(Sampled(sampler), 10);
  EXPECT_OK(Serve(R"({"strategyType": "PROBABILISTIC", "probabilisticSampling": {"samplingRate": 0.5}})"));
  EXPECT_FAILS(sampler.Refresh(Context()), "the sampling server answered 500 Internal Server Error");
  EXPECT_FAILS(Serve("{}"), "unsupported sampling strategy");
  EXPECT_FALSE(Serve("").Ok());
  EXPECT_EQ(Sampled(sampler), 50);

  const std::string limit = R"({"strategyType": 1, "rateLimitingSampling": {"maxTracesPerSecond": 3}})";
  EXPECT_OK(Serve(limit));
  EXPECT_EQ(Sampled(sampler), 3);
  EXPECT_OK(Serve(limit));
  EXPECT_EQ(Sampled(sampler), 0);
}

TEST_F(RemoteSamplerTest, GivesALimitedNumberOfOperationsALowerBound) {
  EXPECT_OK(Serve(R"({"probabilisticSampling": {"samplingRate": 1}, "operationSampling": {
    "defaultSamplingProbability": 0.2, "defaultLowerBoundTracesPerSecond": 2,
    "perOperationStrategies": [{"operation": "named", "probabilisticSampling": {"samplingRate": 0.6}}]}})"));
  EXPECT_EQ(Sampled(sampler, "named"), 62);
  EXPECT_EQ(Sampled(sampler, "second"), 22);
  EXPECT_EQ(Sampled(sampler, "third"), 20);
}

}  // namespace
}  // namespace lumeris::tracing::tracingimpl
