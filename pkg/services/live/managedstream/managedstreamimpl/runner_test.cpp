/*
 * Checks what managed streams keep, for how long and for which organisation, by pushing frames and
 * then asking as a subscriber or for the list of channels. The fixture puts one runner on a test
 * server whose clock the tests move by hand, so seven days pass without waiting. The last test
 * uses real clients of that server instead, whose subscriptions the gate hands to the stream.
 */
#include "pkg/services/live/managedstream/managedstreamimpl/runner.h"

#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/data/field.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::managedstream {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

const Context ctx;

class ManagedStreams : public testing::Test {
 protected:
  void Push(std::string_view path, data::FieldPtr field, int64_t orgID = 1) {
    MUST(streams->GetOrCreateStream(orgID, "stream", "s")->Push(ctx, path, *data::NewFrame("f", {std::move(field)})));
  }

  std::vector<std::string> Channels(int64_t orgID = 1) {
    std::vector<std::string> names;
    for (const ManagedChannel& channel : MUST(streams->GetManagedChannels(orgID))) {
      if (!channel.Channel.starts_with("plugin/testdata/")) {
        names.push_back(text::Format("%s %d", channel.Channel, channel.MinuteRate));
      }
    }
    return names;
  }

  std::optional<std::string> Last(std::string_view path, int64_t orgID = 1) {
    const user::SignedInUser user{.OrgID = orgID};
    return MUST(streams->GetOrCreateStream(orgID, "stream", "s")
                    ->OnSubscribe(ctx, user, {.Channel = text::Concat("stream/s/", path)}))
        .Data;
  }

  static data::FieldPtr Value(double value) { return data::NewField<double>("v", {}, {value}); }
  static data::FieldPtr Text(std::string text) { return data::NewField<std::string>("v", {}, {std::move(text)}); }

  // Members are built in this order and destroyed in the reverse: the server takes the gate, and
  // the runner takes the server's node and clock.
  hub::testkit::OpenGate gate;
  hub::testkit::LiveServer server{gate};
  const std::unique_ptr<Runner> streams = NewRunner(server.Node, server.Clock);
};

TEST_F(ManagedStreams, KeepTheLastFrameOfEachOrganisationForSevenDays) {
  EXPECT_EQ(Last("a"), std::nullopt);
  EXPECT_THAT(Channels(), ElementsAre());
  Push("a", Value(1));
  Push("a", Value(2));
  Push("b", Value(3), 2);
  EXPECT_THAT(*Last("a"), testing::AllOf(HasSubstr("\"schema\""), HasSubstr("[[2]]")));
  EXPECT_EQ(Last("b"), std::nullopt);
  EXPECT_THAT(Channels(2), ElementsAre("stream/s/b 1"));

  // The pushes to "a" come at 0s, 0s and 59s: at 59s all three count, at 60s only the last is
  // within the minute.
  server.Clock.Advance(59s);
  Push("a", Value(3));
  EXPECT_THAT(Channels(), ElementsAre("stream/s/a 3"));
  server.Clock.Advance(1s);
  EXPECT_THAT(Channels(), ElementsAre("stream/s/a 1"));
  // Now it is seven days and 58s. The push of 59s has one second left, so "a" is listed with rate
  // 0, while "b" of 0s is gone.
  server.Clock.Advance(7 * 24h - 2s);
  EXPECT_THAT(Channels(), ElementsAre("stream/s/a 0"));
  EXPECT_EQ(Last("b", 2), std::nullopt);
  server.Clock.Advance(2s);
  EXPECT_EQ(Last("a"), std::nullopt);
}

TEST_F(ManagedStreams, ForgetWhatWasPushedLongestAgoWhenThereIsTooMuch) {
  const std::string large(20 << 20, 'x');
  // Each text has 20 MiB, so "d" would bring the sum to 80 MiB. "b" has to go, since the second
  // push made "a" newer than it.
  for (const char* path : {"a", "b", "c", "a", "d"}) {
    Push(path, Text(large));
  }
  EXPECT_THAT(Channels(), ElementsAre("stream/s/a 2", "stream/s/c 1", "stream/s/d 1"));
  // These 80 MiB drive out all other frames, but the newest one stays, although four frames of
  // that size together didn't fit.
  Push("e", Text(text::Repeat(large, 4)));
  EXPECT_THAT(Channels(), ElementsAre("stream/s/e 1"));
  EXPECT_TRUE(Last("e"));
}

// Frames of two schemas, pushed from many sides: who gets data alone must have its schema, whenever he came.
TEST_F(ManagedStreams, NobodyGetsDataWithoutItsSchema) {
  gate.Subscribe = [&](const hub::Client&, std::string_view, const std::string&) {
    return streams->GetOrCreateStream(1, "stream", "s")
        ->OnSubscribe(ctx, user::SignedInUser{.OrgID = 1}, {.Channel = "stream/s/a"});
  };
  constexpr int Pushers = 4;
  constexpr int Frames = 100;
  tasks::Group pushers;
  for (int pusher = 0; pusher < Pushers; ++pusher) {
    pushers.Start([&](const Context&) -> Result<> {
      for (int i = 0; i < Frames; ++i) {
        i % 3 == 0 ? Push("a", Text("t")) : Push("a", Value(1));
      }
      return {};
    });
  }
  std::vector<hub::testkit::LiveClient> clients;
  for (int i = 0; i < 20; ++i) {
    clients.push_back(server.Connect());
    clients.back().Send(R"({"id":1,"do":"subscribe","channel":"1/stream/s/a"})");
  }
  ASSERT_OK(pushers.Wait());
  // Pushed once all pushers are done, so that every client's loop below finds its end.
  Push("a", Text("last"));
  for (hub::testkit::LiveClient& client : clients) {
    bool isText = false;
    for (std::string heard; !heard.contains("last");) {
      heard = client.Read();
      // A message without a schema leaves the kind as it was last heard. Text values begin with [[
      // and a quote, numbers don't.
      isText = heard.contains("\"schema\"") ? heard.contains("\"string\"") : isText;
      if (heard.contains("\"values\"")) {
        ASSERT_EQ(heard.contains("[[\""), isText) << heard;
      }
    }
  }
}

}  // namespace
}  // namespace lumeris::managedstream
