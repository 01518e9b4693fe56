#include "pkg/services/live/features/features.h"

#include <cmath>

#include "base/localcache/cache.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/dashboards/testkit/idle.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/live/features/dashboard.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::features {
namespace {

// Messages of 30 MiB make the limit of 64 MiB easy to follow: two of them fit with 60, and a third
// would make 90, so the oldest has to go.
TEST(Broadcasts, AreKeptForNewcomersWhileTheyHaveRoomTogether) {
  testkit::ManualClock clock;
  const auto cache = localcache::ProvideService(clock);
  BroadcastRunner broadcasts(*cache);
  const auto publish = [&](int64_t orgID, std::string channel) {
    // The whole message consists of the channel's first letter, so one character is enough to tell
    // later whose message was kept.
    std::string message(30 << 20, channel[0]);
    const auto reply =
        MUST(broadcasts.OnPublish({}, {.OrgID = orgID}, {.Channel = std::move(channel), .Data = message}));
    EXPECT_TRUE(reply.Data == message);
  };
  /// What newcomers get on the channels "a" to "c" of the first organisation, and on "a" of the second.
  const auto kept = [&] {
    std::string first;
    for (const auto& [orgID, channel] : {std::pair(1, "a"), {1, "b"}, {1, "c"}, {2, "a"}}) {
      const auto reply = MUST(broadcasts.OnSubscribe({}, {.OrgID = orgID}, {.Channel = channel}));
      first += reply.Data ? reply.Data->front() : '-';
    }
    return first;
  };
  publish(1, "a");
  publish(1, "b");
  EXPECT_EQ(kept(), "ab--");
  // Publishing again replaces the channel's message, so the total stays at 60 MiB, and it makes
  // "b" the oldest.
  publish(1, "a");
  EXPECT_EQ(kept(), "ab--");
  // This drops "b" and not "a". The subscriptions in `kept` read "a" before "b", so "a" would have
  // gone if reading counted as use.
  publish(1, "c");
  EXPECT_EQ(kept(), "a-c-");
  // The same channel name in another organisation has a message of its own. It takes its room from
  // the common total, and "a" of the first organisation goes.
  publish(2, "a");
  EXPECT_EQ(kept(), "--ca");
  clock.Advance(5min + 1ns);
  EXPECT_EQ(kept(), "----");
  // Messages that have expired don't keep new ones out: two fit again.
  publish(1, "b");
  publish(1, "a");
  EXPECT_EQ(kept(), "ab--");
}

// Fails as soon as a guardian is asked for, so the tests that use it also show that their calls
// end before that.
struct NoGuardians final : guardian::Guardians {
  std::unique_ptr<guardian::DashboardGuardian> New(const Context&, int64_t, int64_t,
                                                   const user::SignedInUser&) override {
    errors::Fail("not asked for");
  }
  std::unique_ptr<guardian::DashboardGuardian> New(const Context&, const models::Folder&, int64_t,
                                                   const user::SignedInUser&) override {
    errors::Fail("not asked for");
  }
};

// DashboardSaved fails here only if it tries to write the dashboard, so its failure is the sign
// that somebody was thought to listen.
TEST(DashboardActivity, IsWrittenOnlyForSomebody) {
  const redis::testkit::Server redis;
  hub::testkit::OpenGate gate;
  hub::testkit::LiveServer alone(gate);
  hub::testkit::LiveServer withOthers(gate);
  ASSERT_OK(withOthers.Node.Join(redis.Address()));
  dashboards::testkit::IdleDashboards dashboards;
  NoGuardians guardians;
  // Writing this dashboard as JSON fails.
  models::Dashboard dashboard{.Uid = "a"};
  dashboard.Data = simplejson::Json(json::Value::Object({{"x", std::nan("")}}));
  const auto isWritten = [&](hub::Node& node) {
    return !DashboardHandler(node, dashboards, guardians).DashboardSaved(1, {}, "", dashboard, {}).Ok();
  };
  for (const std::string_view channel : {"zephrin/dashboard/uid/a", "zephrin/dashboard/gitops"}) {
    EXPECT_FALSE(isWritten(alone.Node));
    tasks::Signal asked;
    tasks::Signal mayAnswer;
    // Holds the gatekeeper's decision back, so that the test can look while the client is still
    // asking.
    gate.Subscribe = [&](auto&&...) {
      asked.Set();
      mayAnswer.Wait({}).Ignore();
      return live::SubscribeReply();
    };
    hub::testkit::LiveClient client = alone.Connect();
    client.Send(text::Format(R"({"id":1,"do":"subscribe","channel":"1/%s"})", channel));
    ASSERT_OK(asked.Wait({}));
    // Who is still asking counts already, as he would otherwise miss what is published before the
    // gatekeeper has decided.
    EXPECT_TRUE(isWritten(alone.Node)) << channel;
    mayAnswer.Set();
    // Waits for the reply to the subscription, so that the next check sees a client who has been
    // let in.
    client.Read();
    EXPECT_TRUE(isWritten(alone.Node)) << channel;
    client.Ask(text::Format(R"({"id":2,"do":"unsubscribe","channel":"1/%s"})", channel));
  }
  EXPECT_FALSE(isWritten(alone.Node));
  // Nobody has subscribed on this server either, but it shares a Redis, and a subscriber may be on
  // another server.
  EXPECT_TRUE(isWritten(withOthers.Node));
}

// The lookup ends with a cancellation, which has to reach the caller as it is and leave no line in
// the log. The context passed is an empty one, so the error alone has to tell that the client has
// left.
TEST(DashboardChannels, WhoLeavesIsNotToldThatThereIsNoDashboard) {
  struct : dashboards::testkit::IdleDashboards {
    Result<models::Dashboard> GetDashboard(const Context&, const models::GetDashboardQuery&) override {
      return ErrCanceled;
    }
  } dashboards;
  hub::testkit::OpenGate gate;
  hub::testkit::LiveServer server(gate);
  NoGuardians guardians;
  DashboardHandler handler(server.Node, dashboards, guardians);
  const lumeris::testkit::LogCapture log;
  EXPECT_FAILS(handler.OnSubscribe({}, {}, {.Path = "uid/a"}), ErrCanceled);
  EXPECT_FAILS(handler.OnPublish({}, {}, {.Path = "uid/a", .Data = R"({"uid":"a","action":"editing-started"})"}),
               ErrCanceled);
  EXPECT_THAT(log.Lines(), testing::IsEmpty());
}

}  // namespace
}  // namespace lumeris::features
