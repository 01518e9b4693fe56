/*
 * Checks that two live servers behind one Redis share their managed streams. The tests push frames
 * through either server's runner, and a client connected to the second one hears them. The gate
 * answers that client's subscriptions from the second runner, which has to know the last frame
 * even if the first one pushed it. A survey from the first server then has to list the streams of
 * both.
 */
#include "pkg/services/live/survey/survey.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/live/hub/testkit/live_cluster.h"
#include "pkg/services/live/managedstream/managedstreamimpl/runner.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/data/field.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::survey {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

const Context ctx;

/// The managed streams of two servers.
class SharedStreams : public testing::Test {
 protected:
  struct Server {
    Server(hub::testkit::LiveServer& live, const std::string& redis)
        : Live(live), Streams(MUST(managedstream::NewSharedRunner(live.Node, live.Clock, redis))) {
      MUST(Surveys.SetupHandlers());
    }

    Result<> Push(std::string_view scope, std::string_view path, data::FieldPtr field) {
      return Streams->GetOrCreateStream(1, scope, "s")->Push(ctx, path, *data::NewFrame("f", {std::move(field)}));
    }

    hub::testkit::LiveServer& Live;
    std::unique_ptr<managedstream::Runner> Streams;
    // Is built from the runner, so it has to be declared after Streams.
    Caller Surveys{*Streams, Live.Node};
  };

  SharedStreams() {
    // The channel arrives as "1/stream/s/a"; dropping two characters takes off the organization
    // that Subscribe put in front and leaves "stream/s/a".
    gate.Subscribe = [this](const hub::Client&, std::string_view channel, const std::string&) {
      return second.Streams->GetOrCreateStream(1, "stream", "s")
          ->OnSubscribe(ctx, user::SignedInUser{.OrgID = 1}, {.Channel = std::string(channel.substr(2))});
    };
  }
  // Runs before the members are destroyed, so the nodes stop while the runners and survey callers
  // still exist.
  ~SharedStreams() override {
    cluster.First.Node.Shutdown();
    cluster.Second.Node.Shutdown();
  }

  static std::string Subscribe(std::string_view channel) {
    return text::Concat(R"({"id":1,"do":"subscribe","channel":"1/)", channel, "\"}");
  }
  static data::FieldPtr Value(double value) { return data::NewField<double>("v", {}, {value}); }
  static data::FieldPtr Text(std::string text) { return data::NewField<std::string>("v", {}, {std::move(text)}); }

  hub::testkit::OpenGate gate;
  hub::testkit::LiveCluster cluster{gate};
  Server first{cluster.First, cluster.Redis.Address()};
  Server second{cluster.Second, cluster.Redis.Address()};
};

TEST_F(SharedStreams, BeginWithTheLastFrameOfAnyServer) {
  ASSERT_OK(first.Push("stream", "a", Value(1)));
  hub::testkit::LiveClient client = cluster.Second.Connect();
  EXPECT_THAT(client.Ask(Subscribe("stream/s/a")), testing::AllOf(HasSubstr("schema"), HasSubstr("[[1]]")));
  const auto isNext = [&](std::string_view values, bool isWhole) {
    const std::string heard = client.Read();
    EXPECT_THAT(heard, HasSubstr(values));
    EXPECT_EQ(heard.contains("schema"), isWhole) << heard;
  };
  // A schema comes along when it differs from that of the last frame on either server: another
  // number comes without it, the first text with it. The text from the second server comes without
  // it again, though that server's own last frame was a number.
  ASSERT_OK(second.Push("stream", "a", Value(2)));
  isNext("[[2]]", false);
  ASSERT_OK(first.Push("stream", "a", Text("x")));
  isNext(R"([["x"]])", true);
  ASSERT_OK(second.Push("stream", "a", Text("y")));
  isNext(R"([["y"]])", false);

  // What belongs to plug-ins stays on its server.
  EXPECT_THAT(client.Ask(Subscribe("ds/s/a")), R"({"id":1})");
  // Were the first server's 3 passed on, the client would read it before the 4.
  ASSERT_OK(first.Push("ds", "a", Value(3)));
  ASSERT_OK(second.Push("ds", "a", Value(4)));
  isNext("[[4]]", true);

  const std::string key = "zq_live.managed_stream.1/stream/s/a";
  EXPECT_NEAR(static_cast<double>(MUST(cluster.Client.Do(ctx, {"TTL", key})).Integer), 7 * 86400, 600);
  cluster.Redis.Stop();
  EXPECT_FAILS(first.Push("stream", "a", Value(5)), HasSubstr("connection refused"));
  EXPECT_THAT(client.Ask(Subscribe("stream/s/b")), HasSubstr(R"("temporary":true)"));
  EXPECT_FAILS(managedstream::NewSharedRunner(cluster.First.Node, cluster.First.Clock, cluster.Redis.Address()),
               HasSubstr("error pinging Redis: "));
}

TEST_F(SharedStreams, AreListedTogether) {
  // One push on the first server and two on the second add up to a minute rate of 3 in a single
  // entry.
  for (Server* server : {&first, &second, &second}) {
    ASSERT_OK(server->Push("stream", "both", Value(1)));
  }
  ASSERT_OK(second.Push("stream", "alone", Text("x")));
  std::vector<std::string> channels;
  for (const managedstream::ManagedChannel& channel : MUST(first.Surveys.CallManagedStreams(1))) {
    EXPECT_THAT(channel.Data.Text, HasSubstr("schema"));
    channels.push_back(text::Format("%s %d", channel.Channel, channel.MinuteRate));
  }
  EXPECT_THAT(channels,
              ElementsAre("plugin/testdata/random-20Hz-stream 1200", "plugin/testdata/random-2s-stream 30",
                          "plugin/testdata/random-flakey-stream 150", "plugin/testdata/random-labeled-stream 250",
                          "stream/s/alone 1", "stream/s/both 3"));

  // A survey name without a handler is answered with code 1 and no data.
  for (const hub::SurveyAnswer& answer : MUST(first.Live.Node.Survey(ctx, "other", "{}"))) {
    EXPECT_EQ(answer.Code, 1U);
    EXPECT_EQ(answer.Data, "");
  }
}

}  // namespace
}  // namespace lumeris::survey
