/*
 * Runs the manager against one fake, `Peer`, which is plug-in, plug-in store, settings source and
 * publisher at once. Its calls run on other threads and are steered through queues: `Calls`
 * reports a call that has begun, `Ends` tells it how to end, `Sent` says whether its last packet
 * was accepted, and `Published` holds what got through. Time passes only when a test moves the
 * manual clock, so pauses and checks can be compared exactly. Tests wait for a queue, a log
 * message or a timer before they go on, because the manager works in the background.
 */
#include "pkg/services/live/runstream/manager.h"

#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/plugincontext/plugincontext.h"
#include "pkg/plugins/store.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/liveplugin/liveplugin.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::runstream {
namespace {

const Context ctx;

/// A plug-in whose streams do what the test says, with one data source, "d", whose settings may change.
class Peer final : public backend::StreamHandler,
                   public plugins::Store,
                   public plugincontext::Provider,
                   public datasources::CacheService,
                   public live::LocalPublisher {
 public:
  Result<backend::PublishStreamResponse> PublishStream(const Context&, const backend::PublishStreamRequest&) override {
    return backend::PublishStreamResponse();
  }
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context&,
                                                           const backend::SubscribeStreamRequest&) override {
    return backend::SubscribeStreamResponse();
  }
  Result<> RunStream(const Context& call, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override {
    const auto& dataSource = request.PluginContext.DataSourceInstanceSettings;
    // The last number shows which settings the call was given: the time of their update in
    // seconds, or 0 without a data source.
    Calls.Offer(text::Format("%s %s %d", request.Path, request.Data, dataSource ? dataSource->Updated.Unix() : 0));
    // Waits for the test's word or for the call's cancellation. The packet is sent only after
    // that, so a cancelled call finds out whether it can still reach anyone.
    const Result<std::string> end = Ends.Receive(call);
    Sent.Offer(sender.SendJSON("1").Ok());
    return end && end->empty() ? Result<>() : errors::New(end.Or("canceled"));
  }

  plugins::PluginPtr Plugin(const Context&, std::string_view) const override { return IsInstalled ? plugin : nullptr; }
  std::vector<plugins::PluginPtr> Plugins(const Context&, const std::vector<plugins::Type>&) const override {
    return {};
  }

  Result<std::optional<backend::PluginContext>> Get(const Context&, std::string_view id,
                                                    const user::SignedInUser& user) override {
    if (!IsInstalled) {
      return std::nullopt;
    }
    return backend::PluginContext{.OrgID = user.OrgID, .PluginID = std::string(id)};
  }
  Result<std::optional<backend::PluginContext>> GetWithDataSource(const Context&, std::string_view id,
                                                                  const user::SignedInUser& user,
                                                                  const datasources::DataSource& source) override {
    std::optional<backend::PluginContext> context = TRY(Get({}, id, user));
    if (context) {
      // The version travels as the data source's ID and becomes the update time: version 2 shows
      // up as `path {} 2` in `Calls`.
      context->DataSourceInstanceSettings =
          backend::DataSourceInstanceSettings{.UID = source.Uid, .Updated = Time::FromUnix(source.Id)};
    }
    return context;
  }

  Result<datasources::DataSourcePtr> GetDatasource(const Context&, int64_t, const user::SignedInUser&, bool) override {
    return errors::New("unused");
  }
  Result<datasources::DataSourcePtr> GetDatasourceByUID(const Context&, std::string_view uid, const user::SignedInUser&,
                                                        bool skipCache) override {
    if (skipCache) {
      OnLookUp();
    }
    if (Version == 0) {
      return datasources::DataSourceNotFoundError;
    }
    auto found = std::make_shared<datasources::DataSource>();
    found->Uid = uid;
    // With version 2 and 1 still cached, a look-up that skips the cache finds 2 and the others
    // find 1. A cached 0 means that nothing is cached.
    found->Id = skipCache || Cached == 0 ? Version : Cached;
    return found;
  }

  Result<> PublishLocal(int64_t orgID, std::string_view channel, std::string_view data) override {
    Published.Offer(text::Format("%d %s %s", orgID, channel, data));
    return {};
  }

  std::atomic<bool> IsInstalled = true;
  std::function<void()> OnLookUp = [] {};  ///< Called when a stream that is begun anew looks for its data source.
  std::atomic<int64_t> Version = 1;
  std::atomic<int64_t> Cached = 0;  ///< What the cache still holds, if anything.
  tasks::Queue<std::string> Calls{100};
  tasks::Queue<std::string> Ends{100};  ///< How running streams end: empty for success.
  tasks::Queue<bool> Sent{100};
  tasks::Queue<std::string> Published{100};

 private:
  const std::shared_ptr<plugins::PluginDTO> plugin = [this] {
    auto made = std::make_shared<plugins::PluginDTO>();
    // Points to this object without owning it, as there is no owner to count for. An owning
    // pointer would delete the peer a second time.
    made->Streams = std::shared_ptr<backend::StreamHandler>(std::shared_ptr<void>(), this);
    return made;
  }();
};

class PluginStreams : public testing::Test {
 protected:
  bool Submit(std::string channel, std::string_view dataSource = {}) {
    // Reads the settings through the cache, so submitting doesn't trigger `OnLookUp`.
    return MUST(
        manager.SubmitStream({.Channel = std::move(channel),
                              .Path = "path",
                              .Data = "{}",
                              .User = user,
                              .PluginContext = *MUST(contexts.GetPluginContext(ctx, *user, "p", dataSource, false))}));
  }

