/*
 * Runs the streams of the test data back end through the plug-in client, on a clock moved by hand.
 * The fixture is itself the receiver: Run passes it to the client, and Send stores each packet or
 * fails as the test wishes. Watch ties this together by running one stream for a number of clock
 * steps and leaving its packets for the test to look at. Streams run in tasks of their own, so the
 * clock may be moved only once they wait for it.
 */
#include <mutex>

#include "base/json/reader.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/plugins/config/config.h"
#include "pkg/plugins/manager/client/client.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/testdatasource/testdata.h"

namespace lumeris::testdatasource {
namespace {

using testing::HasSubstr;

/// The back end as live messaging reaches it, through the plug-in client.
class Streams : public testing::Test, private backend::StreamPacketSender {
 protected:
  // The toggles are fixed before the service is built, which is why another set of them needs a
  // fixture of its own.
  explicit Streams(std::initializer_list<std::string_view> toggles = {}) : features(toggles) {
    coreplugin::Registry backEnds;
    backEnds.Add("testdata", service);
    const auto plugin = plugins::testkit::NewPlugin("testdata", plugins::TypeDataSource);
    plugin->RegisterClient(MUST(backEnds.Get("testdata")("testdata", log::New("test"), {})));
    MUST(registry.Add(plugin));
  }

  Result<> Run(const Context& runCtx, std::string path) {
    backend::StreamSender sender(*this);
    return client.RunStream(runCtx, {.PluginContext = {.PluginID = "testdata"}, .Path = std::move(path)}, sender);
  }

  /// Runs the stream while the clock moves on step by step. Each tick is taken before the next step.
  void Watch(const std::string& path, Duration step, int steps) {
    // Needs no lock, as no stream runs yet. Tests read the packets after Watch has waited for its
    // end.
    packets.clear();
    tasks::Group group;
    group.Start([&](const Context& runCtx) { return Run(runCtx, path); });
    // Without this the clock could move before the stream has set its first timer, and a tick
    // would be missed.
    clock.AwaitTimers(1);
    for (int i = 0; i < steps; ++i) {
      clock.Advance(step);
      clock.AwaitTimers(1);
    }
    // A stream doesn't end by itself, so cancellation is the expected outcome, and any other error
    // shows up here.
    group.Cancel();
    EXPECT_FAILS(group.Wait(), ErrCanceled);
  }

  backend::SubscribeStreamResponse Subscribe(std::string path) {
    return MUST(client.SubscribeStream(ctx, {.PluginContext = {.PluginID = "testdata"}, .Path = std::move(path)}));
  }

  const Context ctx;
  const setting::Cfg cfg;
  const lumeris::testkit::Toggles features;
  lumeris::testkit::ManualClock clock;  // At 03:04:05 UTC, which is 1704164645.
  // Built from the three members above it, so it has to stay below them.
  Service service{cfg, features, clock};
  prom::Registry metrics;
  const plugins::config::Cfg pluginsCfg;
  plugins::registry::InMemory registry;
  plugins::client::Service client{registry, pluginsCfg, metrics, clock};
  std::vector<std::string> packets;
  // What Send answers. Set it before a stream starts, as the lock doesn't cover the test's own
  // writing.
  Result<> sent;

 private:
  Result<> Send(const backend::StreamPacket& packet) override {
    const std::lock_guard lock(mutex);
    packets.push_back(packet.Data);
    return sent;
  }

  std::mutex mutex;  // Some tests run several streams at once.
};

class PipelinedStreams : public Streams {
 protected:
  PipelinedStreams() : Streams({featuremgmt::FlagLivePipeline}) {}
};

// Covers an exact name, the 20 Hz pattern inside a longer path, and a simulation, whose rate is
// part of the path.
TEST_F(Streams, EachHasItsPace) {
  const std::tuple<std::string, Duration, size_t> cases[] = {
      {"random-2s-stream", 2s, 4},
      {"random-20Hz-stream", 50ms, 4},
      {"a/random-20Hz-stream-7/b", 50ms, 4},
      {"sim/sine/2hz", 500ms, 2},
  };
  for (const auto& [path, interval, fields] : cases) {
    SCOPED_TRACE(path);
    const Time start = clock.Now();
    // 35 steps of a tenth are three and a half intervals, so exactly three ticks fall due.
    Watch(path, interval / 10, 35);
    ASSERT_EQ(packets.size(), 3);
    for (int i = 0; i < 3; ++i) {
      const json::Value packet = MUST(json::Parse(packets[i]));
      const json::Value& values = packet["data"]["values"];
      // The packet holds "data" and no schema.
      EXPECT_EQ(packet.Size(), 1);
      EXPECT_EQ(values.Size(), fields);
      // The clock may have moved on before the stream looked at it, but not past the next tick.
      const int64_t due = (start + (i + 1) * interval).UnixMilli();
      EXPECT_THAT(values.At(0).At(0).AsInt64(), testing::AllOf(testing::Ge(due), testing::Le(due + interval / 1ms)));
      // The random walks have Time, Value, Min and Max; the sine has no bounds to compare.
      if (fields == 4) {
        EXPECT_LT(values.At(2).At(0).AsDouble(), values.At(1).At(0).AsDouble());
        EXPECT_GT(values.At(3).At(0).AsDouble(), values.At(1).At(0).AsDouble());
      }
    }
  }
}

TEST_F(Streams, SomeDropTicks) {
  // Far more than any luck explains lies between these bounds.
  Watch("random-flakey-stream", 100ms, 1000);
  // A quarter of 1000 ticks is 250.
  EXPECT_THAT(packets.size(), testing::AllOf(testing::Gt(150), testing::Lt(350)));

  Watch("random-labeled-stream", 200ms, 1500);
  // Four fifths of 1500 ticks is 1200.
  EXPECT_THAT(packets.size(), testing::AllOf(testing::Gt(1050), testing::Lt(1350)));
  // A has p19 in seconds 57 to 59 and B has p8 from 56 on, so both labels meet in the last three
  // seconds of a minute. The run lasts five minutes and passes them several times.
  EXPECT_THAT(packets,
              testing::Contains(testing::StartsWith(R"({"data":{"values":[["s=A,s=p19,x=X","s=B,s=p8,x=X"],[17041)")));
}

// An error from the receiver must come back out of Run and end the stream without any cancelling.
TEST_F(Streams, EndWithTheirReceiver) {
  sent = errors::New("gone");
  tasks::Group group;
  for (const std::string path : {"random-2s-stream", "sim/sine/0.5hz"}) {
    // The path is copied, since the loop variable is gone before the task is done with it.
    group.Start([&, path](const Context& runCtx) -> Result<> {
      EXPECT_FAILS(Run(runCtx, path), "gone");
      return {};
    });
  }
  // Both streams must be waiting, for then a step of 2 s makes each of them send, at 2 s and at
  // 0.5 Hz alike.
  clock.AwaitTimers(2);
  clock.Advance(2s);
  EXPECT_OK(group.Wait());
}

// The refusals come before any timer is set, so Run returns without the clock being moved. The
// names are case-sensitive, and just the 20 Hz one may have a number after it.
TEST_F(Streams, OthersAreRefused) {
  for (const std::string path : {"", "random-20hz-stream", "random-2s-stream-1"}) {
    EXPECT_FAILS(Run(ctx, path), "testdata plugin does not support path: " + path);
  }
  EXPECT_FAILS(Run(ctx, "sim/sine/2.0hz"), "path should match: sine/2hz");
  const auto published =
      MUST(client.PublishStream(ctx, {.PluginContext = {.PluginID = "testdata"}, .Path = "sim/sine/2hz"}));
  EXPECT_EQ(published.Status, backend::PublishStreamStatus::PermissionDenied);
}

TEST_F(Streams, SubscribersGetTheSchemaFirst) {
  const std::pair<std::string, std::string> cases[] = {
      {"random-2s-stream", R"({"schema":{"name":"testdata","fields":[{"name":"Time",)"},
      {"any", R"({"schema":{"name":"testdata","fields":[{"name":"Time",)"},
      {"random-labeled-stream", R"({"schema":{"name":"labeled","fields":[{"name":"labels",)"},
  };
  for (const auto& [path, schema] : cases) {
    const backend::SubscribeStreamResponse response = Subscribe(path);
    EXPECT_EQ(response.Status, backend::SubscribeStreamStatus::OK);
    EXPECT_THAT(response.InitialData->Data(), testing::StartsWith(schema));
    EXPECT_THAT(response.InitialData->Data(), testing::Not(HasSubstr(R"("data":)")));
  }
  // A simulation sends its present values along with the subscription: 0.6 of 100 is a volume of
  // 60, with the pump on and the drain closed.
  EXPECT_THAT(Subscribe("sim/tank/2hz").InitialData->Data(),
              HasSubstr(R"("data":{"values":[[1704164645000],[0.6],[60],[true],[false]]})"));
}

// With the pipeline on, the schema moves from the subscription into the packets, so there is no
// initial data.
TEST_F(PipelinedStreams, SendTheirSchemaEachTime) {
  EXPECT_FALSE(Subscribe("random-2s-stream").InitialData);
  Watch("random-2s-stream", 2s, 2);
  ASSERT_EQ(packets.size(), 2);
  EXPECT_THAT(packets, testing::Each(testing::AllOf(HasSubstr(R"("schema":)"), HasSubstr(R"("data":)"))));
}

}  // namespace
}  // namespace lumeris::testdatasource