  /// How long the stream pauses after its failure of that number, which is logged with the message.
  static std::string PauseAfter(const testkit::LogCapture& log, std::string_view message, size_t failure) {
    // The failure is handled on another thread, so the message has to be awaited. It is logged
    // after the retry has been scheduled, and the clock may be moved as soon as it is there.
    EXPECT_SOON(log.Find(message), testing::SizeIs(failure));
    return log.Find(message).back().at("wait");
  }

  // The limit turns a call that never begins into a failed test instead of a hanging one.
  std::string NextCall() { return MUST(peer.Calls.Receive(ctx.WithTimeout(1min))); }

  /// The manager has seen everything up to the new time when it sets its next timer.
  void Advance(Duration span) {
    clock.Advance(span);
    clock.AwaitTimers(1);
  }

  const std::shared_ptr<const user::SignedInUser> user =
      std::make_shared<const user::SignedInUser>(user::SignedInUser{.UserID = 7, .OrgID = 1});
  hub::testkit::OpenGate gate;
  hub::testkit::LiveServer server{gate};
  lumeris::testkit::ManualClock clock;
  Peer peer;
  liveplugin::ContextGetter contexts{peer, peer};
  // Declared last and so destroyed first, while the clock, the node and the peer it refers to
  // still exist.
  Manager manager{{.Clock = clock, .Node = server.Node, .Publisher = peer, .Contexts = contexts, .Plugins = peer}};
};

TEST_F(PluginStreams, RunOncePerChannelUntilTheySayThatTheyEnd) {
  EXPECT_TRUE(Submit("plugin/p/a"));
  EXPECT_FALSE(Submit("plugin/p/a"));
  EXPECT_EQ(NextCall(), "path {} 0");
  peer.Ends.Offer("");
  EXPECT_EQ(MUST(peer.Published.Receive(ctx)), "1 plugin/p/a 1");
  EXPECT_SOON(Submit("plugin/p/a"), true);  // It is forgotten a moment after its end.
  EXPECT_EQ(NextCall(), "path {} 0");
  manager.Close();
  // A closed manager refuses before it uses the request, so a partly filled one is enough.
  EXPECT_FAILS(manager.SubmitStream({.Channel = "plugin/p/b", .User = user}), ErrStreamManagerClosed);
}

TEST_F(PluginStreams, AreBegunAnewAfterGrowingPauses) {
  const testkit::LogCapture log;
  hub::testkit::LiveClient client = server.Connect();  // Without a subscriber it would be stopped on the way.
  client.Ask(R"({"id":1,"do":"subscribe","channel":"1/ds/d/a"})");
  ASSERT_TRUE(Submit("ds/d/a", "d"));
  EXPECT_EQ(NextCall(), "path {} 1");
  // The first call already has version 1. The 2 in the following calls shows that each new attempt
  // reads the settings again.
  peer.Version = 2;
  size_t failures = 0;
  const auto fail = [&] {
    peer.Ends.Offer("lost");
    return PauseAfter(log, "Error running stream, re-establishing", ++failures);
  };
  // The clock stands still during these calls, so each lasts 0 ms and counts as a short one. The
  // seventh failure would double 3200 ms to 6400 ms and gets the limit of 5 s.
  for (const Duration pause : {0ms, 200ms, 400ms, 800ms, 1600ms, 3200ms, 5000ms, 5000ms}) {
    EXPECT_EQ(fail(), FormatDuration(pause));
    clock.Advance(pause);
    EXPECT_EQ(NextCall(), "path {} 2");
  }
  // Exactly the length from which a call no longer counts as short, so the pauses start again from
  // nothing.
  clock.Advance(100ms);  // This one went well for a while.
  EXPECT_EQ(fail(), "0s");
}

TEST_F(PluginStreams, GoOnWhenTheirPluginIsBack) {
  const testkit::LogCapture log;
  hub::testkit::LiveClient client = server.Connect();
  client.Ask(R"({"id":1,"do":"subscribe","channel":"1/ds/d/a"})");
  tasks::Queue<bool> lookUps{1};
  tasks::Queue<bool> answers{1};
  ASSERT_TRUE(Submit("ds/d/a", "d"));
  EXPECT_EQ(NextCall(), "path {} 1");
  // Holds each look-up open until the test answers, so that the clock can be moved in the middle
  // of it. The first call needed no look-up and has begun already.
  peer.OnLookUp = [&] {
    lookUps.Offer(true);
    MUST(answers.Receive(ctx));
  };
  peer.IsInstalled = false;
  peer.Ends.Offer("stopped");
  EXPECT_EQ(PauseAfter(log, "Error running stream, re-establishing", 1), "0s");

  // Entry 0 is the pause after the lost call above, entry 1 the one after the first vain look-up.
  // The waits and the slow look-ups add up to about 90 s, which takes in the data source check at
  // 60 s; that must not end the stream.
  std::vector<Duration> pauses{0ms, 200ms, 400ms, 800ms, 1600ms, 3200ms};
  pauses.resize(20, 5s);  // The data source is checked meanwhile.
  for (size_t failure = 1; failure < pauses.size(); ++failure) {
    clock.Advance(pauses[failure - 1]);
    MUST(lookUps.Receive(ctx.WithTimeout(1min)));
    // If this second counted as part of a call, the call would be longer than 100 ms and the
    // pauses would fall back to 0 s.
    clock.Advance(1s);  // The database is slow.
    answers.Offer(true);
    EXPECT_EQ(PauseAfter(log, "Plugin not found, looking for it again", failure), FormatDuration(pauses[failure]));
  }
  peer.IsInstalled = true;
  clock.Advance(5s);
  answers.Offer(true);
  EXPECT_EQ(NextCall(), "path {} 1");
}

TEST_F(PluginStreams, EndSomeTimeAfterTheLastSubscriberHasLeft) {
  hub::testkit::LiveClient client = server.Connect();
  client.Ask(R"({"id":1,"do":"subscribe","channel":"1/plugin/p/a"})");
  ASSERT_TRUE(Submit("plugin/p/a"));
  NextCall();
  // Ten checks find the subscriber, so none of them may count towards the three empty ones.
  for (int check = 0; check < 10; ++check) {
    Advance(5s);
  }
  client.Ask(R"({"id":1,"do":"unsubscribe","channel":"1/plugin/p/a"})");
  Advance(5s);
  Advance(5s);
  EXPECT_FALSE(Submit("plugin/p/a"));
  // The third empty check removes the last stream, after which no new timer is set. `Advance`
  // would wait for one in vain.
  clock.Advance(5s);
  EXPECT_FALSE(MUST(peer.Sent.Receive(ctx)));  // What it still sends reaches nobody.
  // The stream is cancelled and erased under one lock. Once its packet has been refused, a new
  // submission can't find the old entry any more.
  EXPECT_TRUE(Submit("plugin/p/a"));
}

TEST_F(PluginStreams, FollowTheirDataSource) {
  hub::testkit::LiveClient client = server.Connect();
  client.Ask(R"({"id":1,"do":"subscribe","channel":"1/ds/d/a"})");
  ASSERT_TRUE(Submit("ds/d/a", "d"));
  EXPECT_EQ(NextCall(), "path {} 1");

  peer.Version = 2;
  // An update must get past the cache: a restart that read it would report 1 instead of 2.
  peer.Cached = 1;
  manager.HandleDatasourceUpdate(2, "d");  // Of another organisation.
  EXPECT_FALSE(peer.Calls.Poll());
  manager.HandleDatasourceUpdate(1, "d");
  EXPECT_EQ(NextCall(), "path {} 2");
  EXPECT_FALSE(MUST(peer.Sent.Receive(ctx)));

  // Otherwise the regular check, which does use the cache, would take the old 1 for another
  // change.
  peer.Cached = 0;

  // Another server has changed it, and then deleted it.
  const auto aMinute = [&] {
    // Twelve steps of 5 s reach the data source check, which comes once in 60 s. The next timer is
    // set before the data source is looked up, so `Advance` returns even when that check ends the
    // only stream.
    for (int check = 0; check < 12; ++check) {
      Advance(5s);
    }
  };
  peer.Version = 3;
  aMinute();
  EXPECT_EQ(NextCall(), "path {} 3");
  EXPECT_FALSE(MUST(peer.Sent.Receive(ctx)));
  peer.Version = 0;
  aMinute();
  EXPECT_FALSE(MUST(peer.Sent.Receive(ctx)));
  peer.Version = 4;
  ASSERT_TRUE(Submit("ds/d/a", "d"));
  EXPECT_EQ(NextCall(), "path {} 4");
  // The stream is out of the map when this returns, so the channel is free at once, even if the
  // old call is still ending.
  manager.HandleDatasourceDelete(1, "d");
  EXPECT_FALSE(MUST(peer.Sent.Receive(ctx)));
  EXPECT_TRUE(Submit("ds/d/a", "d"));
}

}  // namespace
}  // namespace lumeris::runstream
